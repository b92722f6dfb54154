#pragma once

#include <functional>

#include "client/core/ObjectRecords.h"
#include "client/world/records/FriendRecords.h"
#include "client/world/records/PhoneRecords.h"
#include "client/world/records/WorldRecords.h"

namespace Telvo::Zuzi::QEL::World::Protocol::Defines {
struct NpcInfo;
}

namespace Telvo::Zuzi::QEL::MetaCore {

// Results and events of the session with the world server. Downloaded modules get many of them as JSON, in
// which the members' names are the keys and absent values are null.

using Defines::NotifyType;
using Defines::PhoneAnswerStatus;

template <typename T>
using List = std::optional<std::vector<T>>;

// --- Worlds, spaces, roles

struct World {
    Text name;
    Text thumbnail;
    uint64_t id = 0;
};
BOOST_DESCRIBE_STRUCT(World, (), (name, thumbnail, id))

struct WorldList {
    List<World> list;
};
BOOST_DESCRIBE_STRUCT(WorldList, (), (list))

struct Space {
    Text name;
    Text thumbnail;
    uint64_t id = 0;
};
BOOST_DESCRIBE_STRUCT(Space, (), (name, thumbnail, id))

struct SpaceList {
    uint64_t worldId = 0;
    List<Space> list;
};
BOOST_DESCRIBE_STRUCT(SpaceList, (), (worldId, list))

struct Role {
    Text name;
    int32_t gender = 0;
    uint64_t staticid = 0;
    /// Whether the character's avatar can't be used now, because its period of use is over or hasn't begun.
    bool expire = false;
};
BOOST_DESCRIBE_STRUCT(Role, (), (name, gender, staticid, expire))

struct RoleList {
    List<Role> list;
};
BOOST_DESCRIBE_STRUCT(RoleList, (), (list))

// --- Friends and calls

enum class FriendApplyStatus : int32_t {
    UnknownApplyStatus = 0,
    ApplyTodo = 1,
    ApplyOverdue = 2,
    ApplyRefuse = 3,
    ApplyAccept = 4,
};
using Defines::FriendStatus;

struct Friend {
    /// Id of the friend's character. `user_id` is the id of the account.
    uint64_t id = 0;
    uint64_t user_id = 0;
    Text name;
    Text icon;
    /// The user's own note about this friend.
    Text note;
    bool online = false;
    uint64_t agreeTimeSnamp = 0;
    uint64_t applyTimeSnamp = 0;
    FriendApplyStatus status{};
    Defines::FriendStatus friendStatus{};
};
BOOST_DESCRIBE_STRUCT(Friend, (),
                      (id, user_id, name, icon, note, online, agreeTimeSnamp, applyTimeSnamp, status,
                       friendStatus))

struct FriendList {
    List<Friend> friends;
};
BOOST_DESCRIBE_STRUCT(FriendList, (), (friends))

struct FriendApply {
    uint64_t id = 0;
    bool accept = false;
};
BOOST_DESCRIBE_STRUCT(FriendApply, (), (id, accept))

/// Data for joining the voice room of a call. The token is secret.
struct PhoneCallInfo {
    Text roomName;
    Text token;
};
BOOST_DESCRIBE_STRUCT(PhoneCallInfo, (), (roomName, token))

struct Phone {
    uint64_t id = 0;
    uint64_t userId = 0;
    Text strSrcRoleName;
    Text strSrcHeadIcon;
    Text roomName;
    PhoneAnswerStatus status{};
};
BOOST_DESCRIBE_STRUCT(Phone, (), (id, userId, strSrcRoleName, strSrcHeadIcon, roomName, status))

struct ChangeRoleNameItem {
    uint64_t roleId = 0;
    Text newRoleName;
};
BOOST_DESCRIBE_STRUCT(ChangeRoleNameItem, (), (roleId, newRoleName))

struct RoleOnOrOffLineData {
    List<uint64_t> offlineRoleId;
    List<uint64_t> onlineRoleId;
};
BOOST_DESCRIBE_STRUCT(RoleOnOrOffLineData, (), (offlineRoleId, onlineRoleId))

// --- Entering a space, and events in it

struct ConnectToProxySrv {
    Text address;
    Text queueToken;
};
BOOST_DESCRIBE_STRUCT(ConnectToProxySrv, (), (address, queueToken))

struct LeftUsrCount {
    /// Number of users ahead in the login queue.
    uint32_t nLeftUsrBefore = 0;
};
BOOST_DESCRIBE_STRUCT(LeftUsrCount, (), (nLeftUsrBefore))

struct NetworkEventMessage {
    Text world;
    Text space;
    uint64_t spaceId = 0;
    Text playerCG;
    Text resourceName;
    Text resourceDir;
};
BOOST_DESCRIBE_STRUCT(NetworkEventMessage, (), (world, space, spaceId, playerCG, resourceName, resourceDir))

struct Area {
    uint64_t id = 0;
    std::shared_ptr<VarPool> pool;
};
BOOST_DESCRIBE_STRUCT(Area, (), (id, pool))

/// Asks listeners to create the scene object of an NPC for which the client has no template. One listener
/// must call `onComplete`, even if it doesn't create the object.
struct InstantiateNPCMessage {
    uint64_t staticId = 0;
    uint64_t instanceId = 0;
    /// Server time at which this message was created, in milliseconds.
    uint64_t timeStamp = 0;
    std::shared_ptr<Defines::NpcInfo> info;
    bool skinChanged = false;
    std::function<void()> onComplete;
};

struct NotifyMsg {
    NotifyType type{};
    Text message;
    uint64_t worldId = 0;
};
BOOST_DESCRIBE_STRUCT(NotifyMsg, (), (type, message, worldId))

// --- Messages about activities. The value of `type` tells which of these types a message has

struct BasicMsg {
    Text type;
};
BOOST_DESCRIBE_STRUCT(BasicMsg, (), (type))

struct PhotoShareMsgData {
    Text from_role_name;
    int32_t material_type = 0;
};
BOOST_DESCRIBE_STRUCT(PhotoShareMsgData, (), (from_role_name, material_type))

struct MapActivityMsgData {
    Text activity_id;
    int32_t space_id = 0;
    int32_t area_id = 0;
    Text name;
    Text desc;
};
BOOST_DESCRIBE_STRUCT(MapActivityMsgData, (), (activity_id, space_id, area_id, name, desc))

struct FireworksMsgData {
    float duration = 0;
    int32_t subtype = 0;
};
BOOST_DESCRIBE_STRUCT(FireworksMsgData, (), (duration, subtype))

struct RedEnvelopeMsgData {
    float duration = 0;
    int32_t subtype = 0;
};
BOOST_DESCRIBE_STRUCT(RedEnvelopeMsgData, (), (duration, subtype))

template <typename Data>
struct DataMsg : BasicMsg {
    std::shared_ptr<Data> data;

    BOOST_DESCRIBE_CLASS(DataMsg, (BasicMsg), (data), (), ())
};
using PhotoShareMsg = DataMsg<PhotoShareMsgData>;
using MapActivityMsg = DataMsg<MapActivityMsgData>;
using FireworksMsg = DataMsg<FireworksMsgData>;
using RedEnvelopeMsg = DataMsg<RedEnvelopeMsgData>;

}  // namespace Telvo::Zuzi::QEL::MetaCore
