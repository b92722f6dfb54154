#include "engine/base/JsonMapping.h"

#include <cmath>

namespace engine {

void ValueType::Read(const JsonData& json, void* value, const JsonReadOptions& options) const {
    if (!read) throw JsonError("values of this type can't be read from JSON");
    read(json, value, options);
}

JsonData ValueType::Write(const void* value) const {
    if (!write) throw JsonError("values of this type can't be written to JSON");
    return write(value);
}

void JsonForm<float>::Read(const JsonData& json, float& value, const JsonReadOptions&) {
    const auto number = static_cast<float>(json.AsDouble());
    if (!std::isfinite(number)) throw JsonError("the number is out of range");
    value = number;
}

namespace detail {

namespace {

/// Returns the object's value for the key `name`, or null if the key is absent or its value is a JSON null.
const JsonData* FindMember(const JsonData& object, std::string_view name, KeyCase keys) {
    const JsonData* exactMatch = object.GetValue(name);
    if (exactMatch || keys == KeyCase::Exact) return exactMatch;

    for (const auto& [key, child] : object.Members()) {
        if (EqualsIgnoringCase(key, name) && !child.IsNone()) return &child;
    }
    return nullptr;
}

/// Reads a member or element for ReadPart(). A JSON null leaves `value` unchanged. `key` is the member's name
/// or the element's position.
template <typename Key>
void ReadWithErrorPath(const JsonData& json, Key key, const ValueType& type, void* value,
                       const JsonReadOptions& options) {
    if (json.IsNone()) return;
    try {
        type.Read(json, value, options);
    } catch (const std::exception& error) {
        // Put `key` in front of the error's text. If the text already begins with a path, put a dot between
        // them, as in "space.owner.name: expected a string, found a number".
        const std::string_view text = error.what();
        const std::string_view firstWord = text.substr(0, text.find(' '));
        const bool beginsWithPath = firstWord.ends_with(':');
        throw JsonError(Format(beginsWithPath ? "{0}.{1}" : "{0}: {1}", key, text));
    }
}

}  // namespace

void ReadPart(const JsonData& json, std::string_view name, const ValueType& type, void* value,
              const JsonReadOptions& options) {
    ReadWithErrorPath(json, name, type, value, options);
}
void ReadPart(const JsonData& json, size_t position, const ValueType& type, void* value,
              const JsonReadOptions& options) {
    ReadWithErrorPath(json, position, type, value, options);
}

void ReadMembers(const JsonData& json, void* record, std::span<const DescribedMember> members,
                 const JsonReadOptions& options) {
    if (!json.IsObject()) throw JsonError("expected an object");
    for (const DescribedMember& member : members) {
        // A member whose key is absent keeps its value.
        if (const JsonData* child = FindMember(json, member.name, options.keys))
            ReadPart(*child, member.name, *member.type, member.addressIn(record), options);
    }
}

JsonData WriteMembers(const void* record, std::span<const DescribedMember> members) {
    JsonData object = JsonData::Object();
    for (const DescribedMember& member : members) {
        // addressIn() doesn't accept a const record, because ReadMembers() uses it to change members. Here,
        // the member is only read.
        const void* value = member.addressIn(const_cast<void*>(record));
        object[member.name] = member.type->Write(value);
    }
    return object;
}

int64_t ReadSigned(const JsonData& json, int64_t lowest, int64_t highest) {
    const int64_t number = json.AsLong();
    if (number < lowest || number > highest) throw JsonError("the number is out of range");
    return number;
}

uint64_t ReadUnsigned(const JsonData& json, uint64_t highest) {
    const uint64_t number = json.AsUnsigned();
    if (number > highest) throw JsonError("the number is out of range");
    return number;
}

void ReadFloats(const JsonData& json, float* values, size_t count) {
    static constexpr std::string_view Names[] = {"x", "y", "z", "w"};
    const bool hasNames = json.IsObject();
    if (!hasNames && json.Count() != count) throw JsonError(Format("expected {0} numbers", count));
    for (size_t i = 0; i < count; ++i) {
        const JsonData& number = hasNames ? json.At(Names[i]) : json.At(i);
        ReadJson(number, values[i]);
    }
}

JsonData WriteFloats(const float* values, size_t count) {
    JsonData list = JsonData::Array();
    for (size_t i = 0; i < count; ++i) list.Add(values[i]);
    return list;
}

}  // namespace detail

}  // namespace engine
