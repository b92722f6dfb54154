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

/// A call that scene data attached to an event: the operation `call` of `target`, with a fixed argument or,
/// when there is none, with what the event brings.
struct EventBinding {
    std::string event;
    Ref<Component> target;
    std::string call;
    JsonData argument;
};

/// What the engine knows of a component class: how to make one, its settings, its events and operations.
///
/// Each folder registers its types once at start-up, in one function:
///
///     void RegisterPlayerTypes() {
///         engine::ComponentType::Register<Spinner>();
///     }
///
/// Only a registered type can be named in scene data and keeps its settings when an object is copied. Include
/// FieldValues.h where you register.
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

    /// The same object for one type in every loaded library.
    template <typename T>
    static const ComponentType& Of() {
        using Made = typename decltype(MadeOf<T>())::type;
        static const ComponentType& type =
            Declare(TypeName<T>(), typeid(T), &Make<Made>, CallbacksOf<Made>(), HasSettings<T>());
        return type;
    }
    template <typename T>
    static const ComponentType& Register();
    /// By full name; none when no such type is registered.
    static const ComponentType* Find(std::string_view name);

    const std::string& Name() const { return m_name; }
    std::type_index Index() const { return m_index; }
    /// What scene data may set.
    const std::vector<DescribedMember>& Fields() const { return m_fields; }
    const std::vector<EventSlot>& Events() const { return m_events; }
    const std::vector<Operation>& Operations() const { return m_operations; }
    bool HasOperation(std::string_view name) const;

    /// Calls an operation by name. False, with a log line, when there is none of that name.
    static bool Call(Component& target, std::string_view operation, const JsonData& argument);

private:
    friend class Lifecycle;
    friend class SceneObject;
    friend class Tree;

    enum Callbacks : uint32_t { Frame = 1, FixedStep = 2, AfterFrame = 4, Start = 8, Listens = 16 };

    static ComponentType& Declare(const std::string& name, std::type_index index, Component* (*make)(),
                                  uint32_t callbacks, bool settings);
    static ComponentType& Mutable(const ComponentType& type) { return const_cast<ComponentType&>(type); }

    /// What is made when a T is wanted: mostly that. A family of classes may have others made, derived from
    /// its own, by an alias template `Made`.
    template <typename T>
    static auto MadeOf() {
        if constexpr (requires { typename T::template Made<T>; })
            return std::type_identity<typename T::template Made<T>>();
        else
            return std::type_identity<T>();
    }
    template <typename T>
    static Component* Make() {
        if constexpr (std::is_abstract_v<T>)
            return nullptr;
        else
            return new T;
    }
    /// Of its own.
    template <typename T>
    static constexpr bool HasSettings() {
        using namespace boost::describe;
        if constexpr (DescribedRecord<T>)
            return !boost::mp11::mp_empty<describe_members<T, mod_any_access>>::value;
        return false;
    }
    /// A member pointer's class tells whether a callback is still the empty one of Component.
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

    /// Both are of this very type.
    void CopySettings(const Component& from, Component& to, const CopyMap& map) const;
    void TellLoss(const Component& from) const;

    std::string m_name;
    std::type_index m_index;
    Component* (*m_make)() = nullptr;
    uint32_t m_callbacks = 0;
    bool m_settings = false, m_registered = false, m_lossTold = false;
    // Of a registered type that is described.
    bool (*m_is)(const Component& component) = nullptr;
    void (*m_copy)(const Component& from, Component& to, const CopyMap& map) = nullptr;
    std::vector<DescribedMember> m_fields;
    std::vector<EventSlot> m_events;
    std::vector<Operation> m_operations;
};

}  // namespace engine
