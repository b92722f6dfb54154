#include "session/social/Contacts.h"

#include <algorithm>

#include "client/core/GlobalData.h"
#include "client/core/Localization.h"
#include "client/core/SpaceConfig.h"
#include "client/framework/ServiceManager.h"
#include "client/protocol/world_protocal_define.pb.h"
#include "client/ui/Utils.h"
#include "client/world/protocol/IFriendService.h"
#include "session/social/PlainText.h"

namespace Hotfix {

using namespace Telvo::Zuzi::QEL;
using MetaCore::Message::CoreEventType;
using UI::Utils;
using World::Protocol::IFriendService;

namespace {

/// The server's names for the values of FriendPolicy, in the same order.
constexpr std::string_view FriendPolicyNames[] = {"verify", "no_verify", "refuse"};

std::shared_ptr<IFriendService> FriendService() {
    return Telvo::APPFramework::ServiceManager::Get<IFriendService>();
}

const std::string& DisplayName(const Records::FriendInfo& friendInfo) {
    return friendInfo.Note.empty() ? friendInfo.UserName : friendInfo.Note;
}

/// Returns the friend service's records in `cache`. Announces new ones in a toast: those of players who
/// aren't in `knownIds` yet. `toastKey` is the key of the toast's text. Then sets `knownIds` to the ids of
/// all players in `cache`. In a space that doesn't show friends, returns no records and shows no toast.
template <typename Record, typename Name>
std::vector<std::shared_ptr<Record>> CopyAndAnnounce(
    const engine::OrderedMap<uint64_t, std::shared_ptr<Record>>& cache,
    std::optional<std::set<uint64_t>>& knownIds, const char* toastKey, Name nameOf) {
    // The first list after a login has no new names: `knownIds` is still std::nullopt.
    std::set<uint64_t> ids;
    std::vector<std::string> newNames;
    std::vector<std::shared_ptr<Record>> records;
    for (const auto& [playerId, record] : cache) {
        records.push_back(record);
        ids.insert(playerId);
        const bool isNew = knownIds && !knownIds->contains(playerId);
        if (isNew) newNames.push_back(nameOf(*record));
    }
    knownIds = std::move(ids);

    if (!Contacts::AreShownInSpace()) return {};
    if (!newNames.empty()) Utils::ShowTips(toastKey, ToastText(newNames));
    return records;
}

}  // namespace

bool Contacts::AreShownInSpace() {
    const auto& space = MetaCore::GlobalData::Instance().CurSpaceConfig;
    return !space || space->friend_.show;
}

void Contacts::OnCreated() {
    engine::MessageBus::Get().Subscribe(MetaCore::Message::Type::InternalCoreEvent,
                                        {this, &Contacts::OnCoreEvent}, engine::Immediately);
    const auto service = FriendService();
    service->FriendListChangedEvent() += {this, [this](const auto&) { UpdateFriends(); }};
    service->FriendRequestListChangedEvent() += {this, [this](const auto&) { UpdateRequests(); }};
    service->FriendRequestAnsweredEvent() += {this, [this](const auto& answer) { OnAnswered(*answer); }};
    service->FriendOnLineOrOffLineEvent() += {this, [this](const auto&) { SortAndNotify(); }};
    service->FriendRoleNameChangedEvent() += {this, [this](const auto&) { SortAndNotify(); }};
}

void Contacts::OnDestroyed() {
    // Each FriendMark beside a friend's head listens to onChanged, and hides when the list is empty.
    m_friends.clear();
    onChanged.Raise();
}

// ---- Login and connection

void Contacts::OnCoreEvent(const std::shared_ptr<CoreEvent>& event) {
    // Don't let the next login replace a friend policy that the user sets on another device from now on.
    if (MayPolicyChangeElsewhere(*event)) m_mustResendPolicy = false;

    if (event->type == CoreEventType::EnterWorldSpaceSuccessed) {
        OnSpaceEntered();
    } else if (event->type == CoreEventType::ReconnectSussess) {
        // Outside a space, there's nothing to do yet: OnSpaceEntered() will fetch everything.
        if (m_isInSpace) OnReconnected();
    } else if (event->type == CoreEventType::LoginSuccessed || event->type == CoreEventType::Disconnected) {
        // The previous session with the server is over. The friend service's cache is empty until the next
        // friend list arrives, so FindFriend() uses m_friends meanwhile.
        if (m_isInSpace) m_isSessionLost = true;
        m_isInSpace = false;
    }
}

/// Returns whether the user can set the friend policy on another device after `event`, without this device
/// noticing.
bool Contacts::MayPolicyChangeElsewhere(const CoreEvent& event) const {
    const auto* reason = event.data.Get<std::string>();
    const bool isSignedInElsewhere = reason && *reason == "ReplaceLogout";
    // Ignore a connection that breaks between the login and the first space: FetchLists() hasn't sent
    // m_friendPolicy yet, and still has to do so.
    const bool isConnectionLost = m_isInSpace && event.type == CoreEventType::Reconnecting;
    return isSignedInElsewhere || isConnectionLost;
}

void Contacts::OnSpaceEntered() {
    // m_isInSpace stays true while the user goes from one space to another.
    const bool isFirstSinceLogin = !m_isInSpace;
    m_isInSpace = true;
    if (isFirstSinceLogin) {
        FetchLists();
    } else {
        // Some spaces don't show friends, so the lists may change with the space.
        UpdateFriends();
        UpdateRequests();
    }
}

void Contacts::OnReconnected() {
    // After a reconnect, the server sends the lists of friends and received requests by itself. So only
    // request the rest.
    FetchSentRequests();

    // If the user has chosen a friend policy since the login, the server may have missed it, so send it
    // again. Otherwise, fetch the server's value if it hasn't arrived since the login.
    if (m_hasChosenPolicy)
        SetFriendPolicy(m_friendPolicy);
    else if (!m_hasFetchedPolicy)
        FetchFriendPolicy();
}

/// Fetches everything after a login.
void Contacts::FetchLists() {
    // Forget which friends and requests are known. Then the first lists after a login cause no toasts: their
    // entries aren't new to the user.
    m_knownFriends = std::nullopt;
    m_knownRequests = std::nullopt;

    // Forget what happened to the friend policy before this login.
    m_hasChosenPolicy = false;
    m_hasFetchedPolicy = false;
    // If the user has changed it while the connection was lost, the server doesn't know the new value yet.
    if (m_mustResendPolicy) SetFriendPolicy(m_friendPolicy);

    const auto onFriends = [this](int32_t status, const auto&) {
        if (status != 0) return;
        UpdateFriends();
        // This call blocks until the server answers. So make it only now that the connection works.
        FetchFriendPolicy();
    };
    FriendService()->GetFriendList({this, onFriends});

    const auto onReceivedRequests = [this](int32_t status, const auto&) {
        if (status == 0) UpdateRequests();
    };
    FriendService()->GetReceivedFriendRequests({this, onReceivedRequests});
    FetchSentRequests();
}

/// Fetches the list of friend requests that the user has sent and that are still unanswered.
void Contacts::FetchSentRequests() {
    const auto onSentRequests = [this](int32_t status, const auto&) {
        if (status != 0) return;
        // The friend service has a new list now, which doesn't contain the failed requests any more.
        m_failedRequests.clear();
        onChanged.Raise();
    };
    FriendService()->GetSendOutFriendRequestsHistory({this, onSentRequests});
}

/// Asks the server who can become the user's friend, and stores the answer in `m_friendPolicy`. Ignores an
/// unknown answer, and any answer if the user has changed the setting since the login. Blocks until the
/// server answers, so call this only when the connection is known to work.
void Contacts::FetchFriendPolicy() {
    const std::string name = FriendService()->GetCurrentFriendPrivateSetting();
    const auto found = std::ranges::find(FriendPolicyNames, name);
    const bool isValid = found != std::end(FriendPolicyNames);
    m_hasFetchedPolicy = isValid;
    if (m_hasChosenPolicy || !isValid) return;

    const auto index = found - FriendPolicyNames;
    m_friendPolicy = FriendPolicy(index);
    onChanged.Raise();
}

/// Called when another player has accepted or refused the user's friend request.
void Contacts::OnAnswered(const Records::FriendRequestResponseUpd& answer) {
    // Only show a toast for a refusal. After an acceptance, the server also sends the new friend list, and
    // UpdateFriends() shows the toast.
    if (!answer.Accept) {
        const auto* request = FriendService()->CachedSendoutRequestsDic().Find(answer.RoleId);
        // Let the user ask this player again at once. The friend service lists the old request as unanswered
        // until FetchSentRequests() has succeeded.
        m_failedRequests.insert(answer.RoleId);
        if (request) Utils::ShowTips("friend_refused", ToastText((*request)->UserName));
        onChanged.Raise();
    }
    FetchSentRequests();
}

// ---- Lists

void Contacts::UpdateFriends() {
    // The friend service has a list again, so FindFriend() can use it.
    m_isSessionLost = false;

    // Keep former friends in m_knownFriends, so that a player who is added again isn't announced again.
    const std::set<uint64_t> formerlyKnown = m_knownFriends.value_or(std::set<uint64_t>());
    m_friends = CopyAndAnnounce(FriendService()->CachedFriendsDic(), m_knownFriends, "friend_new",
                                Hotfix::DisplayName);
    m_knownFriends->insert(formerlyKnown.begin(), formerlyKnown.end());

    // When a player has become a friend, the friend service removes their request from its own list, without
    // an event. Remove it here, too.
    const auto isAnswered = [](const Request& request) {
        return !FriendService()->CachedFriendRequestsDic().Has(request->RoleId);
    };
    std::erase_if(m_requests, isAnswered);
    SortAndNotify();
}

void Contacts::UpdateRequests() {
    m_requests = CopyAndAnnounce(FriendService()->CachedFriendRequestsDic(), m_knownRequests, "friend_wants",
                                 [](const auto& request) { return request.UserName; });
    std::ranges::sort(m_requests, std::greater(),
                      [](const Request& request) { return std::pair(request->UnixStamp, request->RoleId); });
    onChanged.Raise();
}

/// Sorts the friends: first those who are online, then the others, both by displayed name.
void Contacts::SortAndNotify() {
    std::ranges::sort(m_friends, {}, [](const Friend& friendInfo) {
        return std::tuple(!friendInfo->IsOnline, Hotfix::DisplayName(*friendInfo), friendInfo->RoleId);
    });
    onChanged.Raise();
}

Contacts::Relation Contacts::RelationTo(uint64_t playerId) const {
    const auto service = FriendService();
    if (service->CachedFriendsDic().Has(playerId)) return Relation::Friend;
    if (service->CachedFriendRequestsDic().Has(playerId)) return Relation::RequestReceived;
    // A failed request may still be in the cache. It doesn't count, so that the user can send a new one.
    const bool isAsked =
        service->CachedSendoutRequestsDic().Has(playerId) && !m_failedRequests.contains(playerId);
    return isAsked ? Relation::RequestSent : Relation::Stranger;
}

/// Returns null if the player isn't a friend.
engine::Maybe<const Records::FriendInfo> Contacts::FindFriend(uint64_t playerId) const {
    // After a lost session, the friend service's cache is empty until the next friend list arrives.
    if (m_isSessionLost) {
        const auto friendInfo = std::ranges::find(m_friends, playerId, &Records::FriendInfo::RoleId);
        return friendInfo == m_friends.end() ? nullptr : friendInfo->get();
    }
    const auto* friendInfo = FriendService()->CachedFriendsDic().Find(playerId);
    return friendInfo ? friendInfo->get() : nullptr;
}

std::string Contacts::DisplayName(uint64_t playerId) const {
    const auto friendInfo = FindFriend(playerId);
    return friendInfo ? Hotfix::DisplayName(*friendInfo) : "";
}

// ---- User actions

namespace {

/// Tells the user why a request to the friend service has failed. Does nothing if `status` is 0 (success).
void ShowFailureToast(int32_t status) {
    if (status == 0) return;
    using namespace QELBase::Proto;
    const bool isFull = status == FriendSrcListLimit || status == FriendDestListLimit;
    Utils::ShowTips(isFull ? "friend_full" : "friend_fails");
}

}  // namespace

void Contacts::SendRequest(uint64_t playerId, const std::string& name) {
    // If the player has already sent a request to the user, accept that one instead.
    if (RelationTo(playerId) == Relation::RequestReceived) {
        AnswerRequest(playerId, /*accepts=*/true);
        return;
    }

    m_failedRequests.erase(playerId);
    const auto onResponse = [this, playerId, name](int32_t status) {
        if (status == 0) return;
        const bool refusesAll = status == QELBase::Proto::RoleConfigFriendDisableAdd;
        if (refusesAll)
            Utils::ShowTips("friend_closed", ToastText(name));
        else
            ShowFailureToast(status);
        // Let the user try again at once. The friend service may list the failed request as unanswered until
        // FetchSentRequests() has succeeded.
        m_failedRequests.insert(playerId);
        onChanged.Raise();
        FetchSentRequests();
    };
    FriendService()->SendFriendRequest(playerId, name, {this, onResponse});
    // The friend service lists the request at once, without waiting for the response.
    onChanged.Raise();
}

void Contacts::AnswerRequest(uint64_t playerId, bool accepts) {
    const auto onResponse = [this, playerId](int32_t status) {
        // After a double click, the second answer fails because the request is gone. That needs no toast.
        const bool isStillOpen = RelationTo(playerId) == Relation::RequestReceived;
        if (isStillOpen) ShowFailureToast(status);
    };
    FriendService()->AnswerFriendRequest(playerId, accepts, {this, onResponse});
}

void Contacts::Remove(uint64_t playerId) { FriendService()->DeleteFriend(playerId, &ShowFailureToast); }

void Contacts::SetNote(uint64_t playerId, const std::string& note) {
    FriendService()->SetFriendNote(playerId, OneLine(note, LongestNote),
                                   [](int32_t status, const auto&) { ShowFailureToast(status); });
}

void Contacts::SearchPlayers(const std::string& namePart,
                             std::function<void(const std::optional<FoundPlayers>&)> onResult) {
    ++m_latestSearchNumber;
    const auto onResponse = [this, searchNumber = m_latestSearchNumber, onResult = std::move(onResult)](
                                int32_t status,
                                const std::shared_ptr<Records::QueryUserInfoResponse>& response) {
        const bool isCancelled = searchNumber != m_latestSearchNumber;
        if (isCancelled) return;
        if (status != 0) {
            onResult(std::nullopt);
            return;
        }
        // If nobody was found, the response has no list.
        onResult(response && response->UserInfos ? *response->UserInfos : FoundPlayers());
    };
    // Search by name, not by id.
    constexpr uint64_t NoId = 0;
    FriendService()->QueryUserInfo(NoId, namePart, {this, onResponse});
}

void Contacts::SetFriendPolicy(FriendPolicy policy) {
    m_friendPolicy = policy;
    // Ignore the server's older value if it arrives only now. If the connection is lost, send the new value
    // again.
    m_hasChosenPolicy = true;
    m_mustResendPolicy = true;

    const auto service = FriendService();
    if (policy == FriendPolicy::AfterConsent) service->SetFriendPrivateVerify();
    if (policy == FriendPolicy::Everybody) service->SetFriendPrivateNoVerify();
    if (policy == FriendPolicy::Nobody) service->SetFriendPrivateRefuse();
    onChanged.Raise();
}

}  // namespace Hotfix
