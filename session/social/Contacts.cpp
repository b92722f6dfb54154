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

/// Returns the records in `cache`, and sets `known` to the ids of their players. Shows `toast` with the names
/// of the players who weren't in `known` before. If the space doesn't show friends, returns no records and
/// shows no toast.
template <typename Record, typename Name>
std::vector<std::shared_ptr<Record>> CopyRecords(
    const engine::OrderedMap<uint64_t, std::shared_ptr<Record>>& cache,
    std::optional<std::set<uint64_t>>& known, const char* toast, Name nameOf) {
    std::set<uint64_t> roles;
    std::vector<std::string> fresh;
    std::vector<std::shared_ptr<Record>> records;
    for (const auto& [role, record] : cache) {
        records.push_back(record);
        roles.insert(role);
        if (known && !known->contains(role)) fresh.push_back(nameOf(*record));
    }
    known = std::move(roles);
    if (!Contacts::AreShownInSpace()) return {};
    if (!fresh.empty()) Utils::ShowTips(toast, ToastText(fresh));
    return records;
}

}  // namespace

bool Contacts::AreShownInSpace() {
    const auto& space = MetaCore::GlobalData::Instance().CurSpaceConfig;
    return !space || space->friend_.show;
}

void Contacts::OnCreated() {
    engine::MessageBus::Get().Subscribe(MetaCore::Message::Type::InternalCoreEvent,
                                        {this, &Contacts::OnCoreEvent}, true);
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
    const auto* reason = event->data.Get<std::string>();
    // After a lost connection or a sign-in elsewhere, another device may set a newer value than
    // m_friendPolicy. Exception: before the user is in a space (`m_isIn` is false), FetchLists() has yet to
    // send m_friendPolicy, which then replaces any other value.
    if ((m_isIn && event->type == CoreEventType::Reconnecting) || (reason && *reason == "ReplaceLogout"))
        m_isNewest = false;
    if (event->type == CoreEventType::EnterWorldSpaceSuccessed) {
        if (!std::exchange(m_isIn, true)) return FetchLists();
        // Some spaces don't show friends, so the lists may change with the space.
        UpdateFriends();
        UpdateRequests();
    } else if (event->type == CoreEventType::ReconnectSussess) {
        if (!m_isIn) return;
        // After a reconnect, the server sends the lists of friends and received requests by itself. So only
        // request the rest.
        FetchSentRequests();
        if (m_hasChosen)
            SetFriendPolicy(m_friendPolicy);
        else if (!m_knowsFriendPolicy)
            FetchFriendPolicy();
    } else if (event->type == CoreEventType::LoginSuccessed || event->type == CoreEventType::Disconnected) {
        m_isLost |= std::exchange(m_isIn, false);
    }
}

void Contacts::FetchLists() {
    // Forget which friends and requests are known. Then the first lists after a login cause no toasts: their
    // entries aren't new to the user.
    m_knownFriends = m_knownRequests = std::nullopt;
    m_hasChosen = m_isNewest;
    m_knowsFriendPolicy = false;
    // Send m_friendPolicy if the user has changed it while the connection was lost, because the server
    // doesn't know the new value yet.
    if (m_hasChosen) SetFriendPolicy(m_friendPolicy);
    FriendService()->GetFriendList({this, [this](int32_t status, const auto&) {
                                        if (status != 0) return;
                                        UpdateFriends();
                                        FetchFriendPolicy();
                                    }});
    FriendService()->GetReceivedFriendRequests({this, [this](int32_t status, const auto&) {
                                                    if (status == 0) UpdateRequests();
                                                }});
    FetchSentRequests();
}

void Contacts::FetchSentRequests() {
    FriendService()->GetSendOutFriendRequestsHistory({this, [this](int32_t status, const auto&) {
                                                          if (status != 0) return;
                                                          m_failedRequests.clear();
                                                          onChanged.Raise();
                                                      }});
}

/// Asks the server who can become the user's friend, and stores the answer in `m_friendPolicy`. Ignores an
/// unknown answer, and any answer if the user has changed the setting since the login. Blocks until the
/// server answers, so call this only when the connection is known to work.
void Contacts::FetchFriendPolicy() {
    const std::string name = FriendService()->GetCurrentFriendPrivateSetting();
    const auto found = std::ranges::find(FriendPolicyNames, name);
    m_knowsFriendPolicy = found != std::end(FriendPolicyNames);
    if (m_hasChosen || !m_knowsFriendPolicy) return;
    m_friendPolicy = FriendPolicy(found - FriendPolicyNames);
    onChanged.Raise();
}

