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

const std::string& DisplayName(const Records::FriendInfo& known) {
    return known.Note.empty() ? known.UserName : known.Note;
}

/// Returns the records in `cache`, and sets `knownRoles` to the ids of their players. Shows `toast` with the
/// names of the players who weren't in `knownRoles` before. If the space doesn't show friends, returns no
/// records and shows no toast.
template <typename Record, typename Name>
std::vector<std::shared_ptr<Record>> CopyRecords(
    const engine::OrderedMap<uint64_t, std::shared_ptr<Record>>& cache,
    std::optional<std::set<uint64_t>>& knownRoles, const char* toast, Name nameOf) {
    std::set<uint64_t> roles;
    std::vector<std::string> newNames;
    std::vector<std::shared_ptr<Record>> records;
    for (const auto& [role, record] : cache) {
        records.push_back(record);
        roles.insert(role);
        const bool isNew = knownRoles && !knownRoles->contains(role);
        if (isNew) newNames.push_back(nameOf(*record));
    }
    knownRoles = std::move(roles);

    if (!Contacts::AreShownInSpace()) return {};
    if (!newNames.empty()) Utils::ShowTips(toast, ToastText(newNames));
    return records;
}

}  // namespace

bool Contacts::AreShownInSpace() {
    const auto& space = MetaCore::GlobalData::Instance().CurSpaceConfig;
    return !space || space->friend_.show;
}

void Contacts::OnCreated() {
    engine::MessageBus::Get().Subscribe(MetaCore::Message::Type::InternalCoreEvent,
                                        {this, &Contacts::OnCoreEvent}, /*immediate=*/true);
    const auto service = FriendService();
    service->FriendListChangedEvent() += {this, [this](const auto&) { UpdateFriends(); }};
    service->FriendRequestListChangedEvent() += {this, [this](const auto&) { UpdateRequests(); }};
    service->FriendRequestAnsweredEvent() += {this, [this](const auto& answer) { OnAnswered(*answer); }};
    service->FriendOnLineOrOffLineEvent() += {this, [this](const auto&) { SortAndNotify(); }};
    service->FriendRoleNameChangedEvent() += {this, [this](const auto&) { SortAndNotify(); }};
}

void Contacts::OnDestroyed() {
    m_friends.clear();
    onChanged.Raise();
}

// ---- Login and connection

void Contacts::OnCoreEvent(const std::shared_ptr<CoreEvent>& event) {
    if (AllowsNewerPolicy(*event)) m_isPolicyNewest = false;

    if (event->type == CoreEventType::EnterWorldSpaceSuccessed) {
        OnSpaceEntered();
    } else if (event->type == CoreEventType::ReconnectSussess) {
        if (m_isInSpace) OnReconnected();
    } else if (event->type == CoreEventType::LoginSuccessed || event->type == CoreEventType::Disconnected) {
        // The previous session with the server is over. The friend service's cache is empty until the next
        // friend list arrives, so FindFriend() uses m_friends meanwhile.
        if (m_isInSpace) m_isSessionLost = true;
        m_isInSpace = false;
    }
}

bool Contacts::AllowsNewerPolicy(const CoreEvent& event) const {
    const auto* reason = event.data.Get<std::string>();
    const bool isSignedInElsewhere = reason && *reason == "ReplaceLogout";
    // A connection that breaks before the user is in a space doesn't matter: FetchLists() has yet to send
    // m_friendPolicy, which then replaces any other value.
    const bool isConnectionLost = m_isInSpace && event.type == CoreEventType::Reconnecting;
    return isSignedInElsewhere || isConnectionLost;
}

void Contacts::OnSpaceEntered() {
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
    // again. Otherwise, fetch the server's value, unless it had already arrived when the connection broke.
    if (m_hasChosenPolicy)
        SetFriendPolicy(m_friendPolicy);
    else if (!m_hasFetchedPolicy)
        FetchFriendPolicy();
}

void Contacts::FetchLists() {
    // Forget which friends and requests are known. Then the first lists after a login cause no toasts: their
    // entries aren't new to the user.
    m_knownFriends = std::nullopt;
    m_knownRequests = std::nullopt;

    // Forget what happened to the friend policy before this login.
    m_hasChosenPolicy = false;
    m_hasFetchedPolicy = false;
    // If the user has changed it while the connection was lost, the server doesn't know the new value yet.
    if (m_isPolicyNewest) SetFriendPolicy(m_friendPolicy);

    const auto onFriends = [this](int32_t status, const auto&) {
        if (status != 0) return;
        UpdateFriends();
        FetchFriendPolicy();
    };
    FriendService()->GetFriendList({this, onFriends});

    const auto onReceivedRequests = [this](int32_t status, const auto&) {
        if (status == 0) UpdateRequests();
    };
    FriendService()->GetReceivedFriendRequests({this, onReceivedRequests});
    FetchSentRequests();
}

