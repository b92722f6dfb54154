// Handlers of the requests about friends. Friendships.h has the rules.

#include <algorithm>

#include "outside/server/Text.h"
#include "outside/server/world/Visit.h"

namespace outside::world {

Visit::Handler Visit::WhoMayAskHandler(const char* whom) {
    return [whom](Visit& visit, Role& own, const Json&, const Answer& answer) {
        visit.m_town.friendships.SetWhoMayAsk(own, whom);
        answer.SendStatus(0);
    };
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
    // Arguments: a role id, and a part of a name. Lists the player with this id, and all players whose names
    // contain this part. Shorter names come first, since they are closer to what the user has typed.
    {"world_query_user_info",
     [](Visit& visit, Role& own, const Json& arguments, const Answer& answer) {
         constexpr size_t Most = 50;
         const uint64_t wanted = arguments.at(0);
         const std::u32string part = ToLowerCase(TextOf(arguments.at(1)));
         std::vector<const Role*> found;
         for (const auto& [id, role] : visit.m_town.roles) {
             const bool fits =
                 id == wanted || (!part.empty() && ToLowerCase(role.name).find(part) != part.npos);
             if (fits && &role != &own) found.push_back(&role);
         }
         std::ranges::stable_sort(found, {}, [](const Role* role) { return role->name.size(); });
         proto::SCMsgQueryUserRes users;
         for (size_t i = 0; i < std::min(found.size(), Most); ++i) {
             proto::MsgQueryUserInfo& info = *users.add_arrinfos();
             info.set_nroleid(found[i]->id);
             info.set_nuserid(found[i]->id);
             info.set_strname(found[i]->name);
             info.set_strheadicon(visit.m_town.headIconOf(*found[i]));
             info.set_egender(static_cast<object::EnumGameObjectGender>(found[i]->gender));
         }
         answer.SendMessage(users);
     }},
    {"world_set_friend_note",
     [](Visit& visit, Role& own, const Json& arguments, const Answer& answer) {
         const uint64_t id = arguments.at(0);
         if (!own.relations.friends.contains(id)) return answer.SendStatus(proto::FriendNotExisted);
         visit.m_town.friendships.SetNote(own, id, TextOf(arguments.at(1)));
         proto::SCMsgFriendSetNoteRes noted;
         noted.set_nfriendroleid(id);
         noted.set_strnote(own.relations.friends[id].note);
         answer.SendMessage(noted);
         visit.m_town.friendships.SendFriendList(own);
     }},
    {"world_send_friend_request",
     [](Visit& visit, Role& own, const Json& arguments, const Answer& answer) {
         if (Role* other = visit.FindOtherRole(arguments.at(0), answer))
             visit.m_town.friendships.RequestFriendship(own, *other,
                                                        [&](int status) { answer.SendStatus(status); });
     }},
    {"world_answer_friend_request",
     [](Visit& visit, Role& own, const Json& arguments, const Answer& answer) {
         const bool accepts = arguments.at(1).get<int>() != 0;
         if (Role* other = visit.FindOtherRole(arguments.at(0), answer))
             visit.m_town.friendships.AnswerRequest(own, *other, accepts,
                                                    [&](int status) { answer.SendStatus(status); });
     }},
    {"world_delete_friend",
     [](Visit& visit, Role& own, const Json& arguments, const Answer& answer) {
         if (Role* other = visit.FindOtherRole(arguments.at(0), answer))
             visit.m_town.friendships.End(own, *other, [&](int status) { answer.SendStatus(status); });
     }},
    {"world_set_friend_private_verify", WhoMayAskHandler("verify")},
    {"world_set_friend_private_no_verify", WhoMayAskHandler("no_verify")},
    {"world_set_friend_private_refuse", WhoMayAskHandler("refuse")},
    {"world_get_current_friend_private_setting",
     [](Visit&, Role& own, const Json&, const Answer& answer) { answer.SendText(own.relations.whoMayAsk); }},
};

Role* Visit::FindOtherRole(const Json& id, const Answer& answer) {
    Role* other = m_town.FindRole(id);
    if (other && other != m_role) return other;
    answer.SendStatus(proto::RoleNotExisted);
    return nullptr;
}

}  // namespace outside::world
