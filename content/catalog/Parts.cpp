#include "content/catalog/Parts.h"

#include <stdexcept>

using engine::JsonData;

namespace {

/// Appends `mark` to all ids in a part and to the references to them, so that each use of the part has its
/// own ids. Placeholders such as "$name" stay as they are.
JsonData MakeIdsUnique(const JsonData& value, const std::string& mark) {
    if (value.IsArray()) {
        JsonData list = JsonData::Array();
        for (const JsonData& element : value.Elements()) list.Add(MakeIdsUnique(element, mark));
        return list;
    }
    if (!value.IsObject()) return value;
    JsonData object = JsonData::Object();
    for (const auto& [key, member] : value.Members()) {
        const bool isId = (key == "id" || key == "ref") && member.IsString() && !member.AsText().empty() &&
                          member.AsText()[0] != '$';
        object[key] = isId ? JsonData(member.AsText() + mark) : MakeIdsUnique(member, mark);
    }
    return object;
}

/// Returns `value` with all placeholders filled in: replaces each string "$name" by the member `name` of
/// `values`, which can be any JSON value.
JsonData FillPlaceholders(const JsonData& value, const JsonData& values) {
    if (value.IsString() && value.AsText().starts_with("$")) {
        const std::string name = value.AsText().substr(1);
        if (!values.Has(name)) throw std::runtime_error("the placeholder \"$" + name + "\" has no value");
        const JsonData* given = values.GetValue(name);
        return given ? *given : JsonData();
    }
    if (value.IsArray()) {
        JsonData list = JsonData::Array();
        for (const JsonData& element : value.Elements()) list.Add(FillPlaceholders(element, values));
        return list;
    }
    if (!value.IsObject()) return value;
    JsonData object = JsonData::Object();
    for (const auto& [key, member] : value.Members()) object[key] = FillPlaceholders(member, values);
    return object;
}

void MergeMembers(JsonData& target, const JsonData& more) {
    for (const auto& [key, value] : more.Members()) target[key] = value;
}

/// Adds the components `more` to the list `target`. If the list already has a component of the same type,
/// changes the given fields of that component instead.
void MergeComponents(JsonData& target, const JsonData& more) {
    for (const JsonData& component : more.Elements()) {
        JsonData* same = nullptr;
        for (size_t i = 0; i < target.Count() && !same; ++i) {
            if (target[i].GetValue("type", "") == component.GetValue("type", "")) same = &target[i];
        }
        if (!same) {
            target.Add(component);
            continue;
        }
        for (const auto& [key, value] : component.Members()) {
            if (value.IsObject())
                MergeMembers((*same)[key], value);
            else
                (*same)[key] = value;
        }
    }
}

}  // namespace

void Parts::Add(const std::string& name, const std::string& json) { m_parts[name] = JsonData::Parse(json); }

JsonData Parts::Expand(const JsonData& object, int depth) {
    if (depth > 100) throw std::runtime_error("parts contain each other, or are nested too deeply");
    if (const JsonData* part = object.GetValue("part"))
        return Expand(ExpandPart(part->AsText(), object), depth + 1);
    if (!object.GetValue("children")) return object;
    JsonData whole = object;
    JsonData& children = whole["children"] = JsonData::Array();
    for (const JsonData& child : object.At("children").Elements()) children.Add(Expand(child, depth + 1));
    return whole;
}

JsonData Parts::ExpandPart(const std::string& name, const JsonData& use) {
    const auto found = m_parts.find(name);
    if (found == m_parts.end()) throw std::runtime_error("no part is named \"" + name + "\"");
    const JsonData& part = found->second;

    JsonData values = JsonData::Object();
    if (const JsonData* usual = part.GetValue("with")) MergeMembers(values, *usual);
    if (const JsonData* given = use.GetValue("with")) {
        for (const auto& [key, value] : given->Members()) {
            if (!values.Has(key))
                throw std::runtime_error("the part \"" + name + "\" has no placeholder \"$" + key + "\"");
            values[key] = value;
        }
    }
    JsonData object =
        FillPlaceholders(MakeIdsUnique(part.At("object"), "#" + std::to_string(++m_uses)), values);
    if (!object.GetValue("name")) object["name"] = name;
    for (const auto& [key, value] : use.Members()) {
        if (key == "part" || key == "with") continue;
        if (key == "components")
            MergeComponents(object[key], value);
        else if (key == "children")
            for (const JsonData& child : value.Elements()) object[key].Add(child);
        else
            object[key] = value;
    }
    return object;
}
