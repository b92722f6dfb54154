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

/// Returns the records in a cache, in their order.
template <typename Record>
std::vector<std::shared_ptr<Record>> Values(
    const engine::OrderedMap<uint64_t, std::shared_ptr<Record>>& cache) {
    std::vector<std::shared_ptr<Record>> values;
    for (const auto& [id, record] : cache) values.push_back(record);
    return values;
}

}  // namespace

// ---- The caches. Each UpdateCache() returns its argument, which then goes to the listeners or the caller.

/// Replaces the cached friend requests by those in `list`, and returns `list`.
FriendRequestList FriendService::UpdateCache(FriendRequestList list) {
    cachedFriendRequestsDic.Clear();
    if (list.Applys) {
        for (const auto& request : *list.Applys) cachedFriendRequestsDic.Set(request->RoleId, request);
    }
    return list;
}

/// Replaces the cached friends by those in `list`, and returns `list`.
FriendList FriendService::UpdateCache(FriendList list) {
    cachedFriendsDic.Clear();
    if (list.Friends) {
        for (const auto& info : *list.Friends) {
            cachedFriendsDic.Set(info->RoleId, info);
            // A request to or from a friend has been accepted, so it's no longer open.
            cachedFriendRequestsDic.Remove(info->RoleId);
            cachedSendoutRequestsDic.Remove(info->RoleId);
        }
    }
    return list;
}

/// Caches those of the user's friend requests that have no answer yet. If the user has sent several requests
/// to the same player, only the newest one counts. Returns `history`.
FriendRequestsHistoryResponse FriendService::UpdateCache(FriendRequestsHistoryResponse history) {
    cachedSendoutRequestsDic.Clear();
    if (!history.RequestHistoryInfos) return history;

    // For each player: the time of the newest request so far.
    std::unordered_map<uint64_t, uint64_t> newestTimes;
    for (const auto& request : *history.RequestHistoryInfos) {
        const auto newest = newestTimes.find(request->RoleId);
        const bool isOutdated = newest != newestTimes.end() && newest->second >= request->UnixStamp;
        if (isOutdated) continue;
        newestTimes[request->RoleId] = request->UnixStamp;

        const bool isUnanswered = request->Status == FriendRequestStatus::Todo;
        if (isUnanswered) {
            cachedSendoutRequestsDic.Set(request->RoleId, request);
        } else {
            cachedSendoutRequestsDic.Remove(request->RoleId);
        }
    }
    return history;
}

/// Stores the new names of the friends in the cache, and returns `names`.
ChangeRoleNameNotifyUpd FriendService::UpdateCache(ChangeRoleNameNotifyUpd names) {
    if (names.Infos) {
        for (const auto& change : *names.Infos) {
            const auto* cached = cachedFriendsDic.Find(change->RoleId);
            if (cached) (*cached)->UserName = change->NewRoleName;
        }
    }
    return names;
}

/// Stores in the cache which friends have come online or gone offline, and returns `presence`.
RoleOnOrOffLineUpd FriendService::UpdateCache(RoleOnOrOffLineUpd presence) {
    const auto setOnline = [this](uint64_t roleId, bool isOnline) {
        const auto* cached = cachedFriendsDic.Find(roleId);
        if (cached) (*cached)->IsOnline = isOnline;
    };
    for (const uint64_t roleId : presence.OnlineRoleIds) setOnline(roleId, true);
    for (const uint64_t roleId : presence.OfflineRoleIds) setOnline(roleId, false);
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
    // After a second Init(), each event must still be forwarded only once.
    if (!m_pbEventSubscriptions.empty()) return;

    // Unlike the other events, this one changes no cache.
    m_pbEventSubscriptions.push_back(
        ForwardEvent(pb.FriendRequestAnsweredPbEvent, m_requestAnswered, ToResponse));

    const auto cacheRequests = [this](const auto& message) { return UpdateCache(ToRequests(message)); };
    m_pbEventSubscriptions.push_back(
        ForwardEvent(pb.FriendRequestListChangedPbEvent, m_requestsChanged, cacheRequests));

    const auto cacheFriends = [this](const auto& message) { return UpdateCache(ToFriends(message)); };
    m_pbEventSubscriptions.push_back(
        ForwardEvent(pb.FriendListChangedPbEvent, m_friendsChanged, cacheFriends));

    const auto cacheNames = [this](const auto& message) { return UpdateCache(ToNames(message)); };
    m_pbEventSubscriptions.push_back(
        ForwardEvent(pb.FriendRoleNameChangedPbEvent, m_namesChanged, cacheNames));

    const auto cachePresence = [this](const auto& message) { return UpdateCache(ToPresence(message)); };
    m_pbEventSubscriptions.push_back(
        ForwardEvent(pb.FriendOnLineOrOffLinePbEvent, m_presenceChanged, cachePresence));
}

void FriendService::Uninit() {
    m_pbEventSubscriptions.clear();
    FriendPb::Instance().Uninit();
}

// ---- Requests

/// Passes the cached requests to `func` immediately, since the server reports changes on its own. Asks the
/// server only if the cache is empty.
void FriendService::GetReceivedFriendRequests(Function::Callback<FriendRequestList> func) {
    if (!cachedFriendRequestsDic.Empty()) {
        func(/*status=*/0, std::make_shared<FriendRequestList>(Values(cachedFriendRequestsDic)));
        return;
    }

    auto convertAndCache = [self = shared_from_this()](const auto& reply) {
        return self->UpdateCache(ToRequests(reply));
    };
    FriendPb::GetReceivedFriendRequests(ReplyHandler(std::move(func), std::move(convertAndCache)));
}

/// Passes the cached friends to `func` immediately, since the server reports changes on its own. Asks the
/// server only if the cache is empty.
void FriendService::GetFriendList(Function::Callback<FriendList> func) {
    if (!cachedFriendsDic.Empty()) {
        func(/*status=*/0, std::make_shared<FriendList>(Values(cachedFriendsDic)));
        return;
    }

    auto convertAndCache = [self = shared_from_this()](const auto& reply) {
        return self->UpdateCache(ToFriends(reply));
    };
    FriendPb::GetFriendList(ReplyHandler(std::move(func), std::move(convertAndCache)));
}

/// Asks the server for all friend requests that the user has sent. `func` gets all of them, but only those
/// that the other player hasn't answered are cached.
void FriendService::GetSendOutFriendRequestsHistory(Function::Callback<FriendRequestsHistoryResponse> func) {
    auto convertAndCache = [self = shared_from_this()](const auto& reply) {
        return self->UpdateCache(ToHistory(reply));
    };
    FriendPb::GetSendOutFriendRequestsHistory(ReplyHandler(std::move(func), std::move(convertAndCache)));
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

/// Sends a friend request. `name`, the other player's name, is only stored in the cache.
void FriendService::SendFriendRequest(uint64_t toRoleId, const std::string& name, Function::Callback<> func) {
    const auto onResponse = [self = shared_from_this(), toRoleId, func = std::move(func)](int32_t status) {
        // After any other error, the request stays in the cache.
        const bool acceptsNoRequests = status == Proto::RoleConfigFriendDisableAdd;
        if (acceptsNoRequests) self->cachedSendoutRequestsDic.Remove(toRoleId);
        func(status);
    };
    FriendPb::SendFriendRequest(onResponse, toRoleId);

    // Cache the request at once, without waiting for the response. If there's already a record of a request
    // to this player, keep that one.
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
