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

// Variables of worlds, spaces, players, objects and items. The servers replicate them to the clients.

struct VarPair;
struct VarTable;

/// The value of a variable. `std::monostate` means that there is no value.
using VarValue = std::variant<std::monostate, int64_t, bool, std::string, double, std::shared_ptr<VarTable>,
                              std::shared_ptr<VarPair>>;
/// The key of an entry in a VarTable.
using VarKey = std::variant<int64_t, bool, std::string, float>;

/// Returns the value as text: numbers in decimal, booleans as "True" or "False". Returns an empty text for
/// tables, pairs and missing values.
std::string VarText(const VarValue& value);

struct VarPair {
    VarValue Key, Value;
};

/// A table of values. Each type of key has its own map.
struct VarTable {
    bool ForceAll = false;
    engine::OrderedMap<std::string, VarValue> StringVars;
    engine::OrderedMap<int64_t, VarValue> NumberVars;
    engine::OrderedMap<float, VarValue> FloatVars;
    engine::OrderedMap<bool, VarValue> BooleanVars;
    /// Keys that the last update has removed. Their entries may still be in the maps above.
    std::vector<VarKey> DeletedVarKeys;

    /// Returns `std::monostate` if the key isn't in the table.
    const VarValue& GetVar(const VarKey& key) const;
};

/// A variable, with flags that tell who receives it. A flag is true if the server's message leaves it out.
/// Only the functions in client/core/NetworkUtility.h make it `std::nullopt` then.
struct VarObj {
    std::optional<bool> ToOwnerClient = true;
    std::optional<bool> ToOtherClient = true;
    /// Whether the server stores the variable in its database.
    std::optional<bool> ToDb = true;
    VarValue Var;

    VarObj() = default;
    VarObj(VarValue value, bool toOwnerClient, bool toOtherClient, bool toDb)
        : ToOwnerClient(toOwnerClient), ToOtherClient(toOtherClient), ToDb(toDb), Var(std::move(value)) {}
};

/// The variables of one object. They're sorted by name, because the servers send them in any order.
struct VarPool {
    using VarMap = std::map<std::string, std::shared_ptr<VarObj>, std::less<>>;

    bool ForceAll = true;
    /// Names of removed variables. They may still be in AllVars. In the records of NPCs and items, a name
    /// stays here even if the server sets the variable again.
    std::vector<std::string> DelVars;
    VarMap AllVars;

    bool Empty() const { return AllVars.empty() && DelVars.empty(); }
    bool IsDeleted(std::string_view name) const;
    /// Returns `std::monostate` if there is no such variable. Ignores DelVars, so it may return a removed
    /// variable.
    const VarValue& GetVar(std::string_view name) const;
    /// Returns the names of the variables, without their values.
    std::string ToString() const;
};

}  // namespace Telvo::Zuzi::QEL::World::Protocol::Defines
