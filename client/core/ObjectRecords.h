#pragma once

#include <cstdint>
#include <map>
#include <memory>
#include <optional>
#include <string>
#include <vector>

#include "client/world/records/ObjectRecords.h"
#include "client/world/records/PossessionRecords.h"
#include "client/world/records/VariableRecords.h"
#include "engine/base/Describe.h"
#include "engine/base/JsonData.h"

namespace Telvo::Zuzi::QEL::World::Protocol::Defines {

// Describe these structs of the world service for JSON, because the structs below contain them.
BOOST_DESCRIBE_STRUCT(TransformInfo, (), (Position, Direction))
BOOST_DESCRIBE_STRUCT(VehicleBindInfo, (), (Id, RelativeTransInfo))
BOOST_DESCRIBE_STRUCT(VarPair, (), (Key, Value))
BOOST_DESCRIBE_STRUCT(VarTable, (),
                      (ForceAll, StringVars, NumberVars, FloatVars, BooleanVars, DeletedVarKeys))
BOOST_DESCRIBE_STRUCT(VarObj, (), (ToOwnerClient, ToOtherClient, ToDb, Var))
BOOST_DESCRIBE_STRUCT(VarPool, (), (ForceAll, DelVars, AllVars))

}  // namespace Telvo::Zuzi::QEL::World::Protocol::Defines

namespace Telvo::Zuzi::QEL::MetaCore {

/// The world service's records. Use this short name: in this namespace, `World` is a struct that hides the
/// namespace QEL::World.
namespace Defines = QEL::World::Protocol::Defines;

/// A text that may be absent. Absent isn't the same as empty.
using Text = std::optional<std::string>;

// Records of players, objects, currencies and items, for scripts and listeners. They are copies, so later
// changes in the world don't affect them. The types in the `using` declarations are shared with the world
// service. In JSON, the members' names are the keys.

using Defines::TransformInfo;
using Defines::VarObj;
using Defines::VarPool;
using Defines::VarTable;
using Defines::VehicleBindInfo;
using EnumGameObjectType = Defines::GameObjectType;
using Defines::EWalkAction;
using Defines::ItemStatus;

struct RoleConfig {
    uint64_t id = 0;
    Text key;
    Text val;

    std::string ToString() const;
};
BOOST_DESCRIBE_STRUCT(RoleConfig, (), (id, key, val))

struct RoleConfigs {
    std::optional<std::vector<RoleConfig>> mapConfigs;
    /// Ids of deleted configs.
    std::optional<std::vector<uint64_t>> arrDelConfigs;
};
BOOST_DESCRIBE_STRUCT(RoleConfigs, (), (mapConfigs, arrDelConfigs))

struct ObjectInfo {
    uint64_t InstanceId = 0;
    Text Name;
    std::shared_ptr<VarPool> Pool;

    /// Returns a text for the log, as do all ToString() functions in this file.
    std::string ToString() const;
};
BOOST_DESCRIBE_STRUCT(ObjectInfo, (), (InstanceId, Name, Pool))

struct MapObjectInfo {
    std::shared_ptr<ObjectInfo> Object;
    std::shared_ptr<TransformInfo> TransInfo;
    /// Poses of the body parts. The keys are EnumBodyPart values.
    engine::OrderedMap<int32_t, std::shared_ptr<TransformInfo>> SubTransInfo;
    uint64_t WorldId = 0;
    uint64_t SpaceId = 0;

    // The next two return zero if there is no transform.
    engine::Vector3 Position() const { return TransInfo ? TransInfo->Position : engine::Vector3(); }
    engine::Vector3 Direction() const { return TransInfo ? TransInfo->Direction : engine::Vector3(); }
    std::string ToString() const;
};
BOOST_DESCRIBE_STRUCT(MapObjectInfo, (), (Object, TransInfo, SubTransInfo, WorldId, SpaceId))

/// An action that a character offers to the user.
struct ClientFunction {
    Text strName;
    Text strDesc;
    Text strType;
    Text strTriggerType;
    Text strTriggerParam;
    Text strAction;
    Text strActionParam;
    Text strWhiteList;
    Text strParam;
    Text strShowParams;
};
BOOST_DESCRIBE_STRUCT(ClientFunction, (),
                      (strName, strDesc, strType, strTriggerType, strTriggerParam, strAction, strActionParam,
                       strWhiteList, strParam, strShowParams))

struct CharInfo {
    std::shared_ptr<MapObjectInfo> MapObj;
    int32_t Gender = 0;
    /// Id of the template that defines the character's appearance.
    std::optional<uint64_t> StaticId;
    std::vector<ClientFunction> clientFunctions;
    std::shared_ptr<VehicleBindInfo> BindInfo;
    bool IsBindVehicle = false;

