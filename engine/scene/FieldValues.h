#pragma once

#include <any>
#include <span>
#include <string>
#include <typeindex>
#include <unordered_map>
#include <vector>

#include "engine/base/Asset.h"
#include "engine/base/Event.h"
#include "engine/base/JsonMapping.h"
#include "engine/scene/ComponentType.h"
#include "engine/scene/SceneObject.h"

// Converts scene data to members of components. Include this header only where component types are
// registered.

namespace engine {

/// Sets the members of an object from scene data. Fields can refer to objects and components as {"ref": id},
/// and to assets as {"asset": key}.
class FieldReader : public JsonReadOptions {
public:
    /// Function that loads the asset with this key. Returns a std::any that contains an Asset<T>, where T is
    /// the class that `type` stands for, or an empty std::any if there is no such asset. The asset catalogs
    /// set this function.
    using AssetLoader = std::any (*)(std::type_index type, const std::string& key);
    static void SetAssetLoader(AssetLoader loader);
    static std::any LoadAsset(std::type_index type, const std::string& key);

    /// Returns the object or component with this id. Throws a JsonError if the data has none.
    Object* Find(const std::string& id) const;

    /// Sets the members that `fields` names. Skips values that can't be read, and returns an error text for
    /// each of them, such as "speed: expected a number, found a string".
    std::vector<std::string> ReadFields(void* object, std::span<const DescribedMember> members,
                                        const JsonData& fields) const;

private:
    friend class SceneTree;
    std::unordered_map<std::string, Object*> m_objectsById;
};

/// Maps each object and component that SceneTree::Copy() has copied to its copy.
class CopyMap {
public:
    /// Returns the copy of `object`, or `object` itself if it wasn't copied.
    Object* FindCopy(Object* object) const {
        const auto found = m_copies.find(object);
        return found == m_copies.end() ? object : found->second;
    }

private:
    friend class SceneTree;
    std::unordered_map<Object*, Object*> m_copies;
};

namespace fields {

template <typename T, template <typename...> class Template>
constexpr bool IsA = false;
template <template <typename...> class Template, typename... Args>
constexpr bool IsA<Template<Args...>, Template> = true;

/// Scene data refers to objects and components by id, and `object` is what has the id. Returns the T that is
/// meant: `object` itself, the SceneObject that owns it, or a component on it. Null if none of them is a T.
template <typename T>
T* ResolveAs(Object* object) {
    if (T* direct = dynamic_cast<T*>(object)) return direct;
    if constexpr (std::is_same_v<T, SceneObject>) {
        const auto* component = dynamic_cast<Component*>(object);
        return component ? &component->Owner() : nullptr;
    } else {
        const auto* holder = dynamic_cast<SceneObject*>(object);
        if (!holder) return nullptr;
        return holder->GetComponent<T>();
    }
}

/// Finds the references in `value` whose targets were copied, and makes them point to the copies.
template <typename T>
void PointRefsToCopies(T& value, const CopyMap& map) {
    if constexpr (IsA<T, Ref>) {
        if (auto* source = value.Get()) {
            using Target = std::remove_pointer_t<decltype(source)>;
            value = dynamic_cast<Target*>(map.FindCopy(dynamic_cast<Object*>(source)));
        }
    } else if constexpr (DescribedRecord<T>) {
        ForEachMember<T>([&](std::string_view, auto member) { PointRefsToCopies(value.*member, map); });
    } else if constexpr (IsA<T, std::optional>) {
        if (value) PointRefsToCopies(*value, map);
    } else if constexpr (IsA<T, std::pair>) {  // an entry of a map
        PointRefsToCopies(value.second, map);
    } else if constexpr (requires { value.begin(); } && !std::is_same_v<T, std::string>) {
        for (auto&& item : value) PointRefsToCopies(item, map);
    }
}

/// Copies all members that T and its base classes list in BOOST_DESCRIBE_CLASS, except events.
/// SceneTree::Copy() copies the event bindings from scene data; handlers that code has added aren't copied.
template <typename T>
void CopySettings(const Component& from, Component& to, const CopyMap& map) {
    ForEachMember<T>([&](std::string_view, auto member) {
        auto& copy = static_cast<T&>(to).*member;
        if constexpr (!IsA<std::remove_reference_t<decltype(copy)>, Event>) {
            copy = static_cast<const T&>(from).*member;
            PointRefsToCopies(copy, map);
        }
    });
}

/// Returns the first of an event's arguments, for a bound function, which takes at most one. Returns an empty
/// value if there is none, or if its type has no JSON form.
template <typename... Args>
JsonData FirstArgument(const Args&... args) {
    if constexpr (sizeof...(Args) == 0) {
        return {};
    } else {
        const auto& first = std::get<0>(std::tie(args...));
        if constexpr (std::is_constructible_v<JsonData, decltype(first)>)
            return JsonData(first);
        else
            return {};
    }
}

/// Makes the event call the function of `binding.target` that scene data has bound to it.
template <typename... Args>
void Bind(Event<Args...>& event, EventBinding binding) {
    Component* target = binding.target.Get();
    if (!target) return;
    auto onEvent = [binding = std::move(binding)](Args... args) {
        const bool hasFixedArgument = !binding.argument.IsNone();
        ComponentType::Call(*binding.target, binding.call,
                            hasFixedArgument ? binding.argument : FirstArgument(args...));
    };
    // The event drops the handler when `target` is destroyed.
    event += {target, std::move(onEvent)};
}

// The next three functions call an operation that has no parameter, or one. `json` is the argument; if it's
// empty, the operation gets a default value.

template <typename T, typename C, typename R>
void Call(T& target, R (C::*operation)(), const JsonData&) {
    (target.*operation)();
}
template <typename T, typename C, typename R>
void Call(T& target, R (C::*operation)() const, const JsonData&) {
    (target.*operation)();
}
template <typename T, typename C, typename R, typename Argument>
void Call(T& target, R (C::*operation)(Argument), const JsonData& json) {
    std::remove_cvref_t<Argument> argument{};
    if (!json.IsNone()) ReadJson(json, argument);
    (target.*operation)(argument);
}

/// Lets scene data bind calls to an event of the class T. `Descriptor` is what Boost.Describe knows about the
/// event: its name and a pointer to the member.
template <typename T, typename Descriptor>
ComponentType::EventSlot MakeEventSlot() {
    const auto bind = [](Component& component, EventBinding binding) {
        fields::Bind(static_cast<T&>(component).*Descriptor::pointer, std::move(binding));
    };
    return {Descriptor::name, bind};
}
/// Lets scene data call a function of the class T by name. `Descriptor` is what Boost.Describe knows about
/// the function: its name and a pointer to it.
template <typename T, typename Descriptor>
ComponentType::Operation MakeOperation() {
    const auto call = [](Component& component, const JsonData& argument) {
        fields::Call(static_cast<T&>(component), Descriptor::pointer, argument);
    };
    return {Descriptor::name, call};
}

}  // namespace fields

template <typename T>
struct JsonForm<Ref<T>> {
    static void Read(const JsonData& json, Ref<T>& value, const JsonReadOptions& options) {
        const auto* reader = dynamic_cast<const FieldReader*>(&options);
        if (!reader) throw JsonError("references can only be read as part of a scene or template");
        T* found = fields::ResolveAs<T>(reader->Find(json.At("ref").AsText()));
        if (!found) throw JsonError("the reference leads to an object or component of another type");
        value = found;
    }
};
template <typename T>
struct JsonForm<Asset<T>> {
    /// Reads {"asset": key}, or only the key as a text.
    static void Read(const JsonData& json, Asset<T>& value, const JsonReadOptions&) {
        const JsonData& keyNode = json.IsString() ? json : json.At("asset");
        const std::string& key = keyNode.AsText();
        const std::any asset = FieldReader::LoadAsset(typeid(T), key);
        const auto* loaded = std::any_cast<Asset<T>>(&asset);
        if (!loaded || !*loaded) throw JsonError("there is no asset " + key);
        value = *loaded;
    }
};

template <typename T>
const ComponentType& ComponentType::Register() {
    using namespace boost::describe;
    ComponentType& type = Mutable(Of<T>());
    if (type.m_registered) return type;
    type.m_registered = true;
    if constexpr (DescribedRecord<T>) {
        type.m_isInstance = [](const Component& component) {
            return dynamic_cast<const T*>(&component) != nullptr;
        };
        type.m_copy = &fields::CopySettings<T>;

        // Boost.Describe has a descriptor for each member: its name and a pointer to it.
        const auto addEventOrField = [&](auto descriptor) {
            using Descriptor = decltype(descriptor);
            using Value = std::remove_reference_t<decltype(std::declval<T&>().*Descriptor::pointer)>;
            if constexpr (fields::IsA<Value, Event>)
                type.m_events.push_back(fields::MakeEventSlot<T, Descriptor>());
            else
                type.m_fields.push_back(MakeMember<T, Descriptor>());
        };
        const auto addOperation = [&](auto descriptor) {
            type.m_operations.push_back(fields::MakeOperation<T, decltype(descriptor)>());
        };

        using DataMembers = describe_members<T, mod_any_access | mod_inherited>;
        using Functions = describe_members<T, mod_any_access | mod_function | mod_inherited>;
        boost::mp11::mp_for_each<DataMembers>(addEventOrField);
        boost::mp11::mp_for_each<Functions>(addOperation);
    }
    return type;
}

}  // namespace engine
