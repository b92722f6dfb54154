#pragma once

#include <cstdint>
#include <functional>
#include <map>
#include <memory>
#include <optional>
#include <string>
#include <string_view>
#include <variant>
#include <vector>

#include "engine/base/OrderedMap.h"

namespace Telvo::Zuzi::QEL::World::Protocol::Defines {

// Variables that the servers replicate with worlds, spaces, players, things and items.

struct VarPair;
struct VarTable;

/// What a variable holds; std::monostate is no value.
using VarValue = std::variant<std::monostate, int64_t, bool, std::string, double, std::shared_ptr<VarTable>,
                              std::shared_ptr<VarPair>>;
/// The key of a table's entry.
using VarKey = std::variant<int64_t, bool, std::string, float>;

/// Decimal numbers, "True" and "False", text as it is; empty for no value, a table or a pair.
std::string VarText(const VarValue& value);

struct VarPair {
    VarValue Key, Value;
};

/// The entries are split by the kind of their key.
struct VarTable {
    bool ForceAll = false;
    engine::OrderedMap<std::string, VarValue> StringVars;
    engine::OrderedMap<int64_t, VarValue> NumberVars;
    engine::OrderedMap<float, VarValue> FloatVars;
    engine::OrderedMap<bool, VarValue> BooleanVars;
    /// Keys that the last update removed. Their entries may still be above.
    std::vector<VarKey> DeletedVarKeys;

    /// No value when the key is absent.
    const VarValue& GetVar(const VarKey& key) const;
};

/// One variable, and who gets to see it. A flag that is absent was left open by the update.
struct VarObj {
    std::optional<bool> ToOwnerClient = true;
    std::optional<bool> ToOtherClient = true;
    /// The server stores it.
    std::optional<bool> ToDb = true;
    VarValue Var;

    VarObj() = default;
    VarObj(VarValue value, bool toOwnerClient, bool toOtherClient, bool toDb)
        : ToOwnerClient(toOwnerClient), ToOtherClient(toOtherClient), ToDb(toDb), Var(std::move(value)) {}
};

/// The variables of one object. Sorted by name, since the servers send them in any order.
struct VarPool {
    using VarMap = std::map<std::string, std::shared_ptr<VarObj>, std::less<>>;

    bool ForceAll = true;
    /// Names that the last update removed. Their variables may still be below.
    std::vector<std::string> DelVars;
    VarMap AllVars;

    bool Empty() const { return AllVars.empty() && DelVars.empty(); }
    bool IsDeleted(std::string_view name) const;
    /// No value when there is no such variable. Doesn't look at what was removed.
    const VarValue& GetVar(std::string_view name) const;
    /// The names, without values.
    std::string ToString() const;
};

}  // namespace Telvo::Zuzi::QEL::World::Protocol::Defines
