#pragma once

#include <boost/describe.hpp>
#include <cstdint>
#include <memory>
#include <vector>

#include "engine/base/Object.h"
#include "engine/scene/Task.h"

namespace engine {

class ComponentType;
class SceneObject;
class Transform;
struct EventBinding;

/// Base class of all components. Components give scene objects their behaviour. They are created by
/// SceneObject::AddComponent() or from a template, never with `new`.
///
/// Include SceneObject.h to work with the object that owns the component.
///
/// The callbacks below run on the main thread. If one throws, the error is logged and all other callbacks
/// still run. A callback that a class doesn't override costs nothing. Disabled components are created, found
/// and destroyed like others, but get no start and frame callbacks.
///
///     class Spinner : public engine::Component {
///     public:
///         float speed = 90;  // degrees a second
///         void OnFrame() override;
///         BOOST_DESCRIBE_CLASS(Spinner, (engine::Component), (speed), (), ())
///     };
///
/// Scene files can use the members that are listed in BOOST_DESCRIBE_CLASS: they set data members, bind calls
/// to Event members, and call functions by name. Copies of an object get the same settings and bindings.
/// Register the type once, in its folder's registration function (see ComponentType.h).
class Component : public Object {
public:
    SceneObject& Owner() const { return *m_owner; }
    inline engine::Transform& Transform() const;
    const ComponentType& Type() const { return *m_type; }

    bool Enabled() const { return m_enabled; }
    /// Enables or disables the component. If its object is active, OnEnabled() or OnDisabled() runs before
    /// this returns.
    void SetEnabled(bool enabled);
    bool ActiveAndEnabled() const;

    /// Returns the first T on the same object, or null. T may be a class, a base class or an interface.
    template <typename T>
    Maybe<T> GetComponent() const;

    /// Starts the task and runs it to its first wait. The task is stopped when the object is deactivated or
    /// the component is destroyed. It goes on if only the component is disabled. If the object is inactive,
    /// logs an error and doesn't start the task.
    TaskHandle StartTask(Task<> task);
    void StopAllTasks();

    /// Destroys this component, but not its object. Its last callbacks, OnDisabled() and OnDestroyed(), run
    /// before this returns.
    void Remove();

    /// Called once, before OnEnabled(), when the object becomes active for the first time. References to
    /// other components are set by then.
    virtual void OnCreated() {}
    virtual void OnEnabled() {}
    /// Called once, before the first OnFixedStep(), OnFrame() or OnAfterFrame().
    virtual void OnStarted() {}
    virtual void OnFixedStep() {}
    virtual void OnFrame() {}
    virtual void OnAfterFrame() {}
    virtual void OnDisabled() {}
    /// Called when the component is destroyed, if OnCreated() has run before.
    virtual void OnDestroyed() {}

    virtual void OnFocus(bool /*focused*/) {}
    virtual void OnPause(bool /*paused*/) {}
    virtual void OnQuit() {}

    BOOST_DESCRIBE_CLASS(Component, (), (), (), ())

protected:
    Component() = default;
    ~Component() override;

    // The engine's own components override the next three functions, and must call the base class there. This
    // leaves OnCreated(), OnEnabled() and OnDisabled() to subclasses, which needn't call the base class.

    /// Called right before OnCreated().
    virtual void OnPrepare() {}
    /// Called right before OnEnabled(). Adds the component to its part of the engine, such as a canvas.
    virtual void OnJoin() {}
    /// Called right after OnDisabled(). Undoes what OnJoin() has done.
    virtual void OnLeave() {}

private:
    friend class ComponentType;
    friend class Lifecycle;
    friend class SceneObject;
    friend class TaskScheduler;
    friend class SceneTree;

    /// `Creating` lasts while OnPrepare() and OnCreated() run. `Destroyed` begins right before OnDestroyed().
    enum class Stage : uint8_t { Built, Creating, Created, Destroyed };

    SceneObject* m_owner = nullptr;
    const ComponentType* m_type = nullptr;
    /// Index of this component in each of Lifecycle's three lists of frame callbacks, or NotListed.
    uint32_t m_callbackIndices[3] = {NotListed, NotListed, NotListed};
    /// Counts up with each component that is created. OnStarted() callbacks run in this order.
    uint32_t m_creationOrder = 0;
    Stage m_stage = Stage::Built;
    bool m_enabled = true;
    /// Whether OnEnabled() has been called, and OnDisabled() hasn't been called since.
    bool m_isEffectivelyEnabled = false;
    /// Whether OnStarted() has been called.
    bool m_started = false;
    /// The first of the component's running tasks, which form a linked list; null if there are none.
    TaskRecord* m_tasks = nullptr;
    /// Event bindings from scene data, copied with the object. Null if there are none.
    std::unique_ptr<std::vector<EventBinding>> m_bindings;

    static constexpr uint32_t NotListed = UINT32_MAX;
};

}  // namespace engine
