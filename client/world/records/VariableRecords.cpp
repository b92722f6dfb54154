#include "client/world/records/VariableRecords.h"

#include <algorithm>

#include "engine/base/Text.h"

namespace Telvo::Zuzi::QEL::World::Protocol::Defines {

namespace {

const VarValue NoValue;

template <typename Map, typename Key>
const VarValue& Find(const Map& map, const Key& key) {
    const VarValue* value = map.Find(key);
    return value ? *value : NoValue;
}

}  // namespace

std::string VarText(const VarValue& value) {
    return std::visit(
        [](const auto& held) -> std::string {
            if constexpr (requires { engine::ToText(held); })
                return engine::ToText(held);
            else
                return {};
        },
        value);
}

const VarValue& VarTable::GetVar(const VarKey& key) const {
    switch (key.index()) {
        case 0:
            return Find(NumberVars, std::get<int64_t>(key));
        case 1:
            return Find(BooleanVars, std::get<bool>(key));
        case 2:
            return Find(StringVars, std::get<std::string>(key));
        default:
            return Find(FloatVars, std::get<float>(key));
    }
}

bool VarPool::IsDeleted(std::string_view name) const {
    return std::find(DelVars.begin(), DelVars.end(), name) != DelVars.end();
}

const VarValue& VarPool::GetVar(std::string_view name) const {
    const auto found = AllVars.find(name);
    return found != AllVars.end() && found->second ? found->second->Var : NoValue;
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
