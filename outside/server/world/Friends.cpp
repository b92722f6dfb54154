// Handlers of the requests about friends. Friendships.h has the rules.

#include <algorithm>

#include "outside/server/Text.h"
#include "outside/server/world/Visit.h"

namespace outside::world {

/// Returns the handler of a request that sets who may send friend requests to the user. `whom` is one of the
/// values of Relations::whoMayAsk.
Visit::Handler Visit::WhoMayAskHandler(const char* whom) {
    return [whom](Visit& visit, Role& own, const Json&, const Answer& answer) {
        visit.m_town.friendships.SetWhoMayAsk(own, whom);
        answer.SendStatus(proto::Success);
    };
}

/// Arguments: a role id, and a part of a name. Lists the player with this id, and all players whose names
/// contain this part. Shorter names come first, since they are closer to what the user has typed.
void Visit::FindUsers(Role& own, const Json& arguments, const Answer& answer) {
    const uint64_t wantedId = arguments.at(0);
    const std::u32string wantedPart = ToLowerCase(TextOf(arguments.at(1)));
    std::vector<const Role*> found;
    for (const auto& [id, role] : m_town.roles) {
        if (&role == &own) continue;
        const bool hasPart =
            !wantedPart.empty() && ToLowerCase(role.name).find(wantedPart) != wantedPart.npos;
        if (id == wantedId || hasPart) found.push_back(&role);
    }
    std::ranges::stable_sort(found, {}, [](const Role* role) { return role->name.size(); });
    constexpr size_t Most = 50;
    if (found.size() > Most) found.resize(Most);

    proto::SCMsgQueryUserRes users;
    for (const Role* role : found) {
        proto::MsgQueryUserInfo& info = *users.add_arrinfos();
        info.set_nroleid(role->id);
        info.set_nuserid(role->id);
        info.set_strname(role->name);
        info.set_strheadicon(m_town.headIconOf(*role));
        info.set_egender(static_cast<object::EnumGameObjectGender>(role->gender));
    }
    answer.SendMessage(users);
}

const Visit::Handlers Visit::FriendHandlers = {
    {"world_get_received_friend_requests",
     [](Visit& visit, Role& own, const Json&, const Answer& answer) {
         answer.SendMessage(visit.m_town.friendships.ReceivedRequests(own));
     }},
    {"world_get_friend_list",
     [](Visit& visit, Role& own, const Json&, const Answer& answer) {
         answer.SendMessage(visit.m_town.friendships.FriendsOf(own));
     }},
    {"world_get_send_out_friend_requests_history",
     [](Visit& visit, Role& own, const Json&, const Answer& answer) {
         answer.SendMessage(visit.m_town.friendships.SentRequests(own));
     }},
    {"world_query_user_info", &Visit::FindUsers},
    {"world_set_friend_note",
     [](Visit& visit, Role& own, const Json& arguments, const Answer& answer) {
         const uint64_t id = arguments.at(0);
         if (!own.relations.friends.contains(id)) return answer.SendStatus(proto::FriendNotExisted);
         visit.m_town.friendships.SetNote(own, id, TextOf(arguments.at(1)));
         // SetNote() may have shortened the note.
         proto::SCMsgFriendSetNoteRes response;
         response.set_nfriendroleid(id);
         response.set_strnote(own.relations.friends[id].note);
         answer.SendMessage(response);
         visit.m_town.friendships.SendFriendList(own);
     }},
    {"world_send_friend_request",
     [](Visit& visit, Role& own, const Json& arguments, const Answer& answer) {
         Role* other = visit.FindOtherRoleOrRefuse(arguments.at(0), answer);
         if (!other) return;
         const auto sendStatus = [&](int status) { answer.SendStatus(status); };
         visit.m_town.friendships.RequestFriendship(own, *other, sendStatus);
     }},
    {"world_answer_friend_request",
     [](Visit& visit, Role& own, const Json& arguments, const Answer& answer) {
         const bool accepts = arguments.at(1).get<int>() != 0;
         Role* other = visit.FindOtherRoleOrRefuse(arguments.at(0), answer);
         if (!other) return;
         const auto sendStatus = [&](int status) { answer.SendStatus(status); };
         visit.m_town.friendships.AnswerRequest(own, *other, accepts, sendStatus);
     }},
    {"world_delete_friend",
     [](Visit& visit, Role& own, const Json& arguments, const Answer& answer) {
         Role* other = visit.FindOtherRoleOrRefuse(arguments.at(0), answer);
         if (!other) return;
         const auto sendStatus = [&](int status) { answer.SendStatus(status); };
         visit.m_town.friendships.End(own, *other, sendStatus);
     }},
    {"world_set_friend_private_verify", WhoMayAskHandler("verify")},
    {"world_set_friend_private_no_verify", WhoMayAskHandler("no_verify")},
    {"world_set_friend_private_refuse", WhoMayAskHandler("refuse")},
    {"world_get_current_friend_private_setting",
     [](Visit&, Role& own, const Json&, const Answer& answer) { answer.SendText(own.relations.whoMayAsk); }},
};

/// Returns the role with this id. If there's none, or if it's the client's own role, refuses the request and
/// returns null.
Role* Visit::FindOtherRoleOrRefuse(const Json& id, const Answer& answer) {
    Role* other = m_town.FindRole(id);
    if (other && other != m_role) return other;
    answer.SendStatus(proto::RoleNotExisted);
    return nullptr;
}

}  // namespace outside::world
