#include "outside/server/world/Friendships.h"

#include "outside/server/Clock.h"
#include "outside/server/Json.h"
#include "outside/server/Text.h"
#include "outside/server/world/Visit.h"

namespace outside::world {

namespace {

enum FriendEvent { Replied = 1, Requests = 2, Friends = 3, NewName = 4, Presence = 5 };

Json ToJson(const Relations::Requests& requests) {
    Json list = Json::array();
    for (const auto& [id, request] : requests)
        list.push_back({{"id", id}, {"time", request.time}, {"status", static_cast<int>(request.status)}});
    return list;
}

Relations::Requests ReadRequests(const nlohmann::json& list) {
    Relations::Requests requests;
    for (const auto& json : list)
        requests[json.at("id")] = {json.at("time"),
                                   static_cast<proto::EnumApplyStatus>(json.at("status").get<int>())};
    return requests;
}

/// Sets the status of a request, unless it has already been answered.
void CloseRequest(Relations::Requests& requests, uint64_t other, proto::EnumApplyStatus status) {
    if (Relations::HasOpenRequest(requests, other)) requests[other].status = status;
}

void Befriend(Role& one, Role& other) {
    const Relations::Friend friendship{.since = UtcMilliseconds()};
    one.relations.friends[other.id] = friendship;
    other.relations.friends[one.id] = friendship;
}

/// If the list of friend requests is full, removes those that have been answered. Returns whether another one
/// fits into the list then.
bool EnsureCapacity(Relations::Requests& requests) {
    const auto isAnswered = [](const auto& entry) { return entry.second.status != proto::ApplyTodo; };
    if (requests.size() >= Friendships::MostRequests) std::erase_if(requests, isAnswered);
    return requests.size() < Friendships::MostRequests;
}

/// Converts a time as the server stores it to one as clients get it, in seconds since 1970.
uint64_t ToSeconds(uint64_t milliseconds) { return milliseconds / 1000; }

/// Fills in what all lists for clients say about another player: ids, name, portrait and gender.
template <typename Info>
void FillInfo(Info& info, const Town& town, const Role& role) {
    info.set_nroleid(role.id);
    info.set_nuserid(role.id);
    info.set_strusername(role.name);
    info.set_strheadicon(town.headIconOf(role));
    info.set_egender(static_cast<object::EnumGameObjectGender>(role.gender));
}

}  // namespace

// --- Saving and loading

bool Relations::HasOpenRequest(const Requests& requests, uint64_t other) {
    const auto found = requests.find(other);
    return found != requests.end() && found->second.status == proto::ApplyTodo;
}

Json Relations::ToJson() const {
    Json list = Json::array();
    for (const auto& [id, friendship] : friends)
        list.push_back({{"id", id}, {"note", friendship.note}, {"since", friendship.since}});
    return {{"friends", list},
            {"received", world::ToJson(received)},
            {"sent", world::ToJson(sent)},
            {"whoMayAsk", whoMayAsk}};
}

Relations Relations::FromJson(const nlohmann::json& json) {
    Relations relations;
    // Roles that were saved without relations have no friends yet.
    if (json.empty()) return relations;
    for (const auto& friendship : json.at("friends"))
        relations.friends[friendship.at("id")] = {friendship.at("note"), friendship.at("since")};
    relations.received = ReadRequests(json.at("received"));
    relations.sent = ReadRequests(json.at("sent"));
    relations.whoMayAsk = json.at("whoMayAsk");
    return relations;
}

void Relations::RestoreFromUser(uint64_t resident, uint64_t user, const Relations& usersRelations) {
    const auto friendship = usersRelations.friends.find(resident);
    if (friendship != usersRelations.friends.end()) friends[user] = {.since = friendship->second.since};
    // What the user has received, the resident has sent, and the other way round.
    const auto sentByResident = usersRelations.received.find(resident);
    if (sentByResident != usersRelations.received.end()) sent[user] = sentByResident->second;
    const auto sentByUser = usersRelations.sent.find(resident);
    if (sentByUser != usersRelations.sent.end()) received[user] = sentByUser->second;
}

/// Calls `change`, and saves all roles. If that fails, restores the relations of these two roles.
template <typename Change>
void Friendships::ChangeAndSave(Role& one, Role& other, Change&& change) {
    const Relations oldRelations = one.relations, othersOldRelations = other.relations;
    change();
    try {
        m_town.SaveRoles();
    } catch (const std::exception&) {
        one.relations = oldRelations;
        other.relations = othersOldRelations;
        throw;
    }
}

// --- Requests and friendships

/// Returns proto::Success, or the status for a role that can't have more friends.
int Friendships::CheckFriendLimit(const Role& one, const Role& other) const {
    if (one.relations.friends.size() >= MostFriends) return proto::FriendSrcListLimit;
    if (other.relations.friends.size() >= MostFriends) return proto::FriendDestListLimit;
    return proto::Success;
}

void Friendships::RequestFriendship(Role& sender, Role& receiver, const Answer& answer) {
    if (sender.relations.friends.contains(receiver.id)) return answer(proto::AlreadyFriends);
    // If the receiver has already sent a request, accept that one.
    const bool hasBeenAsked = Relations::HasOpenRequest(sender.relations.received, receiver.id);
    if (hasBeenAsked) {
        AnswerRequest(sender, receiver, /*accepts=*/true, answer);
        return;
    }

    const bool wantsNoFriends = receiver.IsResident() && m_town.BehaviourOf(receiver, "friend") == "closed";
    if (wantsNoFriends || receiver.relations.whoMayAsk == "refuse")
        return answer(proto::RoleConfigFriendDisableAdd);
    const bool acceptsAtOnce = receiver.relations.whoMayAsk == "no_verify";
    // If the receiver hasn't answered the sender's last request yet, that one stays open.
    const bool hasAskedBefore = Relations::HasOpenRequest(sender.relations.sent, receiver.id);
    if (hasAskedBefore && !acceptsAtOnce) return answer(proto::Success);

    const int limitStatus = CheckFriendLimit(sender, receiver);
    if (limitStatus != proto::Success) return answer(limitStatus);
    // If a list of requests is full, EnsureCapacity() removes the answered ones.
    const bool hasCapacity =
        EnsureCapacity(sender.relations.sent) && EnsureCapacity(receiver.relations.received);
    if (!hasCapacity) return answer(proto::FriendRequestListLimit);

    const Relations::Request request{UtcMilliseconds(),
                                     acceptsAtOnce ? proto::ApplyAutoAccept : proto::ApplyTodo};
    ChangeAndSave(sender, receiver, [&] {
        sender.relations.sent[receiver.id] = request;
        receiver.relations.received[sender.id] = request;
        if (acceptsAtOnce) Befriend(sender, receiver);
    });
    answer(proto::Success);
    if (acceptsAtOnce) {
        SendReply(sender, receiver, /*accepts=*/true);
        SendFriendList(sender);
        SendFriendList(receiver);
    } else {
        SendReceivedRequests(receiver);
    }
}

void Friendships::AnswerRequest(Role& receiver, Role& sender, bool accepts, const Answer& answer) {
    if (!Relations::HasOpenRequest(receiver.relations.received, sender.id))
        return answer(proto::FriendApplyNotExisted);
    if (accepts) {
        const int limitStatus = CheckFriendLimit(receiver, sender);
        if (limitStatus != proto::Success) return answer(limitStatus);
    }

    ChangeAndSave(receiver, sender, [&] {
        const auto status = accepts ? proto::ApplyAccept : proto::ApplyRefuse;
        CloseRequest(receiver.relations.received, sender.id, status);
        CloseRequest(sender.relations.sent, receiver.id, status);
        if (accepts) Befriend(receiver, sender);
    });
    answer(proto::Success);
    SendReply(sender, receiver, accepts);
    if (accepts) {
        SendFriendList(receiver);
        SendFriendList(sender);
    }
    SendReceivedRequests(receiver);
}

/// Ends a friendship. `answer` gets the result before the clients are told about the change.
void Friendships::End(Role& one, Role& other, const Answer& answer) {
    if (!one.relations.friends.contains(other.id)) return answer(proto::FriendNotExisted);
    ChangeAndSave(one, other, [&] {
        one.relations.friends.erase(other.id);
        other.relations.friends.erase(one.id);
    });
    answer(proto::Success);
    SendFriendList(one);
    SendFriendList(other);
}

void Friendships::SetNote(Role& role, uint64_t other, const std::string& note) {
    ChangeAndSave(role, role, [&] {
        role.relations.friends.at(other).note = FirstCharacters(ToSingleLine(note), LongestNote);
    });
}

void Friendships::SetWhoMayAsk(Role& role, const std::string& who) {
    ChangeAndSave(role, role, [&] { role.relations.whoMayAsk = who; });
}

// --- Lists and events for clients

proto::SCMsgFriendListRes Friendships::FriendsOf(const Role& role) const {
    proto::SCMsgFriendListRes response;
    // This creates the list, even if it stays empty.
    auto& list = *response.mutable_msglist();
    for (const auto& [id, friendship] : role.relations.friends) {
        const Role* other = m_town.FindRole(id);
        if (!other) continue;
        proto::MsgFriendInfo& info = *list.add_arrfriends();
        FillInfo(info, m_town, *other);
        info.set_strnote(friendship.note);
        info.set_bisonline(other->IsOnline());
        info.set_nagreetimestamp(ToSeconds(friendship.since));
    }
    return response;
}

proto::SCMsgFriendApplyListRes Friendships::ReceivedRequests(const Role& role) const {
    proto::SCMsgFriendApplyListRes response;
    // This creates the list, even if it stays empty.
    auto& list = *response.mutable_msglist();
    for (const auto& [id, request] : role.relations.received) {
        const Role* other = m_town.FindRole(id);
        const bool isOpen = other && request.status == proto::ApplyTodo;
        if (!isOpen) continue;
        proto::MsgFriendApplyInfo& info = *list.add_arrapplys();
        FillInfo(info, m_town, *other);
        info.set_nunixstamp(ToSeconds(request.time));
    }
    return response;
}

proto::SCMsgFriendApplyHistoryListRes Friendships::SentRequests(const Role& role) const {
    proto::SCMsgFriendApplyHistoryListRes list;
    for (const auto& [id, request] : role.relations.sent) {
        const Role* other = m_town.FindRole(id);
        if (!other) continue;
        proto::MsgFriendApplyHistoryInfo& info = *list.add_msglist();
        FillInfo(info, m_town, *other);
        info.set_nunixstamp(ToSeconds(request.time));
        info.set_msgstatus(request.status);
    }
    return list;
}

void Friendships::SendFriendList(const Role& role) const {
    if (role.visit) role.visit->SendSocialEvent("friend", Friends, FriendsOf(role));
}

void Friendships::SendReceivedRequests(const Role& role) const {
    if (role.visit) role.visit->SendSocialEvent("friend", Requests, ReceivedRequests(role));
}

/// Tells the sender of a friend request how `receiver` has answered it.
void Friendships::SendReply(const Role& sender, const Role& receiver, bool accepts) const {
    if (!sender.visit) return;
    proto::SCMsgFriendApplyResponseUpd reply;
    // In this event, the "apply" ids are those of the role that has answered.
    reply.set_napplyroleid(receiver.id);
    reply.set_napplyuserid(receiver.id);
    reply.set_baccept(accepts);
    sender.visit->SendSocialEvent("friend", Replied, reply);
}

void Friendships::SendPresence(const Role& role) const {
    proto::SCMsgRoleOnOrOffLineUpd presence;
    if (role.IsOnline())
        presence.add_arr_online_roleid(role.id);
    else
        presence.add_arr_offline_roleid(role.id);
    ForEachFriendOnline(role, [&](Visit& visit) { visit.SendSocialEvent("friend", Presence, presence); });
}

void Friendships::SendName(const Role& role) const {
    proto::SCMsgChgRoleNameNotifyUpd names;
    auto& info = *names.add_arr_infos();
    info.set_roleid(role.id);
    info.set_new_role_name(role.name);
    ForEachFriendOnline(role, [&](Visit& visit) { visit.SendSocialEvent("friend", NewName, names); });

    // The name is also shown in the lists of received friend requests. So update the list of each player who
    // hasn't answered a request from `role` yet.
    for (const auto& [id, request] : role.relations.sent) {
        const Role* other = m_town.FindRole(id);
        if (other && request.status == proto::ApplyTodo) SendReceivedRequests(*other);
    }
}

/// Calls `send` for the client of each friend who is online.
template <typename Send>
void Friendships::ForEachFriendOnline(const Role& role, Send&& send) const {
    for (const auto& [id, friendship] : role.relations.friends) {
        const Role* other = m_town.FindRole(id);
        if (other && other->visit) send(*other->visit);
    }
}

}  // namespace outside::world
