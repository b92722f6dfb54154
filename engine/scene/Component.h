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

/// What gives a scene object its behaviour. Made by SceneObject::AddComponent or from a template, never by
/// `new`.
///
/// Include SceneObject.h to work with the object that owns it.
///
/// The callbacks below run on the main thread; an error thrown by one is logged and ends only that one. Only
/// the callbacks that a class overrides cost anything. A component that isn't enabled is still created, found
/// and destroyed, but gets no start and no frames.
///
///     class Spinner : public engine::Component {
///     public:
///         float speed = 90;  // degrees a second
///         void OnFrame() override;
///         BOOST_DESCRIBE_CLASS(Spinner, (engine::Component), (speed), (), ())
///     };
///
/// What the class describes can be set in scene files and is copied with the object: data members are
/// settings, Event members take bindings, functions can be called by name. Register the type once, in its
/// folder's registration function (see ComponentType.h).
class Component : public Object {
public:
    SceneObject& Owner() const { return *m_owner; }
    inline engine::Transform& Transform() const;
    const ComponentType& Type() const { return *m_type; }

    bool Enabled() const { return m_enabled; }
    /// Runs the enable or disable callback inside the call when the object is active.
    void SetEnabled(bool enabled);
    bool ActiveAndEnabled() const;

    /// The first one on the same object that is a T: a class, a base class or an interface.
    template <typename T>
    Maybe<T> GetComponent() const;

    /// Runs the task to its first wait. It ends with its object's deactivation or destruction, not when only
    /// the component is disabled.
    TaskHandle StartTask(Task<> task);
    void StopAllTasks();

    /// Takes this component alone off its object and ends it; its callbacks run inside the call.
    void Remove();

    /// Once, at the first moment the object is active, before the enable callback. References to others are
    /// set.
    virtual void OnCreated() {}
    virtual void OnEnabled() {}
    /// Once, before the first frame step.
    virtual void OnStarted() {}
    virtual void OnFixedStep() {}
    virtual void OnFrame() {}
    virtual void OnAfterFrame() {}
    virtual void OnDisabled() {}
    /// Only for components whose OnCreated has run.
    virtual void OnDestroyed() {}

    virtual void OnFocus(bool /*focused*/) {}
    virtual void OnPause(bool /*paused*/) {}
    virtual void OnQuit() {}

    BOOST_DESCRIBE_CLASS(Component, (), (), (), ())

protected:
    Component() = default;
    ~Component() override;

    // For the engine's own components, so that their subclasses may override the callbacks above freely. An
    // override calls its base.

    /// Before OnCreated.
    virtual void OnPrepare() {}
    /// Before OnEnabled: from here on it takes part.
    virtual void OnJoin() {}
    /// After OnDisabled.
    virtual void OnLeave() {}

private:
    friend class ComponentType;
    friend class Lifecycle;
    friend class SceneObject;
    friend class TaskScheduler;
    friend class Tree;

    enum class Stage : uint8_t { Built, Creating, Created, Destroyed };

    SceneObject* m_owner = nullptr;
    const ComponentType* m_type = nullptr;
    /// Place in the application's lists of frame steps, one for each kind; see Lifecycle.
    uint32_t m_places[3] = {NoPlace, NoPlace, NoPlace};
    uint32_t m_creationOrder = 0;
    Stage m_stage = Stage::Built;
    bool m_enabled = true;
    bool m_enableRan = false;
    bool m_started = false;
    /// Running tasks, linked through their records.
    TaskRecord* m_tasks = nullptr;
    /// From scene data; copied with the object.
    std::unique_ptr<std::vector<EventBinding>> m_bindings;

    static constexpr uint32_t NoPlace = UINT32_MAX;
};

}  // namespace engine
