// Friends. The residents are good company: they accept everybody.

#include "outside/server/world/Visit.h"

namespace outside::world {

namespace {

enum FriendEvent { RequestAnswered = 1, Requests = 2, Friends = 3 };

constexpr int RefusesFriends = 1245;
constexpr const char* FriendSettings[] = {"verify", "no_verify", "refuse"};

proto::SCMsgFriendListRes FriendsOf(Town& town, const Role& role) {
    proto::SCMsgFriendListRes list;
    list.mutable_msglist();
    for (const auto& [id, note] : role.friends) {
        const Role* other = town.FindRole(id);
        if (!other) continue;
        proto::MsgFriendInfo& info = *list.mutable_msglist()->add_arrfriends();
        info.set_nroleid(id);
        info.set_nuserid(id);
        info.set_strusername(other->name);
        info.set_strnote(note);
        info.set_bisonline(other->visit || other->account.empty());
        info.set_egender(static_cast<object::EnumGameObjectGender>(other->gender));
    }
    return list;
}

proto::SCMsgFriendApplyListRes RequestsTo(Town& town, const Role& role) {
    proto::SCMsgFriendApplyListRes list;
    list.mutable_msglist();
    for (const uint64_t id : role.asked) {
        const Role* other = town.FindRole(id);
        if (!other) continue;
        proto::MsgFriendApplyInfo& info = *list.mutable_msglist()->add_arrapplys();
        info.set_nroleid(id);
        info.set_nuserid(id);
        info.set_strusername(other->name);
        info.set_nunixstamp(Now() / 1000);
    }
    return list;
}

}  // namespace

void Visit::AddFriendHandlers(std::map<std::string, Handler>& handlers) {
    handlers.insert({
        {"world_get_received_friend_requests", &Visit::GetFriendRequests},
        {"world_get_friend_list", &Visit::GetFriends},
        {"world_get_send_out_friend_requests_history", &Visit::GetSentRequests},
        {"world_query_user_info", &Visit::FindUsers},
        {"world_set_friend_note", &Visit::SetNote},
        {"world_answer_friend_request", &Visit::AnswerFriend},
        {"world_send_friend_request", &Visit::AskFriend},
        {"world_delete_friend", &Visit::DeleteFriend},
        {"world_set_friend_private_verify", &Visit::SetFriendSetting<0>},
        {"world_set_friend_private_no_verify", &Visit::SetFriendSetting<1>},
        {"world_set_friend_private_refuse", &Visit::SetFriendSetting<2>},
        {"world_get_current_friend_private_setting", &Visit::GetFriendSetting},
    });
}

void Visit::PushFriends(Role& role) {
    if (role.visit) role.visit->Social("friend", Friends, FriendsOf(m_town, role));
}

void Visit::PushRequests(Role& role) {
    if (role.visit) role.visit->Social("friend", Requests, RequestsTo(m_town, role));
}

void Visit::GetFriendRequests(const Json&, const Answer& answer) {
    if (NeedsRole(answer)) answer.Message(RequestsTo(m_town, *m_role));
}

void Visit::GetFriends(const Json&, const Answer& answer) {
    if (NeedsRole(answer)) answer.Message(FriendsOf(m_town, *m_role));
}

void Visit::GetSentRequests(const Json&, const Answer& answer) {
    if (!NeedsRole(answer)) return;
    proto::SCMsgFriendApplyHistoryListRes list;
    for (const uint64_t id : m_role->sent) {
        const Role* other = m_town.FindRole(id);
        proto::MsgFriendApplyHistoryInfo& info = *list.add_msglist();
        info.set_nroleid(id);
        info.set_strusername(other ? other->name : "");
        info.set_nunixstamp(Now() / 1000);
        info.set_msgstatus(m_role->friends.contains(id) ? proto::ApplyAccept : proto::ApplyTodo);
    }
    answer.Message(list);
}

void Visit::FindUsers(const Json& arguments, const Answer& answer) {
    const uint64_t wanted = arguments.at(0);
    const std::string part = TextOf(arguments.at(1));
    proto::SCMsgQueryUserRes found;
    for (const auto& [id, role] : m_town.roles) {
        if (id != wanted && (part.empty() || role.name.find(part) == std::string::npos)) continue;
        proto::MsgQueryUserInfo& info = *found.add_arrinfos();
        info.set_nroleid(id);
        info.set_nuserid(id);
        info.set_strname(role.name);
    }
    answer.Message(found);
}

void Visit::SetNote(const Json& arguments, const Answer& answer) {
    const uint64_t id = arguments.at(0);
    if (!NeedsRole(answer)) return;
    if (!m_role->friends.contains(id)) return answer.Status(NotFound);
    m_role->friends[id] = TextOf(arguments.at(1));
    proto::SCMsgFriendSetNoteRes noted;
    noted.set_nfriendroleid(id);
    noted.set_strnote(m_role->friends[id]);
    answer.Message(noted);
    PushFriends(*m_role);
}

void Visit::Befriend(Role& one, Role& other) {
    one.friends.try_emplace(other.id);
    other.friends.try_emplace(one.id);
    one.asked.erase(other.id);
    other.asked.erase(one.id);
    PushFriends(one);
    PushFriends(other);
}

void Visit::AskFriend(const Json& arguments, const Answer& answer) {
    Role* other = m_town.FindRole(arguments.at(0));
    if (!NeedsRole(answer)) return;
    if (!other || other == m_role) return answer.Status(NotFound);
    if (other->friendSetting == "refuse") return answer.Status(RefusesFriends);
    m_role->sent.insert(other->id);
    answer.Status(0);
    if (other->account.empty() || other->friendSetting == "no_verify") return Befriend(*m_role, *other);
    other->asked.insert(m_role->id);
    PushRequests(*other);
}

void Visit::AnswerFriend(const Json& arguments, const Answer& answer) {
    Role* other = m_town.FindRole(arguments.at(0));
    if (!NeedsRole(answer)) return;
    if (!other || !m_role->asked.erase(other->id)) return answer.Status(NotFound);
    const bool accepts = arguments.at(1).get<int>() != 0;
    answer.Status(0);
    if (other->visit) {
        proto::SCMsgFriendApplyResponseUpd response;
        response.set_napplyroleid(m_role->id);
        response.set_napplyuserid(m_role->id);
        response.set_baccept(accepts);
        other->visit->Social("friend", RequestAnswered, response);
    }
    if (accepts) Befriend(*m_role, *other);
    PushRequests(*m_role);
}

void Visit::DeleteFriend(const Json& arguments, const Answer& answer) {
    Role* other = m_town.FindRole(arguments.at(0));
    if (!NeedsRole(answer)) return;
    if (!other || !m_role->friends.erase(other->id)) return answer.Status(NotFound);
    other->friends.erase(m_role->id);
    answer.Status(0);
    PushFriends(*m_role);
    PushFriends(*other);
}

template <int Setting>
void Visit::SetFriendSetting(const Json&, const Answer& answer) {
    if (!NeedsRole(answer)) return;
    m_role->friendSetting = FriendSettings[Setting];
    answer.Status(0);
}

void Visit::GetFriendSetting(const Json&, const Answer& answer) {
    if (NeedsRole(answer)) answer.Text(m_role->friendSetting);
}

}  // namespace outside::world
