// What visits ask about friends. Friendships.h has the rules.

#include <algorithm>

#include "outside/server/Text.h"
#include "outside/server/world/Visit.h"

namespace outside::world {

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

void Visit::GetFriendRequests(const Json&, const Answer& answer) {
    if (NeedsRole(answer)) answer.Message(m_town.friendships.RequestsTo(*m_role));
}

void Visit::GetFriends(const Json&, const Answer& answer) {
    if (NeedsRole(answer)) answer.Message(m_town.friendships.FriendsOf(*m_role));
}

void Visit::GetSentRequests(const Json&, const Answer& answer) {
    if (NeedsRole(answer)) answer.Message(m_town.friendships.RequestsOf(*m_role));
}

/// Arguments: an id, and a part of a name. The nearest to what was asked come first.
void Visit::FindUsers(const Json& arguments, const Answer& answer) {
    constexpr size_t Most = 50;
    if (!NeedsRole(answer)) return;
    const uint64_t wanted = arguments.at(0);
    const std::wstring part = InSmallLetters(TextOf(arguments.at(1)));
    std::vector<const Role*> found;
    for (const auto& [id, role] : m_town.roles) {
        const bool fits =
            id == wanted || (!part.empty() && InSmallLetters(role.name).find(part) != part.npos);
        if (fits && &role != m_role) found.push_back(&role);
    }
    std::ranges::stable_sort(found, {}, [](const Role* role) { return role->name.size(); });
    proto::SCMsgQueryUserRes users;
    for (size_t i = 0; i < std::min(found.size(), Most); ++i) {
        proto::MsgQueryUserInfo& info = *users.add_arrinfos();
        info.set_nroleid(found[i]->id);
        info.set_nuserid(found[i]->id);
        info.set_strname(found[i]->name);
        info.set_strheadicon(m_town.headIconOf(*found[i]));
        info.set_egender(static_cast<object::EnumGameObjectGender>(found[i]->gender));
    }
    answer.Message(users);
}

void Visit::SetNote(const Json& arguments, const Answer& answer) {
    const uint64_t id = arguments.at(0);
    if (!NeedsRole(answer)) return;
    if (!m_role->relations.friends.contains(id)) return answer.Status(proto::FriendNotExisted);
    m_town.friendships.SetNote(*m_role, id, TextOf(arguments.at(1)));
    proto::SCMsgFriendSetNoteRes noted;
    noted.set_nfriendroleid(id);
    noted.set_strnote(m_role->relations.friends[id].note);
    answer.Message(noted);
    m_town.friendships.TellFriends(*m_role);
}

Role* Visit::FindOther(const Json& id, const Answer& answer) {
    if (!NeedsRole(answer)) return nullptr;
    Role* other = m_town.FindRole(id);
    if (other && other != m_role) return other;
    answer.Status(proto::RoleNotExisted);
    return nullptr;
}

void Visit::AskFriend(const Json& arguments, const Answer& answer) {
    if (Role* other = FindOther(arguments.at(0), answer))
        m_town.friendships.Ask(*m_role, *other, [&](int status) { answer.Status(status); });
}

void Visit::AnswerFriend(const Json& arguments, const Answer& answer) {
    const bool accepts = arguments.at(1).get<int>() != 0;
    if (Role* other = FindOther(arguments.at(0), answer))
        m_town.friendships.Reply(*m_role, *other, accepts, [&](int status) { answer.Status(status); });
}

void Visit::DeleteFriend(const Json& arguments, const Answer& answer) {
    if (Role* other = FindOther(arguments.at(0), answer))
        m_town.friendships.End(*m_role, *other, [&](int status) { answer.Status(status); });
}

template <int Setting>
void Visit::SetFriendSetting(const Json&, const Answer& answer) {
    constexpr const char* Settings[] = {"verify", "no_verify", "refuse"};
    if (!NeedsRole(answer)) return;
    m_town.friendships.SetWhoMayAsk(*m_role, Settings[Setting]);
    answer.Status(0);
}

void Visit::GetFriendSetting(const Json&, const Answer& answer) {
    if (NeedsRole(answer)) answer.Text(m_role->relations.whoMayAsk);
}

}  // namespace outside::world
