#include "client/protocol/Messages.h"
#include "client/world/replica/MessageHelpers.h"
#include "client/world/replica/ProtobufTransUtils.h"
#include "engine/base/JsonData.h"
#include "engine/base/Text.h"

// Converts replicated variables from protobuf messages to values.

namespace Telvo::Zuzi::QEL::World::Core::Utils::ProtobufTransUtils {

using namespace Defines;

namespace {

/// Maximum depth of nested tables and pairs; deeper ones aren't read. protobuf's own limit for nested
/// messages has no effect here, because each value contains the next message as plain bytes.
constexpr int MaxDepth = 100;

VarValue ToObject(const GameObject::MsgVarAny& source, int depth);
std::shared_ptr<VarTable> ToTable(const GameObject::MsgVarTable& source, int depth);

/// Parses the message inside `source`, and returns the result of `read` for it. Returns `std::monostate` if
/// the message is damaged.
template <typename Message, typename Read>
VarValue ParseAs(const GameObject::MsgVarAny& source, Read read) {
    auto message = QELBase::Proto::Parse<Message>(source.byval());
    return message ? VarValue(read(*message)) : VarValue();
}

std::string ToValidUtf8(std::string text) {
    if (engine::IsValidUtf8(text)) return text;
    return engine::RepairUtf8(text);
}

/// Reads a table or a pair. `depth` is the number of tables and pairs around the values in it.
VarValue ToTableOrPair(const GameObject::MsgVarAny& source, int depth) {
    if (source.etype() == GameObject::Table) {
        return ParseAs<GameObject::MsgVarTable>(source, [&](auto& table) { return ToTable(table, depth); });
    }
    return ParseAs<GameObject::MsgVarPair>(source, [&](auto& pair) {
        return std::make_shared<VarPair>(ToObject(pair.anykey(), depth), ToObject(pair.anyval(), depth));
    });
}

/// Converts a value. `depth` is the number of tables and pairs around it.
VarValue ToObject(const GameObject::MsgVarAny& source, int depth) {
    switch (source.etype()) {
        case GameObject::Number:
            return ParseAs<GameObject::MsgVarNumber>(source, [](auto& number) { return number.i64val(); });
        case GameObject::Boolean:
            return ParseAs<GameObject::MsgVarBoolean>(source, [](auto& flag) { return flag.bval(); });
        case GameObject::String:
            return ParseAs<GameObject::MsgVarString>(
                source, [](auto& text) { return ToValidUtf8(std::move(*text.mutable_strval())); });
        case GameObject::Float:
            return ParseAs<GameObject::MsgVarFloat>(source, [](auto& number) { return number.fval(); });
        case GameObject::Table:
        case GameObject::Pair:
            return depth < MaxDepth ? ToTableOrPair(source, depth + 1) : VarValue();
        default:
            return {};
    }
}

/// Returns the number, boolean or text in `source` as a key; `std::nullopt` for other values.
std::optional<VarKey> ToKey(const GameObject::MsgVarAny& source) {
    // Tables and pairs can't be keys. At the maximum depth, ToObject() doesn't read them.
    VarValue value = ToObject(source, MaxDepth);
    if (const auto* number = std::get_if<int64_t>(&value)) return VarKey(*number);
    if (const auto* flag = std::get_if<bool>(&value)) return VarKey(*flag);
    if (auto* text = std::get_if<std::string>(&value)) return VarKey(std::move(*text));
    if (const auto* number = std::get_if<double>(&value)) return VarKey(static_cast<float>(*number));
    return std::nullopt;
}

/// Stores a value in the table's map for this type of key.
void SetEntry(VarTable& table, const VarKey& key, VarValue value) {
    if (const auto* number = std::get_if<int64_t>(&key)) {
        table.NumberVars.Set(*number, std::move(value));
    } else if (const auto* flag = std::get_if<bool>(&key)) {
        table.BooleanVars.Set(*flag, std::move(value));
    } else if (const auto* text = std::get_if<std::string>(&key)) {
        table.StringVars.Set(*text, std::move(value));
    } else {
        table.FloatVars.Set(std::get<float>(key), std::move(value));
    }
}

/// Converts a table. `depth` is the depth of the values in it, which MaxDepth limits.
std::shared_ptr<VarTable> ToTable(const GameObject::MsgVarTable& source, int depth) {
    auto table = std::make_shared<VarTable>();
    table->ForceAll = source.bforceall();
    for (const auto& entry : source.arrallvar()) {
        const auto key = ToKey(entry.anykey());
        if (key) SetEntry(*table, *key, ToObject(entry.anyval(), depth));
    }
    for (const auto& deleted : source.arrdelvarkeys()) {
        if (auto key = ToKey(deleted)) table->DeletedVarKeys.push_back(std::move(*key));
    }
    return table;
}

}  // namespace

VarValue ToObject(const GameObject::MsgVarAny& source) { return ToObject(source, /*depth=*/0); }

std::shared_ptr<VarTable> ToTable(const GameObject::MsgVarTable& source) {
    return IsPresent(source) ? ToTable(source, /*depth=*/0) : nullptr;
}

/// Converts a variable, with the flags that tell who receives it. A flag that the message leaves out stays
/// true.
std::shared_ptr<VarObj> ToVarObj(const GameObject::MsgVarObj& source) {
    if (!IsPresent(source)) return nullptr;
    auto variable = std::make_shared<VarObj>();
    if (source.has_btodb()) variable->ToDb = source.btodb();
    if (source.has_btootherclient()) variable->ToOtherClient = source.btootherclient();
    if (source.has_btoownerclient()) variable->ToOwnerClient = source.btoownerclient();
    variable->Var = ToObject(source.anyvar());
    return variable;
}

std::shared_ptr<VarPool> ToVarPool(const GameObject::MsgVarPool& source) {
    if (!IsPresent(source)) return nullptr;
    auto pool = std::make_shared<VarPool>();
    pool->ForceAll = source.bforceall();
    pool->DelVars.assign(source.arrdelvars().begin(), source.arrdelvars().end());
    for (const auto& [name, variable] : source.mapallvars()) pool->AllVars.emplace(name, ToVarObj(variable));
    return pool;
}

/// Returns JSON such as {"AllVars":{"a":"x","n":5},"DelVars":["d"]}.
std::string VarsToJson(const VarPool::VarMap& AllVars, const std::vector<std::string>& DelVars) {
    using engine::JsonData;
    JsonData variables = JsonData::Object();
    for (const auto& [name, variable] : AllVars) {
        if (!variable) continue;
        const auto write = [&](const auto& value) {
            // Tables, pairs and missing values don't convert to JSON.
            if constexpr (std::is_convertible_v<decltype(value), JsonData>) variables[name] = value;
        };
        std::visit(write, variable->Var);
    }

    JsonData deleted = JsonData::Array();
    for (const std::string& name : DelVars) deleted.Add(name);

    JsonData all = JsonData::Object();
    all["AllVars"] = std::move(variables);
    all["DelVars"] = std::move(deleted);
    return all.Write();
}

std::string GetNetMsgVar(const MapObjectInfo& mapInfo, std::string_view key) {
    if (!mapInfo.Pool || mapInfo.Pool->IsDeleted(key)) return {};
    const auto* text = std::get_if<std::string>(&mapInfo.Pool->GetVar(key));
    return text ? *text : std::string();
}

}  // namespace Telvo::Zuzi::QEL::World::Core::Utils::ProtobufTransUtils