void Contacts::FetchSentRequests() {
    const auto onSentRequests = [this](int32_t status, const auto&) {
        if (status != 0) return;
        // m_failedRequests marks entries in the friend service's old list that are no longer waiting for an
        // answer. The new list doesn't contain them.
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
    m_hasFetchedPolicy = found != std::end(FriendPolicyNames);
    if (m_hasChosenPolicy || !m_hasFetchedPolicy) return;

    const auto index = found - FriendPolicyNames;
    m_friendPolicy = FriendPolicy(index);
    onChanged.Raise();
}

void Contacts::OnAnswered(const Records::FriendRequestResponseUpd& answer) {
    // Only show a toast for a refusal. After an acceptance, the server also sends the new friend list, and
    // UpdateFriends() shows the toast.
    if (!answer.Accept) {
        const auto* request = FriendService()->CachedSendoutRequestsDic().Find(answer.RoleId);
        // The friend service still lists the request as unanswered until FetchSentRequests() has succeeded.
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
    m_friends =
        CopyRecords(FriendService()->CachedFriendsDic(), m_knownFriends, "friend_new", Hotfix::DisplayName);
    m_knownFriends->insert(formerlyKnown.begin(), formerlyKnown.end());

    const auto isAnswered = [](const Request& request) {
        return !FriendService()->CachedFriendRequestsDic().Has(request->RoleId);
    };
    std::erase_if(m_requests, isAnswered);
    SortAndNotify();
}

void Contacts::UpdateRequests() {
    m_requests = CopyRecords(FriendService()->CachedFriendRequestsDic(), m_knownRequests, "friend_wants",
                             [](const auto& request) { return request.UserName; });
    std::ranges::sort(m_requests, std::greater(),
                      [](const Request& request) { return std::pair(request->UnixStamp, request->RoleId); });
    onChanged.Raise();
}

void Contacts::SortAndNotify() {
    std::ranges::sort(m_friends, {}, [](const Friend& known) {
        return std::tuple(!known->IsOnline, Hotfix::DisplayName(*known), known->RoleId);
    });
    onChanged.Raise();
}

Contacts::Relation Contacts::RelationTo(uint64_t role) const {
    const auto service = FriendService();
    if (service->CachedFriendsDic().Has(role)) return Relation::Friend;
    if (service->CachedFriendRequestsDic().Has(role)) return Relation::RequestReceived;
    const bool isAsked = service->CachedSendoutRequestsDic().Has(role) && !m_failedRequests.contains(role);
    return isAsked ? Relation::RequestSent : Relation::Stranger;
}

engine::Maybe<const Records::FriendInfo> Contacts::FindFriend(uint64_t role) const {
    // After a lost session, the friend service's cache is empty until the next friend list arrives.
    if (m_isSessionLost) {
        const auto known = std::ranges::find(m_friends, role, &Records::FriendInfo::RoleId);
        return known == m_friends.end() ? nullptr : known->get();
    }
    const auto* known = FriendService()->CachedFriendsDic().Find(role);
    return known ? known->get() : nullptr;
}

std::string Contacts::DisplayName(uint64_t role) const {
    const auto known = FindFriend(role);
    return known ? Hotfix::DisplayName(*known) : "";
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

void Contacts::SendRequest(uint64_t role, const std::string& name) {
    // If the player has already sent a request to the user, accept that one instead.
    if (RelationTo(role) == Relation::RequestReceived) {
        AnswerRequest(role, /*accepts=*/true);
        return;
    }

    m_failedRequests.erase(role);
    const auto onResponse = [this, role, name](int32_t status) {
        if (status == 0) return;
        const bool refusesAll = status == QELBase::Proto::RoleConfigFriendDisableAdd;
        if (refusesAll)
            Utils::ShowTips("friend_closed", ToastText(name));
        else
            ShowFailureToast(status);
        m_failedRequests.insert(role);
        onChanged.Raise();
        FetchSentRequests();
    };
    FriendService()->SendFriendRequest(role, name, {this, onResponse});
    onChanged.Raise();
}

void Contacts::AnswerRequest(uint64_t role, bool accepts) {
    const auto onResponse = [this, role](int32_t status) {
        // After a double click, the second answer fails because the request is gone. That needs no toast.
        const bool isStillOpen = RelationTo(role) == Relation::RequestReceived;
        if (isStillOpen) ShowFailureToast(status);
    };
    FriendService()->AnswerFriendRequest(role, accepts, {this, onResponse});
}

void Contacts::Remove(uint64_t role) { FriendService()->DeleteFriend(role, &ShowFailureToast); }

void Contacts::SetNote(uint64_t role, const std::string& note) {
    FriendService()->SetFriendNote(role, OneLine(note, LongestNote),
                                   [](int32_t status, const auto&) { ShowFailureToast(status); });
}

void Contacts::SearchPlayers(const std::string& part, std::function<void(const std::optional<Found>&)> show) {
    ++m_latestSearch;
    const auto onResponse = [this, search = m_latestSearch, show = std::move(show)](
                                int32_t status,
                                const std::shared_ptr<Records::QueryUserInfoResponse>& response) {
        const bool isCancelled = search != m_latestSearch;
        if (isCancelled) return;
        if (status != 0) {
            show(std::nullopt);
            return;
        }
        show(response && response->UserInfos ? *response->UserInfos : Found());
    };
    // Search by name, not by id.
    constexpr uint64_t NoId = 0;
    FriendService()->QueryUserInfo(NoId, part, {this, onResponse});
}

void Contacts::SetFriendPolicy(FriendPolicy policy) {
    m_friendPolicy = policy;
    m_hasChosenPolicy = true;
    m_isPolicyNewest = true;

    const auto service = FriendService();
    if (policy == FriendPolicy::AfterConsent) service->SetFriendPrivateVerify();
    if (policy == FriendPolicy::Everybody) service->SetFriendPrivateNoVerify();
    if (policy == FriendPolicy::Nobody) service->SetFriendPrivateRefuse();
    onChanged.Raise();
}

}  // namespace Hotfix
