#include "client/world/FriendService.h"

#include <unordered_map>

#include "client/world/native/SocialPb.h"

namespace Telvo::Zuzi::QEL::World {

using namespace Protocol;
namespace Proto = QELBase::Proto;
using Core::FriendPb;

// ---- Conversion of messages to records

namespace {

FriendInfo ToFriend(const Proto::MsgFriendInfo& message) {
    return {.RoleId = message.nroleid(),
            .UserId = message.nuserid(),
            .UserName = message.strusername(),
            .HeadIcon = message.strheadicon(),
            .Note = message.strnote(),
            .IsOnline = message.bisonline(),
            .AgreeTimeSnamp = message.nagreetimestamp(),
            .Gender = GameObjectGender(message.egender()),
            .FaceVerison = message.facesversion(),
            .FaceToken = message.facetoken(),
            .FriendStatus = FriendStatus(message.nstatus())};
}

FriendList ToFriends(const Proto::SCMsgFriendListRes& message) {
    return {.Friends = ListOf(message.msglist().arrfriends(), ToFriend)};
}

FriendRequestInfo ToRequest(const Proto::MsgFriendApplyInfo& message) {
    return {.RoleId = message.nroleid(),
            .UserName = message.strusername(),
            .HeadIcon = message.strheadicon(),
            .UserId = message.nuserid(),
            .UnixStamp = message.nunixstamp(),
            .Gender = GameObjectGender(message.egender())};
}

FriendRequestList ToRequests(const Proto::SCMsgFriendApplyListRes& message) {
    return {.Applys = ListOf(message.msglist().arrapplys(), ToRequest)};
}

FriendRequestHistoryInfo ToSentRequest(const Proto::MsgFriendApplyHistoryInfo& message) {
    return {.RoleId = message.nroleid(),
            .UserName = message.strusername(),
            .HeadIcon = message.strheadicon(),
            .UserId = message.nuserid(),
            .UnixStamp = message.nunixstamp(),
            .Status = FriendRequestStatus(message.msgstatus()),
            .Gender = GameObjectGender(message.egender())};
}

FriendRequestsHistoryResponse ToHistory(const Proto::SCMsgFriendApplyHistoryListRes& message) {
    return {.RequestHistoryInfos = ListOf(message.msglist(), ToSentRequest)};
}

Protocol::QueryUserInfo ToUser(const Proto::MsgQueryUserInfo& message) {
    return {.RoleId = message.nroleid(),
            .Name = message.strname(),
            .HeadIcon = message.strheadicon(),
            .UserId = message.nuserid(),
            .AppealID = message.nappealid(),
            .TLUserID = message.ntluserid(),
            .Gender = GameObjectGender(message.egender())};
}

QueryUserInfoResponse ToUsers(const Proto::SCMsgQueryUserRes& message) {
    return {.UserInfos = ListOf(message.arrinfos(), ToUser)};
}

FriendSetNoteResponse ToNote(const Proto::SCMsgFriendSetNoteRes& message) {
    return {.FriendRoleId = message.nfriendroleid(), .Note = message.strnote()};
}

FriendRequestResponseUpd ToResponse(const Proto::SCMsgFriendApplyResponseUpd& message) {
    return {.RoleId = message.napplyroleid(), .Accept = message.baccept(), .UserId = message.napplyuserid()};
}

ChangeRoleNameInfo ToName(const Proto::SCMsgChgRoleNameNotifyUpd::MsgRoleInfo& message) {
    return {.RoleId = message.roleid(), .NewRoleName = message.new_role_name()};
}

ChangeRoleNameNotifyUpd ToNames(const Proto::SCMsgChgRoleNameNotifyUpd& message) {
    return {.Infos = ListOf(message.arr_infos(), ToName)};
}

RoleOnOrOffLineUpd ToPresence(const Proto::SCMsgRoleOnOrOffLineUpd& message) {
    return {.OnlineRoleIds = {message.arr_online_roleid().begin(), message.arr_online_roleid().end()},
            .OfflineRoleIds = {message.arr_offline_roleid().begin(), message.arr_offline_roleid().end()}};
}

template <typename Record>
std::vector<std::shared_ptr<Record>> Values(
    const engine::OrderedMap<uint64_t, std::shared_ptr<Record>>& cache) {
    std::vector<std::shared_ptr<Record>> values;
    for (const auto& [id, record] : cache) values.push_back(record);
    return values;
}

}  // namespace

// ---- The caches

FriendRequestList FriendService::UpdateCache(FriendRequestList list) {
    cachedFriendRequestsDic.Clear();
    if (list.Applys) {
        for (const auto& request : *list.Applys) cachedFriendRequestsDic.Set(request->RoleId, request);
    }
    return list;
}

FriendList FriendService::UpdateCache(FriendList list) {
    cachedFriendsDic.Clear();
    if (list.Friends) {
        for (const auto& one : *list.Friends) {
            cachedFriendsDic.Set(one->RoleId, one);
            cachedFriendRequestsDic.Remove(one->RoleId);
            cachedSendoutRequestsDic.Remove(one->RoleId);
        }
    }
    return list;
}

/// Caches those of the user's friend requests that have no answer yet. If the user has sent several requests
/// to the same player, only the newest one counts.
FriendRequestsHistoryResponse FriendService::UpdateCache(FriendRequestsHistoryResponse history) {
    cachedSendoutRequestsDic.Clear();
    if (!history.RequestHistoryInfos) return history;
    std::unordered_map<uint64_t, uint64_t> newest;
    for (const auto& request : *history.RequestHistoryInfos) {
        const auto [known, first] = newest.try_emplace(request->RoleId, request->UnixStamp);
        if (!first && known->second >= request->UnixStamp) continue;
        known->second = request->UnixStamp;
        if (request->Status == FriendRequestStatus::Todo) {
            cachedSendoutRequestsDic.Set(request->RoleId, request);
        } else {
            cachedSendoutRequestsDic.Remove(request->RoleId);
        }
    }
    return history;
}

ChangeRoleNameNotifyUpd FriendService::UpdateCache(ChangeRoleNameNotifyUpd names) {
    if (names.Infos) {
        for (const auto& name : *names.Infos) {
            if (const auto* one = cachedFriendsDic.Find(name->RoleId)) (*one)->UserName = name->NewRoleName;
        }
    }
    return names;
}

RoleOnOrOffLineUpd FriendService::UpdateCache(RoleOnOrOffLineUpd presence) {
    const auto mark = [this](const std::vector<uint64_t>& roles, bool online) {
        for (const uint64_t role : roles) {
            if (const auto* one = cachedFriendsDic.Find(role)) (*one)->IsOnline = online;
        }
    };
    mark(presence.OnlineRoleIds, true);
    mark(presence.OfflineRoleIds, false);
    return presence;
}

void FriendService::ClearCaches() {
    cachedFriendsDic.Clear();
    cachedFriendRequestsDic.Clear();
    cachedSendoutRequestsDic.Clear();
}

// ---- Events

void FriendService::Init() {
    FriendPb& pb = FriendPb::Instance();
    pb.Init();
    if (!m_listening.empty()) return;
    m_listening.push_back(ForwardEvent(pb.FriendRequestAnsweredPbEvent, m_answered, ToResponse));
    m_listening.push_back(
        ForwardEvent(pb.FriendRequestListChangedPbEvent, m_requests,
                     [this](const auto& message) { return UpdateCache(ToRequests(message)); }));
    m_listening.push_back(ForwardEvent(pb.FriendListChangedPbEvent, m_friends, [this](const auto& message) {
        return UpdateCache(ToFriends(message));
    }));
    m_listening.push_back(ForwardEvent(pb.FriendRoleNameChangedPbEvent, m_names, [this](const auto& message) {
        return UpdateCache(ToNames(message));
    }));
    m_listening.push_back(
        ForwardEvent(pb.FriendOnLineOrOffLinePbEvent, m_presence,
                     [this](const auto& message) { return UpdateCache(ToPresence(message)); }));
}

void FriendService::Uninit() {
    m_listening.clear();
    FriendPb::Instance().Uninit();
}

// ---- Requests

void FriendService::GetReceivedFriendRequests(Function::Callback<FriendRequestList> func) {
    if (!cachedFriendRequestsDic.Empty()) {
        return func(0, std::make_shared<FriendRequestList>(Values(cachedFriendRequestsDic)));
    }
    FriendPb::GetReceivedFriendRequests(ReplyHandler(
        std::move(func),
        [self = shared_from_this()](const auto& reply) { return self->UpdateCache(ToRequests(reply)); }));
}

void FriendService::GetFriendList(Function::Callback<FriendList> func) {
    if (!cachedFriendsDic.Empty()) return func(0, std::make_shared<FriendList>(Values(cachedFriendsDic)));
    FriendPb::GetFriendList(ReplyHandler(std::move(func), [self = shared_from_this()](const auto& reply) {
        return self->UpdateCache(ToFriends(reply));
    }));
}

void FriendService::GetSendOutFriendRequestsHistory(Function::Callback<FriendRequestsHistoryResponse> func) {
    FriendPb::GetSendOutFriendRequestsHistory(ReplyHandler(
        std::move(func),
        [self = shared_from_this()](const auto& reply) { return self->UpdateCache(ToHistory(reply)); }));
}

void FriendService::QueryUserInfo(uint64_t queryRoleId, const Text& fuzzyName,
                                  Function::Callback<QueryUserInfoResponse> func) {
    FriendPb::QueryUserInfo(ReplyHandler(std::move(func), ToUsers), queryRoleId, fuzzyName);
}

void FriendService::SetFriendNote(uint64_t friendRoleId, const Text& note,
                                  Function::Callback<FriendSetNoteResponse> func) {
    FriendPb::SetFriendNote(ReplyHandler(std::move(func), ToNote), friendRoleId, note);
}

void FriendService::AnswerFriendRequest(uint64_t fromRoleId, bool isAccept, Function::Callback<> func) {
    FriendPb::AnswerFriendRequest(std::move(func), fromRoleId, isAccept);
}

void FriendService::SendFriendRequest(uint64_t toRoleId, const std::string& name, Function::Callback<> func) {
    const auto answered = [self = shared_from_this(), toRoleId, func = std::move(func)](int32_t status) {
        if (status == Proto::RoleConfigFriendDisableAdd) self->cachedSendoutRequestsDic.Remove(toRoleId);
        func(status);
    };
    FriendPb::SendFriendRequest(answered, toRoleId);
    if (cachedSendoutRequestsDic.Has(toRoleId)) return;
    FriendRequestHistoryInfo request{.RoleId = toRoleId, .UserName = name};
    cachedSendoutRequestsDic.Set(toRoleId, std::make_shared<FriendRequestHistoryInfo>(std::move(request)));
}

void FriendService::DeleteFriend(uint64_t friendRoleId, Function::Callback<> func) {
    FriendPb::DeleteFriend(std::move(func), friendRoleId);
}

void FriendService::SetFriendPrivateVerify() { FriendPb::SetFriendPrivateVerify(); }

void FriendService::SetFriendPrivateNoVerify() { FriendPb::SetFriendPrivateNoVerify(); }

void FriendService::SetFriendPrivateRefuse() { FriendPb::SetFriendPrivateRefuse(); }

std::string FriendService::GetCurrentFriendPrivateSetting() {
    std::string setting;
    FriendPb::GetCurrentFriendPrivateSetting(setting);
    return setting;
}

}  // namespace Telvo::Zuzi::QEL::World
