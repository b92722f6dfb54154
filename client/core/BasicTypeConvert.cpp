#include "client/core/BasicTypeConvert.h"

#include "client/protocol/vask/MiscGameObject.pb.h"
#include "client/world/replica/PlayerInfo.h"

namespace Telvo::Zuzi::QEL::MetaCore::BasicTypeConvert {

namespace Vask = ::Vask::GameObject;

namespace {

/// Converts all entries that aren't null, in order. Returns an empty list if `source` has no value.
template <typename Source, typename Convert>
auto ConvertAll(const Records<Source>& source, Convert convert) {
    using Result = std::invoke_result_t<Convert, const Source&>;
    std::vector<Result> list;
    if (!source) return list;

    for (const auto& entry : *source) {
        if (entry) list.push_back(convert(*entry));
    }
    return list;
}

/// Returns a copy of the transform, or a zero transform if `source` is null.
std::shared_ptr<TransformInfo> CopyTransform(const std::shared_ptr<TransformInfo>& source) {
    return source ? std::make_shared<TransformInfo>(*source) : std::make_shared<TransformInfo>();
}

// The next two copy a map or a list of numbers to a protobuf message, which has its own kinds of both.

template <typename From, typename Key, typename Number>
void CopyNumbers(const From& from, google::protobuf::Map<Key, Number>& to) {
    to.insert(from.begin(), from.end());
}
template <typename From, typename Number>
void CopyNumbers(const From& from, google::protobuf::RepeatedField<Number>& to) {
    to.Add(from.begin(), from.end());
}

void CopyTaskDoing(const Defines::TaskDoing& source, Vask::MsgTaskDoing& target) {
    target.set_ntaskid(source.TaskId);
    target.set_ntaskstatus(static_cast<Vask::EnumTaskStatus>(source.TaskStatus));
    target.set_bnew(source.IsNew);
    target.set_activity_id(source.ActivityId);
    target.set_create_time(source.CreateTime);
    target.set_update_time(source.UpdateTime);
    CopyNumbers(source.MapConditions, *target.mutable_mapconditions());
}

void CopyActivityDoing(const Defines::ActivityDoing& source, Vask::MsgTaskActivityDoing& target) {
    target.set_id(source.Id);
    target.set_create_time(source.CreateTime);
    target.set_is_new(source.IsNew);
    CopyNumbers(source.MapConditions, *target.mutable_map_conditions());
    CopyNumbers(source.MapRewards, *target.mutable_map_rewards());
}

}  // namespace

// --- Objects, variables, currencies

std::shared_ptr<ObjectInfo> ToObjectInfo(const Defines::PlayerInfo& info) {
    return std::make_shared<ObjectInfo>(info.Id, info.Name, ToVarPool(info.Pool));
}

std::shared_ptr<MapObjectInfo> ToMapObjectInfo(const Defines::PlayerInfo& info) {
    auto object = std::make_shared<MapObjectInfo>();
    object->Object = ToObjectInfo(info);
    object->TransInfo = CopyTransform(info.TransInfo);
    object->WorldId = info.WorldId;
    object->SpaceId = info.SpaceId;
    return object;
}

std::shared_ptr<VarPool> ToVarPool(const std::shared_ptr<Defines::VarPool>& pool) {
    if (!pool) return nullptr;
    auto copy = std::make_shared<VarPool>(*pool);
    // Up to here, both pools share their variables. Give the copy its own.
    for (auto& [name, variable] : copy->AllVars) {
        if (variable) variable = ToVarObj(*variable);
    }
    return copy;
}

std::shared_ptr<VarObj> ToVarObj(const Defines::VarObj& variable) {
    return std::make_shared<VarObj>(variable);
}

std::shared_ptr<Currency> ToCurrency(const Defines::Currency& currency) {
    return std::make_shared<Currency>(currency.Id, currency.Num, currency.Name, currency.Des,
                                      currency.ResourceDir, currency.ResourceName);
}

std::shared_ptr<VehicleBindInfo> ToVehicleBindInfo(const std::shared_ptr<Defines::VehicleBindInfo>& info) {
    if (!info) return nullptr;
    return std::make_shared<VehicleBindInfo>(info->Id, CopyTransform(info->RelativeTransInfo));
}

std::shared_ptr<Vask::MsgTask> ToMsgTask(const std::shared_ptr<Defines::Task>& task) {
    if (!task) return nullptr;
    auto message = std::make_shared<Vask::MsgTask>();
    for (const auto& doing : task->TaskDoings) {
        if (doing) CopyTaskDoing(*doing, *message->add_arrmsgtaskdoings());
    }
    CopyNumbers(task->TaskDones, *message->mutable_arrmsgtaskdones());
    CopyNumbers(task->TaskDels, *message->mutable_arrmsgtaskdels());
    CopyNumbers(task->TaskFrozens, *message->mutable_maptaskfrozens());
    return message;
}

std::shared_ptr<Vask::MsgTaskActivity> ToMsgTaskActivity(const std::shared_ptr<Defines::Activity>& activity) {
    if (!activity) return nullptr;
    auto message = std::make_shared<Vask::MsgTaskActivity>();
    for (const auto& doing : activity->ActivityDoing) {
        if (doing) CopyActivityDoing(*doing, *message->add_arr_activity_doing());
    }
    CopyNumbers(activity->ActivityDel, *message->mutable_arr_activity_del());
    CopyNumbers(activity->ActivityFrozen, *message->mutable_arr_activity_frozen());
    return message;
}

// --- Lists

WorldList ToWorldList(const Defines::WorldList& source) {
    const auto toWorld = [](const Defines::WorldInfo& world) {
        return World{.name = world.Name, .thumbnail = {}, .id = world.Id};
    };
    return {ConvertAll(source.List, toWorld)};
}

SpaceList ToSpaceList(const Defines::SpaceList& source, uint64_t worldId) {
    const auto toSpace = [](const Defines::SpaceInfo& space) {
        return Space{.name = space.Name, .thumbnail = {}, .id = space.Id};
    };
    return {worldId, ConvertAll(source.List, toSpace)};
}

RoleList ToRoleList(const Defines::RoleList& source) {
    const auto toRole = [](const Defines::Role& role) {
        return Role{role.Name, role.Gender, role.Staticid, role.Expire};
    };
    return {ConvertAll(source.List, toRole)};
}

namespace {

Friend MakeFriend(uint64_t roleId, uint64_t userId, const std::string& name, const std::string& icon) {
    Friend person;
    person.id = roleId;
    person.user_id = userId;
    person.name = name;
    person.icon = icon;
    return person;
}

}  // namespace

FriendList ToFriendList(const Records<Defines::FriendInfo>& friends) {
    const auto toFriend = [](const Defines::FriendInfo& source) {
        Friend person = MakeFriend(source.RoleId, source.UserId, source.UserName, source.HeadIcon);
        person.note = source.Note;
        person.online = source.IsOnline;
        person.friendStatus = source.FriendStatus;
        person.agreeTimeSnamp = source.AgreeTimeSnamp;
        return person;
    };
    std::vector<Friend> list = ConvertAll(friends, toFriend);
    std::erase_if(list, [](const Friend& person) { return person.friendStatus == FriendStatus::Delete; });
    return {std::move(list)};
}

FriendList ToFriendList(const Records<Defines::FriendRequestInfo>& requests) {
    const auto toFriend = [](const Defines::FriendRequestInfo& source) {
        Friend person = MakeFriend(source.RoleId, source.UserId, source.UserName, source.HeadIcon);
        person.applyTimeSnamp = source.UnixStamp;
        return person;
    };
    return {ConvertAll(requests, toFriend)};
}

FriendList ToFriendList(const Records<Defines::FriendRequestHistoryInfo>& requests) {
    const auto toFriend = [](const Defines::FriendRequestHistoryInfo& source) {
        Friend person = MakeFriend(source.RoleId, source.UserId, source.UserName, source.HeadIcon);
        person.applyTimeSnamp = source.UnixStamp;
        person.status = static_cast<FriendApplyStatus>(source.Status);
        return person;
    };
    return {ConvertAll(requests, toFriend)};
}

FriendList ToFriendList(const Records<Defines::QueryUserInfo>& users) {
    const auto toFriend = [](const Defines::QueryUserInfo& source) {
        return MakeFriend(source.RoleId, source.UserId, source.Name, source.HeadIcon);
    };
    return {ConvertAll(users, toFriend)};
}

// --- Chat

ChatMessageInfo ToChatMessageInfo(const Defines::ChatMessageInfo& message) {
    return {.id = message.Id,
            .type = message.Type,
            .fromType = message.FromType,
            .fromId = message.FromId,
            .fromRoleId = message.FromRoleId,
            .fromRoleName = message.FromRoleName,
            .fromCustom = message.FromCustom,
            .toUserId = message.ToUserId,
            .toUserRoleId = message.ToUserRoleId,
            .toUserRoleName = message.ToUserRoleName,
            .toChannelId = message.ToChannelId,
            .contentType = message.ContentType,
            .simpleText = message.SimpleText,
            .richText = message.RichText,
            .timestamp = static_cast<int64_t>(message.Timestamp),
            .read = message.Read};
}

ChatMessageList ToChatMessageList(const Defines::ChatMessageList& source) {
    ChatMessageList list;
    list.messages = ConvertAll(source.Messages, ToChatMessageInfo);
    return list;
}

ChannelBaseInfo ToChannelBaseInfo(const Defines::ChannelBaseInfo& channel) {
    ChannelBaseInfo info;
    info.extendedData = channel.ExtendedData;
    info.channelId = channel.ChannelId;
    info.name = channel.Name;
    info.channelType = channel.ChannelType;
    info.specificType = channel.SpecificType;
    info.topNumber = channel.TopNumber;
    return info;
}

ChatRecord ToChatRecord(const Defines::ChatRecord& record) {
    std::shared_ptr<ChatMessageInfo> lastMessage;
    if (record.LastMsg) lastMessage = std::make_shared<ChatMessageInfo>(ToChatMessageInfo(*record.LastMsg));
    return {record.Id, record.ToId, std::move(lastMessage), record.UnReadMsgCount};
}

}  // namespace Telvo::Zuzi::QEL::MetaCore::BasicTypeConvert
