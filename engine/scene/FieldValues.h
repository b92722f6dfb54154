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

// Between scene data and the members of components. Needed only where types are registered.

namespace engine {

/// Reads what scene data say of an object's members, and finds what a field's {"ref": id} and {"asset": key}
/// name.
class FieldReader : public JsonReading {
public:
    /// Gives an Asset<T> for the type T, inside a std::any; empty when there is none. Set by the asset
    /// catalogs.
    using AssetLoader = std::any (*)(std::type_index type, const std::string& key);
    static void SetAssetLoader(AssetLoader loader);
    static std::any LoadAsset(std::type_index type, const std::string& key);

    /// Throws a JsonError for an id that the data doesn't hold.
    Object* Find(const std::string& id) const;

    /// Fills the members that `fields` names. What can't be read is left out and told in the answer, a line
    /// for each: "speed: a number is needed".
    std::vector<std::string> Fill(void* object, std::span<const DescribedMember> members,
                                  const JsonData& fields) const;

private:
    friend class Tree;
    std::unordered_map<std::string, Object*> m_objects;
};

/// From the objects and components of a source to those of its copy.
class CopyMap {
public:
    /// The copy's twin of what stands inside the source; anything else stays itself.
    Object* Twin(Object* object) const {
        const auto found = m_twins.find(object);
        return found == m_twins.end() ? object : found->second;
    }

private:
    friend class Tree;
    std::unordered_map<Object*, Object*> m_twins;
};

namespace fields {

template <typename T, template <typename...> class Template>
constexpr bool IsA = false;
template <template <typename...> class Template, typename... Args>
constexpr bool IsA<Template<Args...>, Template> = true;

/// A component or object as the type that a reference asks for: itself, its object, or a component of it.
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

/// References to the inside of what was copied point into the copy.
template <typename T>
void Redirect(T& value, const CopyMap& map) {
    if constexpr (IsA<T, Ref>) {
        if (auto* source = value.Get()) {
            using Target = std::remove_pointer_t<decltype(source)>;
            value = dynamic_cast<Target*>(map.Twin(dynamic_cast<Object*>(source)));
        }
    } else if constexpr (DescribedRecord<T>) {
        ForEachMember<T>([&](std::string_view, auto member) { Redirect(value.*member, map); });
    } else if constexpr (IsA<T, std::optional>) {
        if (value) Redirect(*value, map);
    } else if constexpr (IsA<T, std::pair>) {
        Redirect(value.second, map);
    } else if constexpr (requires { value.begin(); } && !std::is_same_v<T, std::string>) {
        for (auto&& item : value) Redirect(item, map);
    }
}

/// What data have bound to an event is copied apart; what code has added to it isn't copied.
template <typename T>
void CopySettings(const Component& from, Component& to, const CopyMap& map) {
    ForEachMember<T>([&](std::string_view, auto member) {
        auto& copy = static_cast<T&>(to).*member;
        if constexpr (!IsA<std::remove_reference_t<decltype(copy)>, Event>) {
            copy = static_cast<const T&>(from).*member;
            Redirect(copy, map);
        }
    });
}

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

template <typename... Args>
void Bind(Event<Args...>& event, EventBinding binding) {
    Component* target = binding.target.Get();
    if (!target) return;
    event += {target, [binding = std::move(binding)](Args... args) {
                  ComponentType::Call(*binding.target, binding.call,
                                      binding.argument.IsNone() ? FirstArgument(args...) : binding.argument);
              }};
}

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
}  // namespace fields

template <typename T>
struct JsonForm<Ref<T>> {
    static void Read(const JsonData& json, Ref<T>& value, const JsonReading& how) {
        const auto* reader = dynamic_cast<const FieldReader*>(&how);
        if (!reader) throw JsonError("there is nothing to refer to");
        T* found = fields::ResolveAs<T>(reader->Find(json.At("ref").AsText()));
        if (!found) throw JsonError("the reference is of another kind");
        value = found;
    }
};
/// The key alone will do.
template <typename T>
struct JsonForm<Asset<T>> {
    static void Read(const JsonData& json, Asset<T>& value, const JsonReading&) {
        const std::string& key = (json.IsString() ? json : json.At("asset")).AsText();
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
        type.m_is = [](const Component& component) { return dynamic_cast<const T*>(&component) != nullptr; };
        type.m_copy = &fields::CopySettings<T>;
        boost::mp11::mp_for_each<describe_members<T, mod_any_access | mod_inherited>>([&](auto d) {
            using D = decltype(d);
            using Value = std::remove_reference_t<decltype(std::declval<T&>().*D::pointer)>;
            if constexpr (fields::IsA<Value, Event>) {
                type.m_events.push_back({D::name, [](Component& component, EventBinding binding) {
                                             fields::Bind(static_cast<T&>(component).*D::pointer,
                                                          std::move(binding));
                                         }});
            } else {
                type.m_fields.push_back(MakeMember<T, D>());
            }
        });
        boost::mp11::mp_for_each<describe_members<T, mod_any_access | mod_function | mod_inherited>>(
            [&](auto d) {
                using D = decltype(d);
                type.m_operations.push_back({D::name, [](Component& component, const JsonData& argument) {
                                                 fields::Call(static_cast<T&>(component), D::pointer,
                                                              argument);
                                             }});
            });
    }
    return type;
}

}  // namespace engine