void Contacts::OnAnswered(const Records::FriendRequestResponseUpd& answer) {
    // Only show a toast for a refusal. After an acceptance, the server also sends the new friend list, and
    // UpdateFriends() shows the toast.
    if (!answer.Accept) {
        const auto* asked = FriendService()->CachedSendoutRequestsDic().Find(answer.RoleId);
        m_failedRequests.insert(answer.RoleId);
        if (asked) Utils::ShowTips("friend_refused", ToastText((*asked)->UserName));
        onChanged.Raise();
    }
    FetchSentRequests();
}

// ---- Lists

void Contacts::UpdateFriends() {
    m_isLost = false;
    // Keep former friends in m_knownFriends, so that a player who is added again isn't announced again.
    const std::set<uint64_t> before = m_knownFriends.value_or(std::set<uint64_t>());
    m_friends =
        CopyRecords(FriendService()->CachedFriendsDic(), m_knownFriends, "friend_new", Hotfix::DisplayName);
    m_knownFriends->insert(before.begin(), before.end());
    std::erase_if(m_requests, [](const Request& request) {
        return !FriendService()->CachedFriendRequestsDic().Has(request->RoleId);
    });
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
    const bool waits = service->CachedSendoutRequestsDic().Has(role) && !m_failedRequests.contains(role);
    return waits ? Relation::RequestSent : Relation::Stranger;
}

engine::Maybe<const Records::FriendInfo> Contacts::FindFriend(uint64_t role) const {
    if (m_isLost) {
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

void ShowFailureToast(int32_t status) {
    using namespace QELBase::Proto;
    const bool isFull = status == FriendSrcListLimit || status == FriendDestListLimit;
    if (status != 0) Utils::ShowTips(isFull ? "friend_full" : "friend_fails");
}

}  // namespace

void Contacts::SendRequest(uint64_t role, const std::string& name) {
    if (RelationTo(role) == Relation::RequestReceived) return AnswerRequest(role, true);
    m_failedRequests.erase(role);
    const auto answer = [this, role, name](int32_t status) {
        if (status == 0) return;
        const bool isClosed = status == QELBase::Proto::RoleConfigFriendDisableAdd;
        isClosed ? Utils::ShowTips("friend_closed", ToastText(name)) : ShowFailureToast(status);
        m_failedRequests.insert(role);
        onChanged.Raise();
        FetchSentRequests();
    };
    FriendService()->SendFriendRequest(role, name, {this, answer});
    onChanged.Raise();
}

void Contacts::AnswerRequest(uint64_t role, bool accepts) {
    const auto answer = [this, role](int32_t status) {
        // After a double click, the second answer fails because the request is gone. That needs no toast.
        if (RelationTo(role) == Relation::RequestReceived) ShowFailureToast(status);
    };
    FriendService()->AnswerFriendRequest(role, accepts, {this, answer});
}

void Contacts::Remove(uint64_t role) { FriendService()->DeleteFriend(role, &ShowFailureToast); }

void Contacts::SetNote(uint64_t role, const std::string& note) {
    FriendService()->SetFriendNote(role, OneLine(note, LongestNote),
                                   [](int32_t status, const auto&) { ShowFailureToast(status); });
}

void Contacts::SearchPlayers(const std::string& part, std::function<void(const std::optional<Found>&)> show) {
    const auto answer = [this, search = ++m_searches, show = std::move(show)](
                            int32_t status, const std::shared_ptr<Records::QueryUserInfoResponse>& found) {
        if (search != m_searches) return;
        if (status != 0) return show(std::nullopt);
        show(found && found->UserInfos ? *found->UserInfos : Found());
    };
    FriendService()->QueryUserInfo(0, part, {this, answer});
}

void Contacts::SetFriendPolicy(FriendPolicy policy) {
    m_friendPolicy = policy;
    m_hasChosen = m_isNewest = true;
    const auto service = FriendService();
    if (policy == FriendPolicy::AfterConsent) service->SetFriendPrivateVerify();
    if (policy == FriendPolicy::Everybody) service->SetFriendPrivateNoVerify();
    if (policy == FriendPolicy::Nobody) service->SetFriendPrivateRefuse();
    onChanged.Raise();
}

}  // namespace Hotfix
