#include "client/world/records/VariableRecords.h"

#include <algorithm>

#include "engine/base/Text.h"

namespace Telvo::Zuzi::QEL::World::Protocol::Defines {

namespace {

/// For functions that return a reference, but have found no value.
const VarValue NoValue;

/// Returns the value of `key`, or NoValue if the map doesn't have the key.
template <typename Map, typename Key>
const VarValue& Find(const Map& map, const Key& key) {
    const VarValue* value = map.Find(key);
    return value ? *value : NoValue;
}

}  // namespace

std::string VarText(const VarValue& value) {
    const auto toText = [](const auto& content) -> std::string {
        // There is no ToText() for tables, pairs and missing values.
        if constexpr (requires { engine::ToText(content); }) {
            return engine::ToText(content);
        } else {
            return {};
        }
    };
    return std::visit(toText, value);
}

const VarValue& VarTable::GetVar(const VarKey& key) const {
    if (const auto* number = std::get_if<int64_t>(&key)) return Find(NumberVars, *number);
    if (const auto* flag = std::get_if<bool>(&key)) return Find(BooleanVars, *flag);
    if (const auto* text = std::get_if<std::string>(&key)) return Find(StringVars, *text);
    return Find(FloatVars, std::get<float>(key));
}

bool VarPool::IsDeleted(std::string_view name) const {
    return std::find(DelVars.begin(), DelVars.end(), name) != DelVars.end();
}

const VarValue& VarPool::GetVar(std::string_view name) const {
    const auto found = AllVars.find(name);
    const bool hasVariable = found != AllVars.end() && found->second;
    return hasVariable ? found->second->Var : NoValue;
}

std::string VarPool::ToString() const {
    std::string text;
    if (!AllVars.empty()) text += "[AllVars]:";
    for (const auto& [name, variable] : AllVars) text += " " + name;
    if (!DelVars.empty()) text += "\r\n[DelVars]:";
    for (const std::string& name : DelVars) text += " " + name;
    return text;
}

}  // namespace Telvo::Zuzi::QEL::World::Protocol::Defines
