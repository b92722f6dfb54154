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
    const uint64_t now = UtcMilliseconds();
    one.relations.friends[other.id] = other.relations.friends[one.id] = {"", now};
}

bool EnsureCapacity(Relations::Requests& requests) {
    if (requests.size() >= Friendships::MostRequests)
        std::erase_if(requests, [](const auto& entry) { return entry.second.status != proto::ApplyTodo; });
    return requests.size() < Friendships::MostRequests;
}

/// Fills in what all lists for clients say about another player: ids, name, portrait and gender. Returns
/// `info`.
template <typename Info>
Info& FillInfo(Info& info, const Town& town, const Role& role) {
    info.set_nroleid(role.id);
    info.set_nuserid(role.id);
    info.set_strusername(role.name);
    info.set_strheadicon(town.headIconOf(role));
    info.set_egender(static_cast<object::EnumGameObjectGender>(role.gender));
    return info;
}

}  // namespace

// --- Saving and loading

bool Relations::HasOpenRequest(const Requests& requests, uint64_t other) {
    const auto found = requests.find(other);
    return found != requests.end() && found->second.status == proto::ApplyTodo;
}

Json Relations::ToJson() const {
    Json list = Json::array();
    for (const auto& [id, one] : friends)
        list.push_back({{"id", id}, {"note", one.note}, {"since", one.since}});
    return {{"friends", list},
            {"received", world::ToJson(received)},
            {"sent", world::ToJson(sent)},
            {"whoMayAsk", whoMayAsk}};
}

Relations Relations::FromJson(const nlohmann::json& json) {
    Relations relations;
    if (json.empty()) return relations;
    for (const auto& one : json.at("friends"))
        relations.friends[one.at("id")] = {one.at("note"), one.at("since")};
    relations.received = ReadRequests(json.at("received"));
    relations.sent = ReadRequests(json.at("sent"));
    relations.whoMayAsk = json.at("whoMayAsk");
    return relations;
}

void Relations::Mirror(uint64_t own, uint64_t other, const Relations& theirs) {
    if (const auto found = theirs.friends.find(own); found != theirs.friends.end())
        friends[other] = {"", found->second.since};
    if (const auto found = theirs.received.find(own); found != theirs.received.end())
        sent[other] = found->second;
    if (const auto found = theirs.sent.find(own); found != theirs.sent.end()) received[other] = found->second;
}

template <typename Change>
void Friendships::ChangeAndSave(Role& one, Role& other, Change&& change) {
    const Relations before = one.relations, others = other.relations;
    change();
    try {
        m_town.SaveRoles();
    } catch (const std::exception&) {
        one.relations = before;
        other.relations = others;
        throw;
    }
}

// --- Requests and friendships

int Friendships::CheckFriendLimit(const Role& one, const Role& other) const {
    if (one.relations.friends.size() >= MostFriends) return proto::FriendSrcListLimit;
    return other.relations.friends.size() >= MostFriends ? proto::FriendDestListLimit : 0;
}

void Friendships::RequestFriendship(Role& from, Role& to, const Answer& answer) {
    if (from.relations.friends.contains(to.id)) return answer(proto::AlreadyFriends);
    if (Relations::HasOpenRequest(from.relations.received, to.id))
        return AnswerRequest(from, to, true, answer);
    const bool isClosed = to.IsResident() && m_town.BehaviourOf(to, "friend") == "closed";
    const std::string who = isClosed ? "refuse" : to.relations.whoMayAsk;
    if (who == "refuse") return answer(proto::RoleConfigFriendDisableAdd);
    const bool atOnce = who == "no_verify";
    if (!atOnce && Relations::HasOpenRequest(from.relations.sent, to.id)) return answer(0);
    if (const int full = CheckFriendLimit(from, to)) return answer(full);
    if (!EnsureCapacity(from.relations.sent) || !EnsureCapacity(to.relations.received))
        return answer(proto::FriendRequestListLimit);

    const Relations::Request request{UtcMilliseconds(), atOnce ? proto::ApplyAutoAccept : proto::ApplyTodo};
    ChangeAndSave(from, to, [&] {
        from.relations.sent[to.id] = to.relations.received[from.id] = request;
        if (atOnce) Befriend(from, to);
    });
    answer(0);
    if (!atOnce) return SendRequestList(to);
    SendReply(from, to, true);
    SendFriendList(from);
    SendFriendList(to);
}

