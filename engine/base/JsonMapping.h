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

// Converts between JSON and described structs (see Describe.h), by member name:
//
//     Space space = FromJson<Space>(JsonData::Parse(text));
//     std::string text = ToJson(space).Write();
//
// Unknown keys are skipped. A member keeps its value if its key is absent or null. A value of the wrong kind
// throws a JsonError that begins with the path to this value: "parts.1.id: ...".

namespace engine {

BOOST_DESCRIBE_STRUCT(Rectangle, (), (x, y, width, height))

enum class KeyCase { Exact, Ignored };

/// Options for JsonForm::Read(). Derived classes can carry more data for the types that need it. For example,
/// FieldReader has the scene's objects, for members that refer to them.
struct JsonReadOptions {
    JsonReadOptions(KeyCase keys = KeyCase::Exact) : keys(keys) {}
    virtual ~JsonReadOptions() = default;

    KeyCase keys;
};

/// Converts values of the type T from and to JSON. This file supports the common types. To support another
/// type, specialise JsonForm in the header that defines the type. Then records, components, render features
/// and script classes can have members of this type:
///
///     template <>
///     struct JsonForm<Angle> {
///         static void Read(const JsonData& json, Angle& value, const JsonReadOptions& how);
///         static JsonData Write(const Angle& value);
///     };
///
/// A specialisation may leave out Read() or Write().
template <typename T>
struct JsonForm;

template <typename T>
concept JsonReadable = requires(const JsonData& json, T& value, const JsonReadOptions& options) {
    JsonForm<T>::Read(json, value, options);
};
template <typename T>
concept JsonWritable = requires(const T& value) {
    JsonForm<T>::Write(value);
};

template <typename T>
void ReadJson(const JsonData& json, T& value, const JsonReadOptions& options = {}) {
    static_assert(JsonReadable<T>, "Describe the record: see engine/base/Describe.h");
    JsonForm<T>::Read(json, value, options);
}
template <typename T>
T FromJson(const JsonData& json, const JsonReadOptions& options = {}) {
    T value{};
    ReadJson(json, value, options);
    return value;
}
template <typename T>
JsonData ToJson(const T& value) {
    static_assert(JsonWritable<T>, "Describe the record: see engine/base/Describe.h");
    return JsonForm<T>::Write(value);
}

// --- For code that doesn't know the type at compile time

namespace detail {

/// Returns the functions that read and write a T, for code that doesn't know the type at compile time.
template <typename T>
constexpr ValueType MakeValueType() {
    static_assert(JsonReadable<T> || JsonWritable<T>, "Describe the record: see engine/base/Describe.h");
    ValueType type;
    if constexpr (JsonReadable<T>) {
        type.read = [](const JsonData& json, void* value, const JsonReadOptions& options) {
            JsonForm<T>::Read(json, *static_cast<T*>(value), options);
        };
    }
    if constexpr (JsonWritable<T>)
        type.write = [](const void* value) { return JsonForm<T>::Write(*static_cast<const T*>(value)); };
    return type;
}

template <typename T, auto Pointer>
void* MemberAddress(void* object) {
    return &(static_cast<T*>(object)->*Pointer);
}

}  // namespace detail

template <typename T>
inline constexpr ValueType ValueTypeOf = detail::MakeValueType<T>();

/// Returns the description of a member of T, for code that doesn't know T at compile time. `Descriptor` comes
/// from Boost.Describe.
template <typename T, typename Descriptor>
constexpr DescribedMember MakeMember() {
    using Value = std::remove_reference_t<decltype(std::declval<T&>().*Descriptor::pointer)>;
    return {Descriptor::name, &detail::MemberAddress<T, Descriptor::pointer>, &ValueTypeOf<Value>};
}

namespace detail {

template <typename T, template <typename...> typename List, typename... Descriptors>
constexpr std::array<DescribedMember, sizeof...(Descriptors)> MakeMembers(List<Descriptors...>) {
    return {MakeMember<T, Descriptors>()...};
}

/// The next two functions read a member of a record or an element of a list. A JSON null leaves `value`
/// unchanged. If reading fails, they put the member's name or the element's position in front of the error's
/// text, so that the text names the whole path.
void ReadPart(const JsonData& json, std::string_view name, const ValueType& type, void* value,
              const JsonReadOptions& options);
void ReadPart(const JsonData& json, size_t position, const ValueType& type, void* value,
              const JsonReadOptions& options);

void ReadMembers(const JsonData& json, void* record, std::span<const DescribedMember> members,
                 const JsonReadOptions& options);
JsonData WriteMembers(const void* record, std::span<const DescribedMember> members);

}  // namespace detail

/// The data members of T, beginning with those of described base classes.
template <DescribedRecord T>
inline constexpr auto MembersOf = detail::MakeMembers<T>(
    boost::describe::describe_members<T, boost::describe::mod_any_access | boost::describe::mod_inherited>());

// --- Supported types

template <DescribedRecord T>
struct JsonForm<T> {
    static void Read(const JsonData& json, T& record, const JsonReadOptions& options) {
        detail::ReadMembers(json, &record, MembersOf<T>, options);
    }
    static JsonData Write(const T& record) { return detail::WriteMembers(&record, MembersOf<T>); }
};

template <>
struct JsonForm<JsonData> {
    static void Read(const JsonData& json, JsonData& value, const JsonReadOptions&) { value = json; }
    static JsonData Write(const JsonData& value) { return value; }
};
template <>
struct JsonForm<std::string> {
    static void Read(const JsonData& json, std::string& value, const JsonReadOptions&) {
        value = json.AsText();
    }
    static JsonData Write(const std::string& value) { return value; }
};
template <>
struct JsonForm<bool> {
    static void Read(const JsonData& json, bool& value, const JsonReadOptions&) { value = json.AsBool(); }
    static JsonData Write(bool value) { return value; }
};

namespace detail {
int64_t ReadSigned(const JsonData& json, int64_t lowest, int64_t highest);
uint64_t ReadUnsigned(const JsonData& json, uint64_t highest);
/// Reads `count` numbers from an array, or from an object with the keys x, y, z and w. Ignores other keys.
void ReadFloats(const JsonData& json, float* values, size_t count);
JsonData WriteFloats(const float* values, size_t count);
}  // namespace detail

template <std::integral T>
struct JsonForm<T> {
    static void Read(const JsonData& json, T& value, const JsonReadOptions&) {
        using Limits = std::numeric_limits<T>;
        if constexpr (std::is_signed_v<T>)
            value = static_cast<T>(detail::ReadSigned(json, Limits::min(), Limits::max()));
        else
            value = static_cast<T>(detail::ReadUnsigned(json, Limits::max()));
    }
    static JsonData Write(T value) { return value; }
};
/// Read() throws a JsonError for numbers too large for a float. They would become infinite, which no code
/// here expects.
template <>
struct JsonForm<float> {
    static void Read(const JsonData& json, float& value, const JsonReadOptions&);
    static JsonData Write(float value) { return value; }
};
template <>
struct JsonForm<double> {
    static void Read(const JsonData& json, double& value, const JsonReadOptions&) { value = json.AsDouble(); }
    static JsonData Write(double value) { return value; }
};

/// Enums are written as numbers. An enum with a description (see Describe.h) can also be read from the name
/// of its value.
template <typename T>
requires std::is_enum_v<T>
struct JsonForm<T> {
    using Number = std::underlying_type_t<T>;

