// Handlers of the requests with which clients list, choose, create and change roles, the user's characters in
// the world.

#include <algorithm>

#include "outside/server/Limits.h"
#include "outside/server/Text.h"
#include "outside/server/world/Visit.h"

namespace outside::world {

namespace {

constexpr int NameRefused = proto::NAME_CHECK_ERR, TooManyRoles = proto::CreateRoleLimit;
/// Longest name of a role, in characters. Clients tell their users the same limit.
constexpr size_t LongestName = 12;

/// Converts a list of numbers to bytes.
std::string BytesOf(const nlohmann::json& list) {
    std::string bytes;
    for (const auto& byte : list) bytes += static_cast<char>(byte.get<int>());
    return bytes;
}

/// Returns whether a resident, an object or a user with another account has a name with these letters.
/// `letters`: as VisibleLetters() returns them, so that names that look the same count as equal.
bool IsNameTaken(const Town& town, const std::u32string& letters, const std::string& account) {
    for (const auto& [id, role] : town.roles) {
        if (role.account != account && VisibleLetters(role.name) == letters) return true;
    }
    for (const auto& [id, entity] : town.entities) {
        const bool isObject = !entity.role;
        if (isObject && VisibleLetters(entity.name) == letters) return true;
    }
    return false;
}

}  // namespace

// --- The role that a client plays

/// Makes `role` the client's role, and gives up the earlier one. If another client plays `role`, this one
/// takes it over.
void Visit::SwitchRole(Role& role) {
    if (m_role != &role) ReleaseRole();
    const bool wasOnline = role.IsOnline();
    m_role = &role;
    role.visit = this;
    role.platform = m_isHeadset ? Role::Headset : Role::PhoneOrDesktop;
    // Portraits aren't saved with the roles.
    role.headIcon = m_town.headIconOf(role);
    if (!wasOnline) m_town.friendships.SendPresence(role);
}

/// Stops playing the current role, the user's character: hangs up, leaves the space and all channels, and
/// removes the objects that the role has placed.
void Visit::ReleaseRole() {
    HangUp();
    LeaveSpace();
    SetChannels({});
    Role* role = std::exchange(m_role, nullptr);
    // If another client has taken over the role, leave it and its objects alone.
    const bool playedRole = role && role->visit == this;
    if (!playedRole) return;

    role->visit = nullptr;
    for (const Entity& object : m_town.ObjectsPlacedBy(*role)) m_town.Remove(object.id);
    m_town.friendships.SendPresence(*role);
}

void Visit::SendLook() {
    m_role->headIcon = m_town.headIconOf(*m_role);
    SendOwnPlayer();
    if (const Entity* own = OwnEntity()) m_town.SendUpdate(*own);
}

/// Sends the client the current state of its own player, such as the look, the coins and the items. The
/// player needn't be in a space.
void Visit::SendOwnPlayer() {
    proto::SCMsgSelfChangeUpd changed;
    if (const Entity* own = OwnEntity())
        *changed.mutable_player() = Town::DescribeRole(*m_role, own->position, own->direction, own->seat);
    else
        *changed.mutable_player() = Town::DescribeRole(*m_role);
    SendEvent(SelfChange, changed);
}

// --- Requests about roles

/// Returns whether the client may give this name to its character. If the name is too long, has no visible
/// letters, or looks like someone else's, refuses the request and returns false.
bool Visit::CheckName(const std::string& name, const Answer& answer) const {
    const std::u32string letters = VisibleLetters(name);
    const bool isTaken = IsNameTaken(m_town, letters, m_account);
    // Control characters are invisible, and can make a name look like another user's.
    const bool hasControlCharacters = ToSingleLine(name) != name;
    const bool isAllowed = !letters.empty() && CountCharacters(name) <= LongestName && !hasControlCharacters;
    if (isAllowed && !isTaken) return true;

    proto::SCUerNameCheckRes refusal;
    // The list has the words for which the name is refused: here, the whole name.
    if (isTaken) refusal.add_sensitive_words(name);
    answer.SendMessage(refusal, NameRefused);
    return false;
}

/// Sends all roles of the account. If the client hasn't chosen a role yet, it now plays the first one.
void Visit::SendOwnRoles(const Json&, const Answer& answer) {
    proto::SCRoleListRes list;
    for (auto& [id, role] : m_town.roles) {
        if (role.account != m_account) continue;
        if (!m_role) SwitchRole(role);
        *list.add_arrplayerlist() = Town::DescribeRole(role);
    }
    answer.SendMessage(list);
}

/// Arguments: the new role's name, `staticId`, `gender`, `faceMode`, `faces`, `equipment` and `surface` (see
/// Role).
void Visit::CreateRole(const Json& arguments, const Answer& answer) {
    const std::string name = TextOf(arguments.at(0));
    if (!CheckName(name, answer)) return;
    const auto isOwn = [&](const auto& entry) { return entry.second.account == m_account; };
    if (std::ranges::count_if(m_town.roles, isOwn) >= limits::Roles) return answer.SendStatus(TooManyRoles);

    Role& role = m_town.AddRole(m_account, name, arguments.at(2));
    try {
        role.staticId = arguments.at(1);
        role.faceMode = arguments.at(3);
        role.faces = BytesOf(arguments.at(4));
        role.equipment = TextOf(arguments.at(5));
        role.surface = TextOf(arguments.at(6));
        role.items = m_town.startingItems;
        m_town.SaveRoles();
    } catch (const std::exception&) {
        // An argument is invalid, or the role can't be saved.
        m_town.roles.erase(role.id);
        throw;
    }
    SwitchRole(role);
    proto::SCCreateRoleRes created;
    created.set_roleid(role.id);
    answer.SendMessage(created);
}

/// Takes the same arguments as CreateRole(). An argument that is null changes nothing.
void Visit::ChangeRole(Role& own, const Json& arguments, const Answer& answer) {
    const Role before = own;
    const std::string name = arguments.at(0).is_null() ? before.name : TextOf(arguments.at(0));
    // A name that the role already has stays valid, even if it would be refused now.
    const bool isNewName = name != before.name;
    if (isNewName && !CheckName(name, answer)) return;

    try {
        own.name = name;
        if (arguments.at(1).is_number()) own.staticId = arguments.at(1);
        if (arguments.at(2).is_number()) own.gender = arguments.at(2);
        if (arguments.at(3).is_number()) own.faceMode = arguments.at(3);
        if (!arguments.at(4).empty()) own.faces = BytesOf(arguments.at(4));
        if (arguments.at(5).is_string()) own.equipment = TextOf(arguments.at(5));
        if (arguments.at(6).is_string()) own.surface = TextOf(arguments.at(6));
        m_town.SaveRoles();
    } catch (const std::exception&) {
        // An argument is invalid, or the role can't be saved.
        own = before;
        throw;
    }
    answer.SendMessage(proto::SCMsgChangeRoleRes());
    if (isNewName) m_town.friendships.SendName(own);
    SendLook();
}

const Visit::Handlers Visit::RoleHandlers = {
    {"world_get_role_list", &Visit::SendOwnRoles},
    {"world_check_role_name",
     [](Visit& visit, const Json& arguments, const Answer& answer) {
         const bool isFree = visit.CheckName(TextOf(arguments.at(0)), answer);
         if (isFree) answer.SendMessage(proto::SCUerNameCheckRes());
     }},
    {"world_create_role", &Visit::CreateRole},
    {"world_change_role", &Visit::ChangeRole},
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