void Friendships::AnswerRequest(Role& from, Role& to, bool accepts, const Answer& answer) {
    if (!Relations::HasOpenRequest(from.relations.received, to.id))
        return answer(proto::FriendApplyNotExisted);
    if (const int full = accepts ? CheckFriendLimit(from, to) : 0) return answer(full);
    ChangeAndSave(from, to, [&] {
        const auto status = accepts ? proto::ApplyAccept : proto::ApplyRefuse;
        CloseRequest(from.relations.received, to.id, status);
        CloseRequest(to.relations.sent, from.id, status);
        if (accepts) Befriend(from, to);
    });
    answer(0);
    SendReply(to, from, accepts);
    if (accepts) {
        SendFriendList(from);
        SendFriendList(to);
    }
    SendRequestList(from);
}

void Friendships::End(Role& one, Role& other, const Answer& answer) {
    if (!one.relations.friends.contains(other.id)) return answer(proto::FriendNotExisted);
    ChangeAndSave(one, other, [&] {
        one.relations.friends.erase(other.id);
        other.relations.friends.erase(one.id);
    });
    answer(0);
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
    proto::SCMsgFriendListRes list;
    list.mutable_msglist();
    for (const auto& [id, known] : role.relations.friends) {
        const Role* other = m_town.FindRole(id);
        if (!other) continue;
        proto::MsgFriendInfo& info = FillInfo(*list.mutable_msglist()->add_arrfriends(), m_town, *other);
        info.set_strnote(known.note);
        info.set_bisonline(other->IsOnline());
        info.set_nagreetimestamp(known.since / 1000);
    }
    return list;
}

proto::SCMsgFriendApplyListRes Friendships::ReceivedRequests(const Role& role) const {
    proto::SCMsgFriendApplyListRes list;
    list.mutable_msglist();
    for (const auto& [id, request] : role.relations.received) {
        const Role* other = m_town.FindRole(id);
        if (other && request.status == proto::ApplyTodo)
            FillInfo(*list.mutable_msglist()->add_arrapplys(), m_town, *other)
                .set_nunixstamp(request.time / 1000);
    }
    return list;
}

proto::SCMsgFriendApplyHistoryListRes Friendships::SentRequests(const Role& role) const {
    proto::SCMsgFriendApplyHistoryListRes list;
    for (const auto& [id, request] : role.relations.sent) {
        const Role* other = m_town.FindRole(id);
        if (!other) continue;
        proto::MsgFriendApplyHistoryInfo& info = FillInfo(*list.add_msglist(), m_town, *other);
        info.set_nunixstamp(request.time / 1000);
        info.set_msgstatus(request.status);
    }
    return list;
}

void Friendships::SendFriendList(const Role& role) const {
    if (role.visit) role.visit->SendSocialEvent("friend", Friends, FriendsOf(role));
}

void Friendships::SendRequestList(const Role& role) const {
    if (role.visit) role.visit->SendSocialEvent("friend", Requests, ReceivedRequests(role));
}

void Friendships::SendReply(const Role& to, const Role& from, bool accepts) const {
    if (!to.visit) return;
    proto::SCMsgFriendApplyResponseUpd reply;
    reply.set_napplyroleid(from.id);
    reply.set_napplyuserid(from.id);
    reply.set_baccept(accepts);
    to.visit->SendSocialEvent("friend", Replied, reply);
}

void Friendships::SendPresence(const Role& role) const {
    proto::SCMsgRoleOnOrOffLineUpd presence;
    role.IsOnline() ? presence.add_arr_online_roleid(role.id) : presence.add_arr_offline_roleid(role.id);
    EachFriend(role, [&](Visit& visit) { visit.SendSocialEvent("friend", Presence, presence); });
}

void Friendships::SendName(const Role& role) const {
    proto::SCMsgChgRoleNameNotifyUpd names;
    names.add_arr_infos()->set_roleid(role.id);
    names.mutable_arr_infos(0)->set_new_role_name(role.name);
    EachFriend(role, [&](Visit& visit) { visit.SendSocialEvent("friend", NewName, names); });
    // The name is also shown in the lists of received friend requests. So update the list of each player who
    // hasn't answered a request from `role` yet.
    for (const auto& [id, request] : role.relations.sent) {
        const Role* other = m_town.FindRole(id);
        if (other && request.status == proto::ApplyTodo) SendRequestList(*other);
    }
}

template <typename Send>
void Friendships::EachFriend(const Role& role, Send&& send) const {
    for (const auto& [id, known] : role.relations.friends) {
        const Role* other = m_town.FindRole(id);
        if (other && other->visit) send(*other->visit);
    }
}

}  // namespace outside::world
