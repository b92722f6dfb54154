#pragma once

#include "client/core/ChatRecords.h"

namespace Telvo::Zuzi::QEL::World::Protocol::Defines {
struct PlayerInfo;
}
namespace Vask::GameObject {
class MsgTask;
class MsgTaskActivity;
}  // namespace Vask::GameObject

/// Converts the structs in which the world service (client/world) stores data to those of client/core. Values
/// that are missing in the source are null or empty in the result; a missing transform becomes a zero
/// transform.
///
/// The results are copies. Only variables whose value is a VarTable or a VarPair still share that value with
/// the source.
namespace Telvo::Zuzi::QEL::MetaCore::BasicTypeConvert {

// --- Objects, variables, currencies

std::shared_ptr<ObjectInfo> ToObjectInfo(const Defines::PlayerInfo& info);
std::shared_ptr<MapObjectInfo> ToMapObjectInfo(const Defines::PlayerInfo& info);
std::shared_ptr<VarPool> ToVarPool(const std::shared_ptr<Defines::VarPool>& pool);
std::shared_ptr<VarObj> ToVarObj(const Defines::VarObj& variable);
std::shared_ptr<Currency> ToCurrency(const Defines::Currency& currency);
std::shared_ptr<VehicleBindInfo> ToVehicleBindInfo(const std::shared_ptr<Defines::VehicleBindInfo>& info);

// The next two functions return protobuf messages instead of structs: the downloaded modules that listen for
// NetworkEvent::TaskList and NetworkEvent::TaskActivityList expect this form.

std::shared_ptr<Vask::GameObject::MsgTask> ToMsgTask(const std::shared_ptr<Defines::Task>& task);
std::shared_ptr<Vask::GameObject::MsgTaskActivity> ToMsgTaskActivity(
    const std::shared_ptr<Defines::Activity>& activity);

// --- Lists. A list that is missing in the source becomes an empty list. The thumbnails of worlds and spaces
// stay empty, because the world service doesn't provide any.

WorldList ToWorldList(const Defines::WorldList& source);
/// Sets the list's world to `worldId` and ignores the one in `source`.
SpaceList ToSpaceList(const Defines::SpaceList& source, uint64_t worldId);
RoleList ToRoleList(const Defines::RoleList& source);

template <typename T>
using Records = std::optional<std::vector<std::shared_ptr<T>>>;

/// Converts the user's friends. Leaves out deleted ones (FriendStatus::Delete).
FriendList ToFriendList(const Records<Defines::FriendInfo>& friends);
/// Converts friend requests that the user received.
FriendList ToFriendList(const Records<Defines::FriendRequestInfo>& requests);
/// Converts friend requests that the user sent.
FriendList ToFriendList(const Records<Defines::FriendRequestHistoryInfo>& requests);
FriendList ToFriendList(const Records<Defines::QueryUserInfo>& users);

// --- Chat

ChatMessageInfo ToChatMessageInfo(const Defines::ChatMessageInfo& message);
/// Copies only the messages, not the list's `ExtendedData`.
ChatMessageList ToChatMessageList(const Defines::ChatMessageList& source);
ChannelBaseInfo ToChannelBaseInfo(const Defines::ChannelBaseInfo& channel);
ChatRecord ToChatRecord(const Defines::ChatRecord& record);

}  // namespace Telvo::Zuzi::QEL::MetaCore::BasicTypeConvert
