// Handlers of the requests with which clients list, choose, create and change roles, the user's characters in
// the world.

#include <algorithm>

#include "outside/server/Limits.h"
#include "outside/server/Text.h"
#include "outside/server/world/Visit.h"

namespace outside::world {

namespace {

constexpr int NameRefused = 1038, TooManyRoles = 1148;
/// Longest name of a role, in characters. Clients tell their users the same limit.
constexpr size_t LongestName = 12;

std::string BytesOf(const nlohmann::json& list) {
    std::string bytes;
    for (const auto& byte : list) bytes += static_cast<char>(byte.get<int>());
    return bytes;
}

}  // namespace

bool Visit::CheckName(const std::string& name, const Answer& answer) const {
    const std::u32string letters = VisibleLetters(name);
    const auto isTakenIn = [&](const auto& all, const auto& isOther) {
        return std::ranges::any_of(all, [&](const auto& entry) {
            return isOther(entry.second) && VisibleLetters(entry.second.name) == letters;
        });
    };
    const bool isTaken =
        isTakenIn(m_town.roles, [&](const Role& role) { return role.account != m_account; }) ||
        isTakenIn(m_town.entities, [](const Entity& entity) { return !entity.role; });
    // Refuse names with invisible control characters, which can make a name look like another user's.
    const bool isFree =
        !isTaken && !letters.empty() && CountCharacters(name) <= LongestName && ToSingleLine(name) == name;
    proto::SCUerNameCheckRes refused;
    if (isTaken) refused.add_sensitive_words(name);
    if (!isFree) answer.SendMessage(refused, NameRefused);
    return isFree;
}

const Visit::Handlers Visit::RoleHandlers = {
    {"world_get_role_list",
     [](Visit& visit, const Json&, const Answer& answer) {
         proto::SCRoleListRes list;
         for (auto& [id, role] : visit.m_town.roles) {
             if (role.account != visit.m_account) continue;
             if (!visit.m_role) visit.SwitchRole(role);
             *list.add_arrplayerlist() = Town::DescribeRole(role, {}, {});
         }
         answer.SendMessage(list);
     }},
    {"world_check_role_name",
     [](Visit& visit, const Json& arguments, const Answer& answer) {
         if (visit.CheckName(TextOf(arguments.at(0)), answer)) answer.SendMessage(proto::SCUerNameCheckRes());
     }},
    // Arguments: the new role's name, `staticId`, `gender`, `faceMode`, `faces`, `equipment` and `surface`
    // (see Role).
    {"world_create_role",
     [](Visit& visit, const Json& arguments, const Answer& answer) {
         const std::string name = TextOf(arguments.at(0));
         if (!visit.CheckName(name, answer)) return;
         const auto isOwn = [&](const auto& entry) { return entry.second.account == visit.m_account; };
         if (std::ranges::count_if(visit.m_town.roles, isOwn) >= limits::Roles)
             return answer.SendStatus(TooManyRoles);
         Role& role = visit.m_town.AddRole(visit.m_account, name, arguments.at(2));
         try {
             role.staticId = arguments.at(1);
             role.faceMode = arguments.at(3);
             role.faces = BytesOf(arguments.at(4));
             role.equipment = TextOf(arguments.at(5));
             role.surface = TextOf(arguments.at(6));
             role.items = visit.m_town.startingItems;
             visit.m_town.SaveRoles();
         } catch (const std::exception&) {
             visit.m_town.roles.erase(role.id);
             throw;
         }
         visit.SwitchRole(role);
         proto::SCCreateRoleRes created;
         created.set_roleid(role.id);
         answer.SendMessage(created);
     }},
    // Takes the same arguments as world_create_role. An argument that is null changes nothing.
    {"world_change_role",
     [](Visit& visit, Role& own, const Json& arguments, const Answer& answer) {
         const Role before = own;
         const std::string name = arguments.at(0).is_null() ? before.name : TextOf(arguments.at(0));
         if (name != before.name && !visit.CheckName(name, answer)) return;
         try {
             own.name = name;
             if (arguments.at(1).is_number()) own.staticId = arguments.at(1);
             if (arguments.at(2).is_number()) own.gender = arguments.at(2);
             if (arguments.at(3).is_number()) own.faceMode = arguments.at(3);
             if (!arguments.at(4).empty()) own.faces = BytesOf(arguments.at(4));
             if (arguments.at(5).is_string()) own.equipment = TextOf(arguments.at(5));
             if (arguments.at(6).is_string()) own.surface = TextOf(arguments.at(6));
             visit.m_town.SaveRoles();
         } catch (const std::exception&) {
             own = before;
             throw;
         }
         answer.SendMessage(proto::SCMsgChangeRoleRes());
         if (own.name != before.name) visit.m_town.friendships.SendName(own);
         visit.SendLook();
     }},
    {"world_get_current_role_id",
     [](Visit&, Role& own, const Json&, const Answer& answer) { answer.SendText(std::to_string(own.id)); }},
    {"world_get_player_faces",
     [](Visit& visit, const Json& arguments, const Answer& answer) {
         const Role* role = visit.m_town.FindRole(arguments.at(0));
         if (!role) return answer.SendStatus(NotFound);
         proto::SCMsgPlayerFacesRes faces;
         Set(*faces.mutable_msgplayerid(), role->id, object::Player);
         faces.set_faces(role->faces);
         answer.SendMessage(faces);
     }},
};

}  // namespace outside::world
