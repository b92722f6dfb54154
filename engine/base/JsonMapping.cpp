#include "engine/base/JsonMapping.h"

namespace engine::detail {

const JsonData* FindMember(const JsonData& object, std::string_view name, KeyCase keys) {
    const JsonData* found = object.GetValue(name);
    if (found || keys == KeyCase::Exact) return found;
    for (const auto& [key, child] : object.Members()) {
        if (EqualsIgnoringCase(key, name) && !child.IsNone()) return &child;
    }
    return nullptr;
}

void RethrowWithMember(std::string_view member, const JsonError& error) {
    // "space.owner.name: a text is needed"
    const std::string_view text = error.what();
    const bool path = text.substr(0, text.find(' ')).ends_with(':');
    throw JsonError(Format(path ? "{0}.{1}" : "{0}: {1}", member, text));
}

void ReadNumbers(const JsonData& json, float* values, size_t count) {
    static constexpr std::string_view Names[] = {"x", "y", "z", "w"};
    if (!json.IsObject() && json.Count() != count) throw JsonError(Format("{0} numbers are needed", count));
    for (size_t i = 0; i < count; ++i) {
        const JsonData& number = json.IsObject() ? json.At(Names[i]) : json.At(i);
        values[i] = static_cast<float>(number.AsDouble());
    }
}

JsonData WriteNumbers(std::initializer_list<float> values) {
    JsonData list = JsonData::Array();
    for (const float value : values) list.Add(value);
    return list;
}

}  // namespace engine::detail
