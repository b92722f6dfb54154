#pragma once

#include "client/core/ChatRecords.h"

namespace Telvo::Zuzi::QEL::World::Protocol::Defines {
struct PlayerInfo;
}
namespace Vask::GameObject {
class MsgTask;
class MsgTaskActivity;
}  // namespace Vask::GameObject

/// From the world service's records to those of the core. These are new; only tables inside of variables are
/// shared with the source. What it lacks stays absent or empty.
namespace Telvo::Zuzi::QEL::MetaCore::BasicTypeConvert {

// --- Objects and possessions

std::shared_ptr<ObjectInfo> ToObjectInfo(const Defines::PlayerInfo& info);
std::shared_ptr<MapObjectInfo> ToMapObjectInfo(const Defines::PlayerInfo& info);
std::shared_ptr<VarPool> ToVarPool(const std::shared_ptr<Defines::VarPool>& pool);
std::shared_ptr<VarObj> ToVarObj(const Defines::VarObj& variable);
std::shared_ptr<Currency> ToCurrency(const Defines::Currency& currency);
std::shared_ptr<VehicleBindInfo> ToVehicleBindInfo(const std::shared_ptr<Defines::VehicleBindInfo>& info);

// As messages of the client's own protocol, for session modules that read those.

std::shared_ptr<Vask::GameObject::MsgTask> ToMsgTask(const std::shared_ptr<Defines::Task>& task);
std::shared_ptr<Vask::GameObject::MsgTaskActivity> ToMsgTaskActivity(
    const std::shared_ptr<Defines::Activity>& activity);

// --- Lists. One that the source lacks becomes an empty one.

WorldList ToWorldList(const Defines::WorldList& source);
/// `worldId` counts, not what the source says.
SpaceList ToSpaceList(const Defines::SpaceList& source, uint64_t worldId);
RoleList ToRoleList(const Defines::RoleList& source);

template <typename T>
using Records = std::optional<std::vector<std::shared_ptr<T>>>;

/// Without those who were deleted.
FriendList ToFriendList(const Records<Defines::FriendInfo>& friends);
FriendList ToFriendList(const Records<Defines::FriendRequestInfo>& requests);
FriendList ToFriendList(const Records<Defines::FriendRequestHistoryInfo>& requests);
FriendList ToFriendList(const Records<Defines::QueryUserInfo>& users);

// --- Chat

ChatMessageInfo ToChatMessageInfo(const Defines::ChatMessageInfo& message);
/// Without the source's extended data.
ChatMessageList ToChatMessageList(const Defines::ChatMessageList& source);
ChannelBaseInfo ToChannelBaseInfo(const Defines::ChannelBaseInfo& channel);
ChatRecord ToChatRecord(const Defines::ChatRecord& record);

}  // namespace Telvo::Zuzi::QEL::MetaCore::BasicTypeConvert
