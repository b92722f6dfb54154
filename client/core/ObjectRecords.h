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

// Parts of the core's records, whose JSON names them too.
BOOST_DESCRIBE_STRUCT(TransformInfo, (), (Position, Direction))
BOOST_DESCRIBE_STRUCT(VehicleBindInfo, (), (Id, RelativeTransInfo))
BOOST_DESCRIBE_STRUCT(VarPair, (), (Key, Value))
BOOST_DESCRIBE_STRUCT(VarTable, (),
                      (ForceAll, StringVars, NumberVars, FloatVars, BooleanVars, DeletedVarKeys))
BOOST_DESCRIBE_STRUCT(VarObj, (), (ToOwnerClient, ToOtherClient, ToDb, Var))
BOOST_DESCRIBE_STRUCT(VarPool, (), (ForceAll, DelVars, AllVars))

}  // namespace Telvo::Zuzi::QEL::World::Protocol::Defines

namespace Telvo::Zuzi::QEL::MetaCore {

/// The world service's records. `World` alone is a record of this namespace.
namespace Defines = QEL::World::Protocol::Defines;

/// None and the empty text are two things.
using Text = std::optional<std::string>;

// Players, things and possessions as scripts and listeners get them: copies that the world doesn't change any
// more. What looks the same in both places is one type. In JSON, the members' names are the keys.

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
    /// Ids of deleted ones.
    std::optional<std::vector<uint64_t>> arrDelConfigs;
};
BOOST_DESCRIBE_STRUCT(RoleConfigs, (), (mapConfigs, arrDelConfigs))

struct ObjectInfo {
    uint64_t InstanceId = 0;
    Text Name;
    std::shared_ptr<VarPool> Pool;

    /// For the log, as with the others.
    std::string ToString() const;
};
BOOST_DESCRIBE_STRUCT(ObjectInfo, (), (InstanceId, Name, Pool))

struct MapObjectInfo {
    std::shared_ptr<ObjectInfo> Object;
    std::shared_ptr<TransformInfo> TransInfo;
    /// The poses of body parts by EnumBodyPart.
    engine::OrderedMap<int32_t, std::shared_ptr<TransformInfo>> SubTransInfo;
    uint64_t WorldId = 0;
    uint64_t SpaceId = 0;

    // Zero without a transform.
    engine::Vector3 Position() const { return TransInfo ? TransInfo->Position : engine::Vector3(); }
    engine::Vector3 Direction() const { return TransInfo ? TransInfo->Direction : engine::Vector3(); }
    std::string ToString() const;
};
BOOST_DESCRIBE_STRUCT(MapObjectInfo, (), (Object, TransInfo, SubTransInfo, WorldId, SpaceId))

/// Something that the user can do with a character.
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
    /// The template that the character looks like.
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
    // Folder and name of the picture.
    Text strResourceDir;
    Text strResourceName;
};
BOOST_DESCRIBE_STRUCT(Currency, (), (nId, nNum, strName, strDes, strResourceDir, strResourceName))

struct PackItem {
    uint64_t nStaticId = 0;
    uint64_t nId = 0;
    uint64_t nNum = 0;
    /// Where it lies in the backpack.
    uint64_t nPos = 0;
    bool nNew = false;
    /// Nothing fills this yet.
    Text strLink;
    /// When it expires.
    uint64_t limitTime = 0;
    Text strAssetId;
    Text strGrantId;
    Text strGoodsId;
    // The same state twice, for readers of either name.
    ItemStatus nItemStatus{};
    ItemStatus nItemStatusQElBase{};
    std::shared_ptr<VarPool> varPool;
};
BOOST_DESCRIBE_STRUCT(PackItem, (),
                      (nStaticId, nId, nNum, nPos, nNew, strLink, limitTime, strAssetId, strGrantId,
                       strGoodsId, nItemStatus, nItemStatusQElBase, varPool))

/// A change of the backpack.
struct PackItems {
    std::map<uint64_t, std::shared_ptr<PackItem>> mapUpdate;
    std::vector<uint64_t> dels;
};
BOOST_DESCRIBE_STRUCT(PackItems, (), (mapUpdate, dels))

struct PlayerInfo {
    std::shared_ptr<CharInfo> Char;
    Text headIcon;
    std::optional<uint64_t> userId;
    /// An EnumPlatformType.
    std::optional<uint32_t> CliType;
    std::optional<uint32_t> faceModeId;
    Text strSurfaceEx;
    Text equipment;
    std::optional<uint32_t> facesVersion;
    Text facesToken;
    std::optional<uint64_t> nAppealNO;
    /// The seat it sits on.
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
    /// 0 without an owner.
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
