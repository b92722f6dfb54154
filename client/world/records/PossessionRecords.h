#pragma once

#include <cstdint>
#include <map>
#include <memory>
#include <string>
#include <vector>

#include "client/world/records/VariableRecords.h"

namespace Telvo::Zuzi::QEL::World::Protocol::Defines {

// Records of what a role (a character in the world) owns and has achieved: money, items, tasks, activities
// and settings.

struct Currency {
    uint64_t Id = 0;
    uint64_t Num = 0;
    std::string Name;
    std::string Des;
    // Folder and name of the currency's image.
    std::string ResourceDir;
    std::string ResourceName;
};
using CurrencyMap = std::map<uint64_t, std::shared_ptr<Currency>>;

enum class ItemStatus : int32_t { Normal = 0, Equip = 1, Used = 2, FurniturePutting = 3 };

struct PackItem {
    uint64_t StaticId = 0;
    uint64_t Id = 0;
    uint64_t Num = 0;
    /// Position of the item in the backpack.
    uint64_t Pos = 0;
    bool New = false;
    /// Always empty: the client doesn't set it yet.
    std::string Link;
    /// Time when the item expires.
    uint64_t LimitTime = 0;
    std::string AssetId;
    /// Set only for digital collectibles.
    std::string GrantId;
    std::string GoodsId;
    std::shared_ptr<VarPool> Pool;
    Defines::ItemStatus ItemStatus{};
};

/// Changes in the backpack: new or changed items by id, and the ids of removed items.
struct PackItems {
    std::map<uint64_t, std::shared_ptr<PackItem>> MapUpdate;
    std::vector<uint64_t> Dels;
};

struct StaticID {
    uint64_t Id = 0;
    uint64_t TenantSeq = 0;
};

enum class TaskStatus : int32_t { None = 0, Doing = 1, Committing = 2, Done = 3, Frozen = 4 };

struct TaskDoing {
    uint64_t TaskId = 0;
    Defines::TaskStatus TaskStatus{};
    /// Progress for each condition of the task.
    std::map<uint32_t, uint32_t> MapConditions;
    bool IsNew = false;
    uint64_t ActivityId = 0;
    int64_t CreateTime = 0;
    int64_t UpdateTime = 0;
};

struct Task {
    std::vector<std::shared_ptr<TaskDoing>> TaskDoings;
    /// For each task id: the time from which the user can accept the task again.
    std::map<uint64_t, int64_t> TaskFrozens;
    std::vector<uint64_t> TaskDones;
    std::vector<uint64_t> TaskDels;
};

struct ActivityDoing {
    uint64_t Id = 0;
    int64_t CreateTime = 0;
    bool IsNew = false;
    /// Progress for each condition of the activity.
    std::map<uint32_t, uint32_t> MapConditions;
    std::map<uint32_t, bool> MapRewards;
    /// Always null: the client doesn't set it yet.
    std::shared_ptr<Defines::StaticID> StaticID;
};

struct Activity {
    std::vector<std::shared_ptr<Defines::ActivityDoing>> ActivityDoing;
    std::vector<uint64_t> ActivityDel;
    /// For each activity id: the time from which the user can accept the activity again.
    std::map<uint64_t, int64_t> ActivityFrozen;
};

struct RoleConfig {
    uint64_t Id = 0;
    std::string Key;
    std::string Val;

    std::string ToString() const;
};

struct RoleConfigs {
    std::vector<std::shared_ptr<RoleConfig>> MapConfigs;
    std::vector<uint64_t> ArrDelConfigs;
};

// The client doesn't create the next three records yet. They're here for downloaded modules.

struct TaskActivityFrozen {
    std::shared_ptr<StaticID> StaticId;
    int64_t NextAcceptTime = 0;
};

struct Euqip {
    uint64_t StaticID = 0;
};

struct Equips {
    std::map<uint64_t, std::shared_ptr<Euqip>> MapEquips;
    std::vector<uint64_t> DelEquips;
};

}  // namespace Telvo::Zuzi::QEL::World::Protocol::Defines
