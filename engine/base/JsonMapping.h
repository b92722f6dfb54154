#pragma once

#include <initializer_list>
#include <limits>
#include <map>
#include <memory>
#include <optional>
#include <string>
#include <vector>

#include "engine/base/Describe.h"
#include "engine/base/JsonData.h"
#include "engine/base/OrderedMap.h"
#include "engine/base/Vector.h"

// Between JSON and records, by member name:
//
//     Space space = FromJson<Space>(JsonData::Parse(text));
//     std::string text = ToJson(space).Write();
//
// Unknown keys are skipped, absent and null ones leave the member as it is, a value of the wrong kind throws
// a JsonError that names the way to it: "parts.1.id: ...". Instantiate a large record's mapping in one source
// file only.

namespace engine {

BOOST_DESCRIBE_STRUCT(Rectangle, (), (x, y, width, height))

enum class KeyCase { Exact, Ignored };

template <typename T>
void ReadJson(const JsonData& json, T& value, KeyCase keys = KeyCase::Exact);

template <typename T>
T FromJson(const JsonData& json, KeyCase keys = KeyCase::Exact) {
    T value{};
    ReadJson(json, value, keys);
    return value;
}

template <typename T>
JsonData ToJson(const T& value);

namespace detail {

template <typename T, template <typename...> class Template>
struct IsA : std::false_type {};
template <template <typename...> class Template, typename... Args>
struct IsA<Template<Args...>, Template> : std::true_type {};

const JsonData* FindMember(const JsonData& object, std::string_view name, KeyCase keys);
[[noreturn]] void RethrowWithMember(std::string_view member, const JsonError& error);
/// From an array of `count` numbers or an object with x, y, z, w.
void ReadNumbers(const JsonData& json, float* values, size_t count);
JsonData WriteNumbers(std::initializer_list<float> values);

template <typename T>
concept TextMap = IsA<T, std::map>::value || IsA<T, OrderedMap>::value;

}  // namespace detail

template <typename T>
void ReadJson(const JsonData& json, T& value, KeyCase keys) {
    if constexpr (std::is_same_v<T, JsonData>) {
        value = json;
    } else if constexpr (std::is_same_v<T, bool>) {
        value = json.AsBool();
    } else if constexpr (DescribedEnum<T>) {
        if (json.IsString()) {
            const auto found = EnumByName<T>(json.AsText());
            if (!found) throw JsonError("no value is named " + json.AsText());
            value = *found;
        } else {
            value = static_cast<T>(json.AsLong());
        }
    } else if constexpr (std::is_enum_v<T>) {
        value = static_cast<T>(json.AsLong());
    } else if constexpr (std::is_unsigned_v<T>) {
        const uint64_t number = json.AsUnsigned();
        if (number > std::numeric_limits<T>::max()) throw JsonError("the number is too large");
        value = static_cast<T>(number);
    } else if constexpr (std::is_integral_v<T>) {
        const int64_t number = json.AsLong();
        if (number < std::numeric_limits<T>::min() || number > std::numeric_limits<T>::max())
            throw JsonError("the number is too large");
        value = static_cast<T>(number);
    } else if constexpr (std::is_floating_point_v<T>) {
        value = static_cast<T>(json.AsDouble());
    } else if constexpr (std::is_same_v<T, std::string>) {
        value = json.AsText();
    } else if constexpr (std::is_same_v<T, Vector2>) {
        detail::ReadNumbers(json, &value.x, 2);
    } else if constexpr (std::is_same_v<T, Vector3>) {
        detail::ReadNumbers(json, &value.x, 3);
    } else if constexpr (std::is_same_v<T, Vector4>) {
        detail::ReadNumbers(json, &value.x, 4);
    } else if constexpr (std::is_same_v<T, Colour>) {
        detail::ReadNumbers(json, &value.r, 4);
    } else if constexpr (detail::IsA<T, std::optional>::value) {
        if (json.IsNone())
            value.reset();
        else
            ReadJson(json, value.emplace(), keys);
    } else if constexpr (detail::IsA<T, std::shared_ptr>::value) {
        if (!value) value = std::make_shared<typename T::element_type>();
        ReadJson(json, *value, keys);
    } else if constexpr (detail::IsA<T, std::vector>::value) {
        if (!json.IsArray()) throw JsonError("a list is needed");
        value.clear();
        for (const JsonData& element : json.Elements()) {
            typename T::value_type item{};
            try {
                if (!element.IsNone()) ReadJson(element, item, keys);
            } catch (const JsonError& error) {
                detail::RethrowWithMember(ToText(value.size()), error);
            }
            value.push_back(std::move(item));
        }
    } else if constexpr (detail::TextMap<T>) {
        if (!json.IsObject()) throw JsonError("an object is needed");
        value = T();
        for (const auto& [key, child] : json.Members()) {
            auto& item = value[key];
            try {
                if (!child.IsNone()) ReadJson(child, item, keys);
            } catch (const JsonError& error) {
                detail::RethrowWithMember(key, error);
            }
        }
    } else {
        static_assert(DescribedRecord<T>, "Describe the record: see engine/base/Describe.h");
        if (!json.IsObject()) throw JsonError("an object is needed");
        ForEachMember<T>([&](std::string_view name, auto member) {
            const JsonData* child = detail::FindMember(json, name, keys);
            if (!child || child->IsNone()) return;
            try {
                ReadJson(*child, value.*member, keys);
            } catch (const JsonError& error) {
                detail::RethrowWithMember(name, error);
            }
        });
    }
}

template <typename T>
JsonData ToJson(const T& value) {
    if constexpr (std::is_constructible_v<JsonData, const T&> && !std::is_enum_v<T>) {
        return JsonData(value);
    } else if constexpr (std::is_enum_v<T>) {
        return JsonData(static_cast<int64_t>(value));
    } else if constexpr (std::is_same_v<T, Vector2>) {
        return detail::WriteNumbers({value.x, value.y});
    } else if constexpr (std::is_same_v<T, Vector3>) {
        return detail::WriteNumbers({value.x, value.y, value.z});
    } else if constexpr (std::is_same_v<T, Vector4>) {
        return detail::WriteNumbers({value.x, value.y, value.z, value.w});
    } else if constexpr (std::is_same_v<T, Colour>) {
        return detail::WriteNumbers({value.r, value.g, value.b, value.a});
    } else if constexpr (detail::IsA<T, std::optional>::value || detail::IsA<T, std::shared_ptr>::value) {
        return value ? ToJson(*value) : JsonData();
    } else if constexpr (detail::IsA<T, std::vector>::value) {
        JsonData list = JsonData::Array();
        for (const auto& item : value) list.Add(ToJson(item));
        return list;
    } else if constexpr (detail::TextMap<T>) {
        JsonData object = JsonData::Object();
        for (const auto& [key, item] : value) object[key] = ToJson(item);
        return object;
    } else {
        static_assert(DescribedRecord<T>, "Describe the record: see engine/base/Describe.h");
        JsonData object = JsonData::Object();
        ForEachMember<T>([&](std::string_view name, auto member) { object[name] = ToJson(value.*member); });
        return object;
    }
}

}  // namespace engine
