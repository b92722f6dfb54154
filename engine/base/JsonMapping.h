#pragma once

#include <array>
#include <concepts>
#include <limits>
#include <map>
#include <memory>
#include <optional>
#include <span>
#include <string>
#include <variant>
#include <vector>

#include "engine/base/Describe.h"
#include "engine/base/JsonData.h"
#include "engine/base/OrderedMap.h"
#include "engine/base/ValueType.h"
#include "engine/base/Vector.h"

// Between JSON and records, by member name:
//
//     Space space = FromJson<Space>(JsonData::Parse(text));
//     std::string text = ToJson(space).Write();
//
// Unknown keys are skipped, absent and null ones leave the member as it is, a value of the wrong kind throws
// a JsonError that names the way to it: "parts.1.id: ...".

namespace engine {

BOOST_DESCRIBE_STRUCT(Rectangle, (), (x, y, width, height))

enum class KeyCase { Exact, Ignored };

/// How to read. A kind of value that needs more than its own text finds it in a derived class.
struct JsonReading {
    JsonReading(KeyCase keys = KeyCase::Exact) : keys(keys) {}
    virtual ~JsonReading() = default;

    KeyCase keys;
};

/// How the values of a type stand in JSON. Those below are all that records, components, render features and
/// script classes may hold; whoever has another kind adds a specialisation beside it:
///
///     template <>
///     struct JsonForm<Angle> {
///         static void Read(const JsonData& json, Angle& value, const JsonReading& how);
///         static JsonData Write(const Angle& value);
///     };
///
/// One of the two may be missing.
template <typename T>
struct JsonForm;

template <typename T>
concept JsonReadable = requires(const JsonData& json, T& value, const JsonReading& how) {
    JsonForm<T>::Read(json, value, how);
};
template <typename T>
concept JsonWritable = requires(const T& value) {
    JsonForm<T>::Write(value);
};

template <typename T>
void ReadJson(const JsonData& json, T& value, const JsonReading& how = {}) {
    static_assert(JsonReadable<T>, "Describe the record: see engine/base/Describe.h");
    JsonForm<T>::Read(json, value, how);
}
template <typename T>
T FromJson(const JsonData& json, const JsonReading& how = {}) {
    T value{};
    ReadJson(json, value, how);
    return value;
}
template <typename T>
JsonData ToJson(const T& value) {
    static_assert(JsonWritable<T>, "Describe the record: see engine/base/Describe.h");
    return JsonForm<T>::Write(value);
}

// --- For code that doesn't know the type

namespace detail {

template <typename T>
constexpr ValueType MakeValueType() {
    static_assert(JsonReadable<T> || JsonWritable<T>, "Describe the record: see engine/base/Describe.h");
    ValueType type;
    if constexpr (JsonReadable<T>) {
        type.read = [](const JsonData& json, void* value, const JsonReading& how) {
            JsonForm<T>::Read(json, *static_cast<T*>(value), how);
        };
    }
    if constexpr (JsonWritable<T>)
        type.write = [](const void* value) { return JsonForm<T>::Write(*static_cast<const T*>(value)); };
    return type;
}

template <typename T, auto Pointer>
void* FindIn(void* object) {
    return &(static_cast<T*>(object)->*Pointer);
}

}  // namespace detail

template <typename T>
inline constexpr ValueType ValueTypeOf = detail::MakeValueType<T>();

/// Of a member that Boost.Describe knows as `Descriptor`.
template <typename T, typename Descriptor>
constexpr DescribedMember MakeMember() {
    using Value = std::remove_reference_t<decltype(std::declval<T&>().*Descriptor::pointer)>;
    return {Descriptor::name, &detail::FindIn<T, Descriptor::pointer>, &ValueTypeOf<Value>};
}

namespace detail {

template <typename T, template <typename...> typename List, typename... Descriptors>
constexpr std::array<DescribedMember, sizeof...(Descriptors)> MakeMembers(List<Descriptors...>) {
    return {MakeMember<T, Descriptors>()...};
}

/// Reads what stands under a name or at a position of something larger: null changes nothing, and an error
/// tells the way.
void ReadPart(const JsonData& json, std::string_view name, const ValueType& type, void* value,
              const JsonReading& how);
void ReadPart(const JsonData& json, size_t position, const ValueType& type, void* value,
              const JsonReading& how);

void ReadMembers(const JsonData& json, void* record, std::span<const DescribedMember> members,
                 const JsonReading& how);
JsonData WriteMembers(const void* record, std::span<const DescribedMember> members);

}  // namespace detail

/// The data members, those of described bases first.
template <DescribedRecord T>
inline constexpr auto MembersOf = detail::MakeMembers<T>(
    boost::describe::describe_members<T, boost::describe::mod_any_access | boost::describe::mod_inherited>());

// --- The kinds of values

template <DescribedRecord T>
struct JsonForm<T> {
    static void Read(const JsonData& json, T& record, const JsonReading& how) {
        detail::ReadMembers(json, &record, MembersOf<T>, how);
    }
    static JsonData Write(const T& record) { return detail::WriteMembers(&record, MembersOf<T>); }
};

template <>
struct JsonForm<JsonData> {
    static void Read(const JsonData& json, JsonData& value, const JsonReading&) { value = json; }
    static JsonData Write(const JsonData& value) { return value; }
};
template <>
struct JsonForm<std::string> {
    static void Read(const JsonData& json, std::string& value, const JsonReading&) { value = json.AsText(); }
    static JsonData Write(const std::string& value) { return value; }
};
template <>
struct JsonForm<bool> {
    static void Read(const JsonData& json, bool& value, const JsonReading&) { value = json.AsBool(); }
    static JsonData Write(bool value) { return value; }
};

namespace detail {
int64_t ReadSigned(const JsonData& json, int64_t lowest, int64_t highest);
uint64_t ReadUnsigned(const JsonData& json, uint64_t highest);
/// From an array of `count` numbers or an object with x, y, z, w.
void ReadFloats(const JsonData& json, float* values, size_t count);
JsonData WriteFloats(const float* values, size_t count);
}  // namespace detail

template <std::integral T>
struct JsonForm<T> {
    static void Read(const JsonData& json, T& value, const JsonReading&) {
        using Limits = std::numeric_limits<T>;
        if constexpr (std::is_signed_v<T>)
            value = static_cast<T>(detail::ReadSigned(json, Limits::min(), Limits::max()));
        else
            value = static_cast<T>(detail::ReadUnsigned(json, Limits::max()));
    }
    static JsonData Write(T value) { return value; }
};
/// What doesn't fit is refused: nothing here reckons with endless numbers.
template <>
struct JsonForm<float> {
    static void Read(const JsonData& json, float& value, const JsonReading&);
    static JsonData Write(float value) { return value; }
};
template <>
struct JsonForm<double> {
    static void Read(const JsonData& json, double& value, const JsonReading&) { value = json.AsDouble(); }
    static JsonData Write(double value) { return value; }
};

/// A described one is read from its name too, and written as its number.
template <typename T>
requires std::is_enum_v<T>
struct JsonForm<T> {
    using Number = std::underlying_type_t<T>;