    static void Read(const JsonData& json, T& value, const JsonReadOptions& options) {
        if constexpr (DescribedEnum<T>) {
            if (json.IsString()) {
                const auto found = EnumByName<T>(json.AsText());
                if (!found) throw JsonError("no value is named " + json.AsText());
                value = *found;
                return;
            }
        }
        value = static_cast<T>(FromJson<Number>(json, options));
    }
    static JsonData Write(T value) { return static_cast<Number>(value); }
};

template <typename T>
requires(std::is_same_v<T, Vector2> || std::is_same_v<T, Vector3> || std::is_same_v<T, Vector4> ||
         std::is_same_v<T, Colour>) struct JsonForm<T> {
    static constexpr size_t Count = sizeof(T) / sizeof(float);

    static void Read(const JsonData& json, T& value, const JsonReadOptions&) {
        detail::ReadFloats(json, reinterpret_cast<float*>(&value), Count);
    }
    static JsonData Write(const T& value) {
        return detail::WriteFloats(reinterpret_cast<const float*>(&value), Count);
    }
};

template <typename T>
struct JsonForm<std::optional<T>> {
    static void Read(const JsonData& json, std::optional<T>& value, const JsonReadOptions& options) {
        if (json.IsNone())
            value.reset();
        else
            ValueTypeOf<T>.Read(json, &value.emplace(), options);
    }
    static JsonData Write(const std::optional<T>& value) {
        return value ? ValueTypeOf<T>.Write(&*value) : JsonData();
    }
};
template <typename T>
struct JsonForm<std::shared_ptr<T>> {
    static void Read(const JsonData& json, std::shared_ptr<T>& value, const JsonReadOptions& options) {
        if (!value) value = std::make_shared<T>();
        ValueTypeOf<T>.Read(json, value.get(), options);
    }
    static JsonData Write(const std::shared_ptr<T>& value) {
        return value ? ValueTypeOf<T>.Write(value.get()) : JsonData();
    }
};

template <typename T>
struct JsonForm<std::vector<T>> {
    static void Read(const JsonData& json, std::vector<T>& list, const JsonReadOptions& options) {
        if (!json.IsArray()) throw JsonError("expected an array");
        list.clear();
        list.reserve(json.Count());
        for (const JsonData& element : json.Elements()) {
            T item{};  // stays like this if the element is a JSON null
            detail::ReadPart(element, list.size(), ValueTypeOf<T>, &item, options);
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

/// Converts a map from and to a JSON object. Integer keys are written as text.
template <typename Map, typename Key, typename T>
struct MapForm {
    static void Read(const JsonData& json, Map& map, const JsonReadOptions& options) requires(
        std::is_same_v<Key, std::string> || (std::is_integral_v<Key> && !std::is_same_v<Key, bool>)) {
        if (!json.IsObject()) throw JsonError("expected an object");
        map = Map();
        for (const auto& [name, child] : json.Members()) {
            if constexpr (std::is_same_v<Key, std::string>) {
                ReadPart(child, name, ValueTypeOf<T>, &map[name], options);
            } else {
                const std::optional<Key> key = ParseInteger<Key>(name);
                if (!key) throw JsonError(name + ": the key must be a whole number");
                ReadPart(child, name, ValueTypeOf<T>, &map[*key], options);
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

/// A variant can be written but not read, because its JSON doesn't tell which alternative it holds.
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
