#pragma once

#include <functional>
#include <string>
#include <string_view>
#include <typeindex>
#include <vector>

#include "engine/base/Describe.h"
#include "engine/base/JsonData.h"
#include "engine/base/TypeName.h"
#include "engine/base/ValueType.h"
#include "engine/scene/Component.h"
#include "engine/scene/Listener.h"

namespace engine {

class CopyMap;

/// A call that scene data has bound to an event. When the event is raised, the function `call` of `target` is
/// called with `argument`. If `argument` is empty, the function gets the event's own argument.
struct EventBinding {
    std::string event;
    Ref<Component> target;
    std::string call;
    JsonData argument;
};

/// What the engine knows about a component class: how to create a component, its settings (data members that
/// scene data can set), its events, and its operations (functions that scene data can call).
///
/// Each folder registers its types once at start-up, in one function:
///
///     void RegisterPlayerTypes() {
///         engine::ComponentType::Register<Spinner>();
///     }
///
/// Scene data can only name registered types. Components of other types lose their settings when an object is
/// copied. Include FieldValues.h where you register types.
class ComponentType {
public:
    struct EventSlot {
        std::string name;
        void (*bind)(Component&, EventBinding);
    };
    struct Operation {
        std::string name;
        void (*call)(Component&, const JsonData& argument);
    };

    /// Returns the ComponentType of T, which is the same object in every loaded library.
    template <typename T>
    static const ComponentType& Of() {
        // The class to create: T itself, or a subclass with additions from T's base class.
        using Created = typename decltype(CreatedClass<T>())::type;
        static const ComponentType& type =
            FindOrAdd(TypeName<T>(), typeid(T), &Make<Created>, CallbacksOf<Created>(), HasSettings<T>());
        return type;
    }
    template <typename T>
    static const ComponentType& Register();
    /// Returns the registered type with this full name, or null.
    static const ComponentType* Find(std::string_view name);

    const std::string& Name() const { return m_name; }
    std::type_index Index() const { return m_index; }
    /// Returns the data members that scene data can set.
    const std::vector<DescribedMember>& Fields() const { return m_fields; }
    const std::vector<EventSlot>& Events() const { return m_events; }
    const std::vector<Operation>& Operations() const { return m_operations; }
    bool HasOperation(std::string_view name) const;

    /// Calls an operation of `target` by name, for event bindings in scene data and events of animation
    /// clips. Logs an error and returns false if there is no such operation.
    static bool Call(Component& target, std::string_view operation, const JsonData& argument);

private:
    friend class Lifecycle;
    friend class SceneObject;
    friend class SceneTree;

    enum Callbacks : uint32_t { Frame = 1, FixedStep = 2, AfterFrame = 4, Start = 8, Listens = 16 };

    static ComponentType& FindOrAdd(const std::string& name, std::type_index index, Component* (*make)(),
                                    uint32_t callbacks, bool hasSettings);
    static ComponentType& Mutable(const ComponentType& type) { return const_cast<ComponentType&>(type); }

    /// Returns the class that is created when a component T is added: usually T itself. If T or a base class
    /// has an alias template `Made`, `Made<T>` is created instead, which must derive from T. This way, the
    /// base class of all scripts adds code to each of them.
    template <typename T>
    static auto CreatedClass() {
        if constexpr (requires { typename T::template Made<T>; })
            return std::type_identity<typename T::template Made<T>>();
        else
            return std::type_identity<T>();
    }
    /// Creates a T, or returns null if T is abstract.
    template <typename T>
    static Component* Make() {
        if constexpr (std::is_abstract_v<T>)
            return nullptr;
        else
            return new T;
    }
    /// Returns whether T lists data members in its BOOST_DESCRIBE_CLASS. Inherited members don't count:
    /// LogLostSettings() looks for them itself.
    template <typename T>
    static constexpr bool HasSettings() {
        using namespace boost::describe;
        if constexpr (DescribedRecord<T>)
            return !boost::mp11::mp_empty<describe_members<T, mod_any_access>>::value;
        return false;
    }
    /// Returns flags for the callbacks that T overrides. The type of `&T::OnFrame`, for example, shows
    /// whether T overrides OnFrame(): if not, it is a pointer to a member of Component. `&T::OnFrame` is
    /// invalid if the override isn't public, so then T overrides it, too.
    template <typename T>
    static constexpr uint32_t CallbacksOf() {
        uint32_t callbacks = Frame | FixedStep | AfterFrame | Start;
        if constexpr (requires { &T::OnFrame; })
            if (std::is_same_v<decltype(&T::OnFrame), void (Component::*)()>) callbacks &= ~Frame;
        if constexpr (requires { &T::OnFixedStep; })
            if (std::is_same_v<decltype(&T::OnFixedStep), void (Component::*)()>) callbacks &= ~FixedStep;
        if constexpr (requires { &T::OnAfterFrame; })
            if (std::is_same_v<decltype(&T::OnAfterFrame), void (Component::*)()>) callbacks &= ~AfterFrame;
        if constexpr (requires { &T::OnStarted; })
            if (std::is_same_v<decltype(&T::OnStarted), void (Component::*)()>) callbacks &= ~Start;
        if constexpr (std::is_base_of_v<Listener, T>) callbacks |= Listens;
        return callbacks;
    }

    ComponentType(std::string name, std::type_index index) : m_name(std::move(name)), m_index(index) {}

    void CopySettings(const Component& from, Component& to, const CopyMap& map) const;
    void LogLostSettings(const Component& from) const;

    std::string m_name;
    std::type_index m_index;
    Component* (*m_make)() = nullptr;
    uint32_t m_callbacks = 0;
    /// Whether the class itself lists data members; see HasSettings().
    bool m_hasSettings = false;
    bool m_registered = false;
    /// Whether LogLostSettings() has been called.
    bool m_lostSettingsChecked = false;
    // Register() sets the members below if the component's class has a BOOST_DESCRIBE_CLASS.
    /// Returns whether the component is of this class, or of a class derived from it.
    bool (*m_isInstance)(const Component& component) = nullptr;
    void (*m_copy)(const Component& from, Component& to, const CopyMap& map) = nullptr;
    std::vector<DescribedMember> m_fields;
    std::vector<EventSlot> m_events;
    std::vector<Operation> m_operations;
};

}  // namespace engine