    static void Read(const JsonData& json, T& value, const JsonReading& how) {
        if constexpr (DescribedEnum<T>) {
            if (json.IsString()) {
                const auto found = EnumByName<T>(json.AsText());
                if (!found) throw JsonError("no value is named " + json.AsText());
                value = *found;
                return;
            }
        }
        value = static_cast<T>(FromJson<Number>(json, how));
    }
    static JsonData Write(T value) { return static_cast<Number>(value); }
};

template <typename T>
requires(std::is_same_v<T, Vector2> || std::is_same_v<T, Vector3> || std::is_same_v<T, Vector4> ||
         std::is_same_v<T, Colour>) struct JsonForm<T> {
    static constexpr size_t Count = sizeof(T) / sizeof(float);

    static void Read(const JsonData& json, T& value, const JsonReading&) {
        detail::ReadFloats(json, reinterpret_cast<float*>(&value), Count);
    }
    static JsonData Write(const T& value) {
        return detail::WriteFloats(reinterpret_cast<const float*>(&value), Count);
    }
};

template <typename T>
struct JsonForm<std::optional<T>> {
    static void Read(const JsonData& json, std::optional<T>& value, const JsonReading& how) {
        if (json.IsNone())
            value.reset();
        else
            ValueTypeOf<T>.Read(json, &value.emplace(), how);
    }
    static JsonData Write(const std::optional<T>& value) {
        return value ? ValueTypeOf<T>.Write(&*value) : JsonData();
    }
};
template <typename T>
struct JsonForm<std::shared_ptr<T>> {
    static void Read(const JsonData& json, std::shared_ptr<T>& value, const JsonReading& how) {
        if (!value) value = std::make_shared<T>();
        ValueTypeOf<T>.Read(json, value.get(), how);
    }
    static JsonData Write(const std::shared_ptr<T>& value) {
        return value ? ValueTypeOf<T>.Write(value.get()) : JsonData();
    }
};

template <typename T>
struct JsonForm<std::vector<T>> {
    static void Read(const JsonData& json, std::vector<T>& list, const JsonReading& how) {
        if (!json.IsArray()) throw JsonError("a list is needed");
        list.clear();
        list.reserve(json.Count());
        for (const JsonData& element : json.Elements()) {
            T item{};
            detail::ReadPart(element, list.size(), ValueTypeOf<T>, &item, how);
            list.push_back(std::move(item));
        }
    }
    static JsonData Write(const std::vector<T>& list) {
        JsonData json = JsonData::Array();
        for (const T& item : list) json.Add(ValueTypeOf<T>.Write(&item));
        return json;
    }
};

namespace detail {

/// An object; keys that are numbers stand there as text.
template <typename Map, typename Key, typename T>
struct MapForm {
    static void Read(const JsonData& json, Map& map, const JsonReading& how) requires(
        std::is_same_v<Key, std::string> || (std::is_integral_v<Key> && !std::is_same_v<Key, bool>)) {
        if (!json.IsObject()) throw JsonError("an object is needed");
        map = Map();
        for (const auto& [name, child] : json.Members()) {
            if constexpr (std::is_same_v<Key, std::string>) {
                ReadPart(child, name, ValueTypeOf<T>, &map[name], how);
            } else {
                const std::optional<Key> key = ParseInteger<Key>(name);
                if (!key) throw JsonError(name + ": a number is needed as the key");
                ReadPart(child, name, ValueTypeOf<T>, &map[*key], how);
            }
        }
    }
    static JsonData Write(const Map& map) {
        JsonData json = JsonData::Object();
        for (const auto& [key, item] : map) json[ToText(key)] = ValueTypeOf<T>.Write(&item);
        return json;
    }
};

}  // namespace detail

template <typename Key, typename T, typename Order>
struct JsonForm<std::map<Key, T, Order>> : detail::MapForm<std::map<Key, T, Order>, Key, T> {};
template <typename Key, typename T, typename Hash>
struct JsonForm<OrderedMap<Key, T, Hash>> : detail::MapForm<OrderedMap<Key, T, Hash>, Key, T> {};

/// Only written: nothing in the text tells which kind is meant.
template <typename... Kinds>
struct JsonForm<std::variant<Kinds...>> {
    static JsonData Write(const std::variant<Kinds...>& value) {
        return std::visit([](const auto& held) { return ToJson(held); }, value);
    }
};
template <>
struct JsonForm<std::monostate> {
    static JsonData Write(std::monostate) { return {}; }
};

}  // namespace engine
