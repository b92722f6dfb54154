#pragma once

#include <any>
#include <typeindex>
#include <unordered_map>

#include "engine/base/Asset.h"
#include "engine/base/Describe.h"
#include "engine/base/Event.h"
#include "engine/base/JsonMapping.h"
#include "engine/scene/ComponentType.h"
#include "engine/scene/SceneObject.h"

// Between scene data and the members of components. Needed only where types are registered.

namespace engine {

/// Finds what a field's {"ref": id} and {"asset": key} name.
class FieldReader {
public:
    /// Gives an Asset<T> for the type T, inside a std::any; empty when there is none. Set by the asset
    /// catalogs.
    using AssetLoader = std::any (*)(std::type_index type, const std::string& key);
    static void SetAssetLoader(AssetLoader loader);

    /// Throws a JsonError for an id that the data doesn't hold.
    Object* Find(const std::string& id) const;
    std::any LoadAsset(std::type_index type, const std::string& key) const;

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

template <typename T>
void Read(const JsonData& json, T& value, FieldReader& reader);
template <typename T>
void Copy(const T& from, T& to, const CopyMap& map);

/// A component or object as the type that a reference asks for: itself, its object, or a component beside it.
template <typename T>
T* ResolveAs(Object* object) {
    if (T* direct = dynamic_cast<T*>(object)) return direct;
    if constexpr (std::is_same_v<T, SceneObject>) {
        const auto* component = dynamic_cast<Component*>(object);
        return component ? &component->Owner() : nullptr;
    } else {
        const auto* holder = dynamic_cast<SceneObject*>(object);
        return holder ? holder->GetComponent<T>() : nullptr;
    }
}

template <typename T>
void Read(const JsonData& json, Ref<T>& value, FieldReader& reader) {
    if (json.IsNone()) {
        value = nullptr;
        return;
    }
    T* found = ResolveAs<T>(reader.Find(json.At("ref").AsText()));
    if (!found) throw JsonError("the reference is of another kind");
    value = found;
}
template <typename T>
void Read(const JsonData& json, Asset<T>& value, FieldReader& reader) {
    const std::string& key = json.At("asset").AsText();
    const std::any asset = reader.LoadAsset(typeid(T), key);
    const auto* loaded = std::any_cast<Asset<T>>(&asset);
    if (!loaded || !*loaded) throw JsonError("there is no asset " + key);
    value = *loaded;
}
template <typename T>
void Read(const JsonData& json, std::vector<T>& value, FieldReader& reader) {
    if (!json.IsArray()) throw JsonError("a list is needed");
    value.clear();
    for (const JsonData& element : json.Elements()) {
        T item{};
        Read(element, item, reader);
        value.push_back(std::move(item));
    }
}
template <typename T>
void Read(const JsonData& json, T& value, FieldReader& reader) {
    if constexpr (DescribedRecord<T>) {
        if (!json.IsObject()) throw JsonError("an object is needed");
        ForEachMember<T>([&](std::string_view name, auto member) {
            if (const JsonData* child = json.GetValue(name)) Read(*child, value.*member, reader);
        });
    } else {
        ReadJson(json, value);
    }
}

template <typename T>
void Copy(const Ref<T>& from, Ref<T>& to, const CopyMap& map) {
    T* source = from.Get();
    to = source ? Ref<T>(dynamic_cast<T*>(map.Twin(dynamic_cast<Object*>(source)))) : from;
}
template <typename T>
void Copy(const std::vector<T>& from, std::vector<T>& to, const CopyMap& map) {
    to.clear();
    for (const T& item : from) Copy(item, to.emplace_back(), map);
}
template <typename T>
void Copy(const T& from, T& to, const CopyMap& map) {
    if constexpr (DescribedRecord<T>) {
        ForEachMember<T>([&](std::string_view, auto member) { Copy(from.*member, to.*member, map); });
    } else if constexpr (std::is_copy_assignable_v<T>) {
        to = from;
    }
}

template <typename T>
constexpr bool IsEvent = detail::IsA<T, Event>::value;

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
    event += Delegate<void(Args...)>([binding = std::move(binding)](Args... args) {
        Component* target = binding.target.Get();
        if (!target) return;
        ComponentType::Call(*target, binding.call,
                            binding.argument.IsNone() ? FirstArgument(args...) : binding.argument);
    });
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
const ComponentType& ComponentType::Register() {
    using namespace boost::describe;
    ComponentType& type = Mutable(Of<T>());
    if (type.m_registered) return type;
    type.m_registered = true;
    if constexpr (DescribedRecord<T>) {
        boost::mp11::mp_for_each<describe_members<T, mod_any_access | mod_inherited>>([&](auto d) {
            using D = decltype(d);
            using Value = std::remove_cvref_t<decltype(std::declval<T&>().*D::pointer)>;
            if constexpr (fields::IsEvent<Value>) {
                type.m_events.push_back({D::name, [](Component& component, EventBinding binding) {
                                             fields::Bind(static_cast<T&>(component).*D::pointer,
                                                          std::move(binding));
                                         }});
            } else {
                type.m_fields.push_back({D::name,
                                         [](Component& component, const JsonData& json, FieldReader& reader) {
                                             fields::Read(json, static_cast<T&>(component).*D::pointer,
                                                          reader);
                                         },
                                         [](const Component& from, Component& to, const CopyMap& map) {
                                             fields::Copy(static_cast<const T&>(from).*D::pointer,
                                                          static_cast<T&>(to).*D::pointer, map);
                                         }});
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
