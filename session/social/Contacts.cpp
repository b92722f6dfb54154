#include "session/social/Contacts.h"

#include <algorithm>

#include "client/core/GlobalData.h"
#include "client/core/Localization.h"
#include "client/core/SpaceConfig.h"
#include "client/framework/ServiceManager.h"
#include "client/protocol/world_protocal_define.pb.h"
#include "client/ui/Utils.h"
#include "client/world/protocol/IFriendService.h"
#include "session/social/Plain.h"

namespace Hotfix {

using namespace Telvo::Zuzi::QEL;
using MetaCore::Message::CoreEventType;
using UI::Utils;
using World::Protocol::IFriendService;

namespace {

/// In the server's words, in the order of Openness.
constexpr std::string_view OpennessNames[] = {"verify", "no_verify", "refuse"};

std::shared_ptr<IFriendService> FriendService() {
    return Telvo::APPFramework::ServiceManager::Get<IFriendService>();
}

const std::string& NameOf(const Records::FriendInfo& known) {
    return known.Note.empty() ? known.UserName : known.Note;
}

/// The records of a cache, which `known` has from here on. Tells of those who are new since the last time.
template <typename Record, typename Name>
std::vector<std::shared_ptr<Record>> Take(const engine::OrderedMap<uint64_t, std::shared_ptr<Record>>& cache,
                                          std::optional<std::set<uint64_t>>& known, const char* toast,
                                          Name nameOf) {
    std::set<uint64_t> roles;
    std::vector<std::string> fresh;
    std::vector<std::shared_ptr<Record>> records;
    for (const auto& [role, record] : cache) {
        records.push_back(record);
        roles.insert(role);
        if (known && !known->contains(role)) fresh.push_back(nameOf(*record));
    }
    known = std::move(roles);
    if (!Contacts::AreOffered()) return {};
    if (!fresh.empty()) Utils::ShowTips(toast, ForToast(fresh));
    return records;
}

}  // namespace

bool Contacts::AreOffered() {
    const auto& space = MetaCore::GlobalData::Instance().CurSpaceConfig;
    return !space || space->friend_.show;
}

void Contacts::OnCreated() {
    engine::MessageBus::Get().Subscribe(MetaCore::Message::Type::InternalCoreEvent,
                                        {this, &Contacts::OnCoreEvent}, true);
    const auto service = FriendService();
    service->FriendListChangedEvent() += {this, [this](const auto&) { TakeFriends(); }};
    service->FriendRequestListChangedEvent() += {this, [this](const auto&) { TakeRequests(); }};
    service->FriendRequestAnsweredEvent() += {this, [this](const auto& answer) { OnAnswered(*answer); }};
    service->FriendOnLineOrOffLineEvent() += {this, [this](const auto&) { Sort(); }};
    service->FriendRoleNameChangedEvent() += {this, [this](const auto&) { Sort(); }};
}

void Contacts::OnDestroyed() {
    m_friends.clear();
    onChanged.Raise();
}

// ---- The session

void Contacts::OnCoreEvent(const std::shared_ptr<CoreEvent>& event) {
    const auto* reason = event->data.Get<std::string>();
    // Until this device is back, another one may choose anew. What was chosen on the way back isn't sent yet.
    if ((m_isIn && event->type == CoreEventType::Reconnecting) || (reason && *reason == "ReplaceLogout"))
        m_isNewest = false;
    if (event->type == CoreEventType::EnterWorldSpaceSuccessed) {
        if (!std::exchange(m_isIn, true)) return Begin();
        // The next space may have none, or some again.
        TakeFriends();
        TakeRequests();
    } else if (event->type == CoreEventType::ReconnectSussess) {
        if (!m_isIn) return;
        // The world tells friends and requests by itself.
        AskForSent();
        if (m_hasChosen)
            SetOpenness(m_openness);
        else if (!m_knowsOpenness)
            AskForOpenness();
    } else if (event->type == CoreEventType::LoginSuccessed || event->type == CoreEventType::Disconnected) {
        m_isLost |= std::exchange(m_isIn, false);
    }
}

void Contacts::Begin() {
    // Who is in the first lists isn't new.
    m_knownFriends = m_knownRequests = std::nullopt;
    m_hasChosen = m_isNewest;
    m_knowsOpenness = false;
    // On a lost line nobody has heard of it.
    if (m_hasChosen) SetOpenness(m_openness);
    FriendService()->GetFriendList({this, [this](int32_t status, const auto&) {
                                        if (status != 0) return;
                                        TakeFriends();
                                        AskForOpenness();
                                    }});
    FriendService()->GetReceivedFriendRequests({this, [this](int32_t status, const auto&) {
                                                    if (status == 0) TakeRequests();
                                                }});
    AskForSent();
}

void Contacts::AskForSent() {
    FriendService()->GetSendOutFriendRequestsHistory({this, [this](int32_t status, const auto&) {
                                                          if (status != 0) return;
                                                          m_free.clear();
                                                          onChanged.Raise();
                                                      }});
}

/// Waits for the server, so it has to be known to answer.
void Contacts::AskForOpenness() {
    const std::string name = FriendService()->GetCurrentFriendPrivateSetting();
    const auto found = std::ranges::find(OpennessNames, name);
    m_knowsOpenness = found != std::end(OpennessNames);
    if (m_hasChosen || !m_knowsOpenness) return;
    m_openness = Openness(found - OpennessNames);
    onChanged.Raise();
}

void Contacts::OnAnswered(const Records::FriendRequestResponseUpd& answer) {
    // Who has accepted stands in the next list of friends.
    if (!answer.Accept) {
        const auto* asked = FriendService()->CachedSendoutRequestsDic().Find(answer.RoleId);
        m_free.insert(answer.RoleId);
        if (asked) Utils::ShowTips("friend_refused", ForToast((*asked)->UserName));
        onChanged.Raise();
    }
    AskForSent();
}

// ---- Lists

void Contacts::TakeFriends() {
    m_isLost = false;
    // Who comes and goes is told once.
    const std::set<uint64_t> before = m_knownFriends.value_or(std::set<uint64_t>());
    m_friends = Take(FriendService()->CachedFriendsDic(), m_knownFriends, "friend_new", Hotfix::NameOf);
    m_knownFriends->insert(before.begin(), before.end());
    std::erase_if(m_requests, [](const Request& request) {
        return !FriendService()->CachedFriendRequestsDic().Has(request->RoleId);
    });
    Sort();
}

void Contacts::TakeRequests() {
    m_requests = Take(FriendService()->CachedFriendRequestsDic(), m_knownRequests, "friend_wants",
                      [](const auto& request) { return request.UserName; });
    std::ranges::sort(m_requests, std::greater(),
                      [](const Request& request) { return std::pair(request->UnixStamp, request->RoleId); });
    onChanged.Raise();
}

void Contacts::Sort() {
    std::ranges::sort(m_friends, {}, [](const Friend& known) {
        return std::tuple(!known->IsOnline, Hotfix::NameOf(*known), known->RoleId);
    });
    onChanged.Raise();
}

Contacts::Relation Contacts::RelationTo(uint64_t role) const {
    const auto service = FriendService();
    if (service->CachedFriendsDic().Has(role)) return Relation::Friend;
    if (service->CachedFriendRequestsDic().Has(role)) return Relation::Asks;
    const bool waits = service->CachedSendoutRequestsDic().Has(role) && !m_free.contains(role);
    return waits ? Relation::Asked : Relation::Stranger;
}

engine::Maybe<const Records::FriendInfo> Contacts::FindFriend(uint64_t role) const {
    if (m_isLost) {
        const auto known = std::ranges::find(m_friends, role, &Records::FriendInfo::RoleId);
        return known == m_friends.end() ? nullptr : known->get();
    }
    const auto* known = FriendService()->CachedFriendsDic().Find(role);
    return known ? known->get() : nullptr;
}

std::string Contacts::NameOf(uint64_t role) const {
    const auto known = FindFriend(role);
    return known ? Hotfix::NameOf(*known) : "";
}

// ---- Wishes

void Contacts::Ask(uint64_t role, const std::string& name) {
    if (RelationTo(role) == Relation::Asks) return Answer(role, true);
    m_free.erase(role);
    const auto answer = [this, role, name](int32_t status) {
        if (status == 0) return;
        const bool isClosed = status == QELBase::Proto::RoleConfigFriendDisableAdd;
        isClosed ? Utils::ShowTips("friend_closed", ForToast(name)) : Utils::ShowTips("friend_fails");
        m_free.insert(role);
        onChanged.Raise();
        AskForSent();
    };
    FriendService()->SendFriendRequest(role, name, {this, answer});
    onChanged.Raise();
}

namespace {

void TellFailure(int32_t status) {
    if (status != 0) Utils::ShowTips("friend_fails");
}

}  // namespace

void Contacts::Answer(uint64_t role, bool accepts) {
    const auto answer = [this, role](int32_t status) {
        // The second of two clicks comes too late, which is no failure.
        if (RelationTo(role) == Relation::Asks) TellFailure(status);
    };
    FriendService()->AnswerFriendRequest(role, accepts, {this, answer});
}

void Contacts::Remove(uint64_t role) { FriendService()->DeleteFriend(role, &TellFailure); }

void Contacts::SetNote(uint64_t role, const std::string& note) {
    FriendService()->SetFriendNote(role, OneLine(note, LongestNote),
                                   [](int32_t status, const auto&) { TellFailure(status); });
}

void Contacts::Find(const std::string& part, std::function<void(const std::optional<Found>&)> show) {
    const auto answer = [this, question = ++m_questions, show = std::move(show)](
                            int32_t status, const std::shared_ptr<Records::QueryUserInfoResponse>& found) {
        if (question != m_questions) return;
        if (status != 0) return show(std::nullopt);
        show(found && found->UserInfos ? *found->UserInfos : Found());
    };
    FriendService()->QueryUserInfo(0, part, {this, answer});
}

void Contacts::SetOpenness(Openness openness) {
    m_openness = openness;
    m_hasChosen = m_isNewest = true;
    const auto service = FriendService();
    if (openness == Openness::AfterConsent) service->SetFriendPrivateVerify();
    if (openness == Openness::Everybody) service->SetFriendPrivateNoVerify();
    if (openness == Openness::Nobody) service->SetFriendPrivateRefuse();
    onChanged.Raise();
}

}  // namespace Hotfix