    std::string ToString() const;
};
BOOST_DESCRIBE_STRUCT(CharInfo, (), (MapObj, Gender, StaticId, clientFunctions, BindInfo, IsBindVehicle))

struct Currency {
    uint64_t nId = 0;
    uint64_t nNum = 0;
    Text strName;
    Text strDes;
    // Folder and name of the currency's icon.
    Text strResourceDir;
    Text strResourceName;
};
BOOST_DESCRIBE_STRUCT(Currency, (), (nId, nNum, strName, strDes, strResourceDir, strResourceName))

struct PackItem {
    uint64_t nStaticId = 0;
    uint64_t nId = 0;
    uint64_t nNum = 0;
    /// The item's place in the backpack.
    uint64_t nPos = 0;
    bool nNew = false;
    /// Always std::nullopt: the client doesn't set it yet.
    Text strLink;
    /// Time at which the item expires.
    uint64_t limitTime = 0;
    Text strAssetId;
    Text strGrantId;
    Text strGoodsId;
    // The next two always have the same value. Some code reads the first, some the second.
    ItemStatus nItemStatus{};
    ItemStatus nItemStatusQElBase{};
    std::shared_ptr<VarPool> varPool;
};
BOOST_DESCRIBE_STRUCT(PackItem, (),
                      (nStaticId, nId, nNum, nPos, nNew, strLink, limitTime, strAssetId, strGrantId,
                       strGoodsId, nItemStatus, nItemStatusQElBase, varPool))

/// A change of the backpack: new and changed items by id, and the ids of removed items.
struct PackItems {
    std::map<uint64_t, std::shared_ptr<PackItem>> mapUpdate;
    std::vector<uint64_t> dels;
};
BOOST_DESCRIBE_STRUCT(PackItems, (), (mapUpdate, dels))

struct PlayerInfo {
    std::shared_ptr<CharInfo> Char;
    Text headIcon;
    std::optional<uint64_t> userId;
    /// The player's kind of device, as an EnumPlatformType value.
    std::optional<uint32_t> CliType;
    std::optional<uint32_t> faceModeId;
    Text strSurfaceEx;
    Text equipment;
    std::optional<uint32_t> facesVersion;
    Text facesToken;
    std::optional<uint64_t> nAppealNO;
    /// Number of the seat on which the player sits.
    std::optional<uint64_t> nSitNO;
    std::shared_ptr<RoleConfigs> roleConfigs;
    Text transfiguration;
    Text basicstate;
    Text playerAllGears;
    Text playerActionStateId = "";
    Text PlayerActionStateTime = "";
};
BOOST_DESCRIBE_STRUCT(PlayerInfo, (),
                      (Char, headIcon, userId, CliType, faceModeId, strSurfaceEx, equipment, facesVersion,
                       facesToken, nAppealNO, nSitNO, roleConfigs, transfiguration, basicstate,
                       playerAllGears, playerActionStateId, PlayerActionStateTime))

struct NpcInfo {
    std::shared_ptr<CharInfo> Char;
    /// Id of the player who owns the NPC; 0 if there is none.
    uint64_t OwnerId = 0;
    uint64_t InstanceId = 0;

    std::string ToString() const;
};
BOOST_DESCRIBE_STRUCT(NpcInfo, (), (Char, OwnerId, InstanceId))

struct GroundItemInfo {
    std::shared_ptr<MapObjectInfo> msgMapObj;
};
BOOST_DESCRIBE_STRUCT(GroundItemInfo, (), (msgMapObj))

}  // namespace Telvo::Zuzi::QEL::MetaCore
