#include "engine/base/JsonMapping.h"

#include <cmath>

namespace engine {

void ValueType::Read(const JsonData& json, void* value, const JsonReading& how) const {
    if (!read) throw JsonError("values of this kind can't be read");
    read(json, value, how);
}

JsonData ValueType::Write(const void* value) const {
    if (!write) throw JsonError("values of this kind can't be written");
    return write(value);
}

void JsonForm<float>::Read(const JsonData& json, float& value, const JsonReading&) {
    const auto number = static_cast<float>(json.AsDouble());
    if (!std::isfinite(number)) throw JsonError("the number is too large");
    value = number;
}

namespace detail {

namespace {

const JsonData* FindMember(const JsonData& object, std::string_view name, KeyCase keys) {
    const JsonData* found = object.GetValue(name);
    if (found || keys == KeyCase::Exact) return found;
    for (const auto& [key, child] : object.Members()) {
        if (EqualsIgnoringCase(key, name) && !child.IsNone()) return &child;
    }
    return nullptr;
}

template <typename Place>
void ReadWithin(const JsonData& json, Place place, const ValueType& type, void* value,
                const JsonReading& how) {
    if (json.IsNone()) return;
    try {
        type.Read(json, value, how);
    } catch (const std::exception& error) {
        // "space.owner.name: a text is needed"
        const std::string_view text = error.what();
        const bool path = text.substr(0, text.find(' ')).ends_with(':');
        throw JsonError(Format(path ? "{0}.{1}" : "{0}: {1}", place, text));
    }
}

}  // namespace

void ReadPart(const JsonData& json, std::string_view name, const ValueType& type, void* value,
              const JsonReading& how) {
    ReadWithin(json, name, type, value, how);
}
void ReadPart(const JsonData& json, size_t position, const ValueType& type, void* value,
              const JsonReading& how) {
    ReadWithin(json, position, type, value, how);
}

void ReadMembers(const JsonData& json, void* record, std::span<const DescribedMember> members,
                 const JsonReading& how) {
    if (!json.IsObject()) throw JsonError("an object is needed");
    for (const DescribedMember& member : members) {
        if (const JsonData* child = FindMember(json, member.name, how.keys))
            ReadPart(*child, member.name, *member.type, member.in(record), how);
    }
}

JsonData WriteMembers(const void* record, std::span<const DescribedMember> members) {
    JsonData object = JsonData::Object();
    for (const DescribedMember& member : members)
        object[member.name] = member.type->Write(member.in(const_cast<void*>(record)));
    return object;
}

int64_t ReadSigned(const JsonData& json, int64_t lowest, int64_t highest) {
    const int64_t number = json.AsLong();
    if (number < lowest || number > highest) throw JsonError("the number is too large");
    return number;
}

uint64_t ReadUnsigned(const JsonData& json, uint64_t highest) {
    const uint64_t number = json.AsUnsigned();
    if (number > highest) throw JsonError("the number is too large");
    return number;
}

void ReadFloats(const JsonData& json, float* values, size_t count) {
    static constexpr std::string_view Names[] = {"x", "y", "z", "w"};
    if (!json.IsObject() && json.Count() != count) throw JsonError(Format("{0} numbers are needed", count));
    for (size_t i = 0; i < count; ++i) ReadJson(json.IsObject() ? json.At(Names[i]) : json.At(i), values[i]);
}

JsonData WriteFloats(const float* values, size_t count) {
    JsonData list = JsonData::Array();
    for (size_t i = 0; i < count; ++i) list.Add(values[i]);
    return list;
}

}  // namespace detail

}  // namespace engine
