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
        const bool isId = (key == "id" || key == "ref") && member.IsString() && !member.AsText().empty();
        const bool isPlaceholder = isId && member.AsText()[0] == '$';
        object[key] = isId && !isPlaceholder ? JsonData(member.AsText() + mark) : MakeIdsUnique(member, mark);
    }
    return object;
}

/// Returns `value` with all placeholders filled in: replaces each string "$name" by the member `name` of
/// `values`, which can be any JSON value.
JsonData FillPlaceholders(const JsonData& value, const JsonData& values) {
    const bool isPlaceholder = value.IsString() && value.AsText().starts_with("$");
    if (isPlaceholder) {
        const std::string name = value.AsText().substr(1);
        if (!values.Has(name)) throw std::runtime_error("the placeholder \"$" + name + "\" has no value");
        // GetValue() returns a null pointer if the value is a JSON null.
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

/// Sets the members of `more` in `target`, in place of those with the same name.
void MergeMembers(JsonData& target, const JsonData& more) {
    for (const auto& [key, value] : more.Members()) target[key] = value;
}

/// Returns the first of `components` that has the same type as `component`, or null.
JsonData* FindSameType(JsonData& components, const JsonData& component) {
    for (size_t i = 0; i < components.Count(); ++i) {
        const bool isSame = components[i].GetValue("type", "") == component.GetValue("type", "");
        if (isSame) return &components[i];
    }
    return nullptr;
}

/// Adds the components `more` to the list `target`. If the list already has a component of the same type,
/// changes the given fields of that component instead.
void MergeComponents(JsonData& target, const JsonData& more) {
    for (const JsonData& component : more.Elements()) {
        JsonData* existing = FindSameType(target, component);
        if (!existing) {
            target.Add(component);
            continue;
        }
        for (const auto& [key, value] : component.Members()) {
            // Objects, such as "fields", keep the members that aren't given.
            if (value.IsObject())
                MergeMembers((*existing)[key], value);
            else
                (*existing)[key] = value;
        }
    }
}

/// Returns the values of a part's placeholders: those that `use` gives, and the part's own for the others.
/// `name`: the part's name, for errors.
JsonData PlaceholderValues(const std::string& name, const JsonData& part, const JsonData& use) {
    JsonData values = JsonData::Object();
    if (const JsonData* defaults = part.GetValue("with")) MergeMembers(values, *defaults);
    if (const JsonData* given = use.GetValue("with")) {
        for (const auto& [key, value] : given->Members()) {
            if (!values.Has(key))
                throw std::runtime_error("the part \"" + name + "\" has no placeholder \"$" + key + "\"");
            values[key] = value;
        }
    }
    return values;
}

/// Adds what `use` has besides the part's name and values: members, components and children.
void AddOwnContent(JsonData& object, const JsonData& use) {
    for (const auto& [key, value] : use.Members()) {
        if (key == "part" || key == "with") continue;
        if (key == "components") {
            MergeComponents(object[key], value);
        } else if (key == "children") {
            for (const JsonData& child : value.Elements()) object[key].Add(child);
        } else {
            object[key] = value;
        }
    }
}

}  // namespace

void Parts::Add(const std::string& name, const std::string& json) { m_parts[name] = JsonData::Parse(json); }

// Returns a copy of `object` in which all parts are expanded.
JsonData Parts::Expand(const JsonData& object, int depth) {
    constexpr int DeepestLevel = 100;
    if (depth > DeepestLevel) throw std::runtime_error("parts contain each other, or are nested too deeply");

    // The content of a part can use other parts.
    if (const JsonData* part = object.GetValue("part"))
        return Expand(ExpandPart(part->AsText(), object), depth + 1);

    if (!object.GetValue("children")) return object;
    JsonData expanded = object;
    JsonData& children = expanded["children"] = JsonData::Array();
    for (const JsonData& child : object.At("children").Elements()) children.Add(Expand(child, depth + 1));
    return expanded;
}

// Returns the part's object with the changes that `use` makes to it. The result may contain other parts.
JsonData Parts::ExpandPart(const std::string& name, const JsonData& use) {
    const auto found = m_parts.find(name);
    if (found == m_parts.end()) throw std::runtime_error("no part is named \"" + name + "\"");
    const JsonData& part = found->second;

    const JsonData values = PlaceholderValues(name, part, use);
    // The mark is different for each use of a part.
    const std::string mark = "#" + std::to_string(++m_uses);
    JsonData object = FillPlaceholders(MakeIdsUnique(part.At("object"), mark), values);
    if (!object.GetValue("name")) object["name"] = name;
    AddOwnContent(object, use);
    return object;
}
