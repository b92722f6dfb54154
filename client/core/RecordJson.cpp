#include "client/core/ObjectRecords.h"
#include "engine/base/JsonMapping.h"

// What engine::ToJson can't write of the core's records by itself: variables, whose values are of many kinds,
// and maps whose keys are numbers.

namespace {

using engine::JsonData;

template <typename Map, typename Write>
JsonData ObjectOf(const Map& map, Write write) {
    JsonData object = JsonData::Object();
    for (const auto& [key, value] : map) object[engine::ToText(key)] = write(value);
    return object;
}

}  // namespace

namespace Telvo::Zuzi::QEL::World::Protocol::Defines {

namespace {

JsonData ValueToJson(const VarValue& value);

JsonData ValueToJson(const VarTable& table) {
    JsonData object;
    object["ForceAll"] = table.ForceAll;
    const auto write = [](const VarValue& value) { return ValueToJson(value); };
    object["StringVars"] = ObjectOf(table.StringVars, write);
    object["NumberVars"] = ObjectOf(table.NumberVars, write);
    object["FloatVars"] = ObjectOf(table.FloatVars, write);
    object["BooleanVars"] = ObjectOf(table.BooleanVars, write);
    JsonData& deleted = object["DeletedVarKeys"] = JsonData::Array();
    for (const VarKey& key : table.DeletedVarKeys) {
        deleted.Add(std::visit([](const auto& held) { return JsonData(held); }, key));
    }
    return object;
}

JsonData ValueToJson(const VarPair& pair) {
    JsonData object;
    object["Key"] = ValueToJson(pair.Key);
    object["Value"] = ValueToJson(pair.Value);
    return object;
}

JsonData ValueToJson(const VarValue& value) {
    return std::visit(
        [](const auto& held) -> JsonData {
            if constexpr (std::is_same_v<decltype(held), const std::monostate&>)
                return {};
            else if constexpr (requires { *held; })
                return held ? ValueToJson(*held) : JsonData();
            else
                return held;
        },
        value);
}

JsonData VariableToJson(const std::shared_ptr<VarObj>& variable) {
    if (!variable) return {};
    JsonData object;
    object["ToOwnerClient"] = engine::ToJson(variable->ToOwnerClient);
    object["ToOtherClient"] = engine::ToJson(variable->ToOtherClient);
    object["ToDb"] = engine::ToJson(variable->ToDb);
    object["Var"] = ValueToJson(variable->Var);
    return object;
}

}  // namespace

JsonData ToJson(const VarPool& pool) {
    JsonData object;
    object["ForceAll"] = pool.ForceAll;
    object["DelVars"] = engine::ToJson(pool.DelVars);
    object["AllVars"] = ObjectOf(pool.AllVars, VariableToJson);
    return object;
}

JsonData ToJson(const TransformInfo& info) {
    JsonData object;
    object["Position"] = engine::ToJson(info.Position);
    object["Direction"] = engine::ToJson(info.Direction);
    return object;
}

JsonData ToJson(const VehicleBindInfo& info) {
    JsonData object;
    object["Id"] = info.Id;
    object["RelativeTransInfo"] = engine::ToJson(info.RelativeTransInfo);
    return object;
}

JsonData ToJson(const engine::OrderedMap<int32_t, std::shared_ptr<TransformInfo>>& parts) {
    return ObjectOf(parts, [](const auto& info) { return engine::ToJson(info); });
}

}  // namespace Telvo::Zuzi::QEL::World::Protocol::Defines

namespace Telvo::Zuzi::QEL::MetaCore {

JsonData ToJson(const std::map<uint64_t, std::shared_ptr<PackItem>>& items) {
    return ObjectOf(items, [](const auto& item) { return engine::ToJson(item); });
}

}  // namespace Telvo::Zuzi::QEL::MetaCore
