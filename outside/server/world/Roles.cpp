// How visits choose, make and change their roles.

#include <algorithm>

#include "outside/server/Text.h"
#include "outside/server/world/Visit.h"

namespace outside::world {

namespace {

constexpr int NameRefused = 1038;
/// As clients tell their users.
constexpr size_t LongestName = 12;

std::string BytesOf(const nlohmann::json& list) {
    std::string bytes;
    for (const auto& byte : list) bytes += static_cast<char>(byte.get<int>());
    return bytes;
}

}  // namespace

void Visit::GetRoles(const Json&, const Answer& answer) {
    proto::SCRoleListRes list;
    for (auto& [id, role] : m_town.roles) {
        if (role.account != m_account) continue;
        if (!m_role) Play(role);
        *list.add_arrplayerlist() = Town::DescribeRole(role, {}, {});
    }
    answer.Message(list);
}

void Visit::CheckName(const Json& arguments, const Answer& answer) {
    if (NeedsFreeName(TextOf(arguments.at(0)), answer)) answer.Message(proto::SCUerNameCheckRes());
}

bool Visit::NeedsFreeName(const std::string& name, const Answer& answer) const {
    const std::wstring letters = VisibleLetters(name);
    const auto isTakenIn = [&](const auto& all, const auto& isOther) {
        return std::ranges::any_of(all, [&](const auto& entry) {
            return isOther(entry.second) && VisibleLetters(entry.second.name) == letters;
        });
    };
    const bool isTaken =
        isTakenIn(m_town.roles, [&](const Role& role) { return role.account != m_account; }) ||
        isTakenIn(m_town.beings, [](const Being& being) { return !being.role; });
    // What hides in a name may turn it into that of somebody else.
    const bool isFree =
        !isTaken && !letters.empty() && CountLetters(name) <= LongestName && OnOneLine(name) == name;
    proto::SCUerNameCheckRes refused;
    if (isTaken) refused.add_sensitive_words(name);
    if (!isFree) answer.Message(refused, NameRefused);
    return isFree;
}

/// Arguments: name, static id, gender, face model, faces, equipment, surface.
void Visit::CreateRole(const Json& arguments, const Answer& answer) {
    const std::string name = TextOf(arguments.at(0));
    if (!NeedsFreeName(name, answer)) return;
    Role& role = m_town.AddRole(m_account, name, arguments.at(2));
    try {
        role.staticId = arguments.at(1);
        role.faceMode = arguments.at(3);
        role.faces = BytesOf(arguments.at(4));
        role.equipment = TextOf(arguments.at(5));
        role.surface = TextOf(arguments.at(6));
        role.items = m_town.welcome;
        m_town.KeepRoles();
    } catch (const std::exception&) {
        m_town.roles.erase(role.id);
        throw;
    }
    Play(role);
    proto::SCCreateRoleRes created;
    created.set_roleid(role.id);
    answer.Message(created);
}

/// The same arguments; what is null stays.
void Visit::ChangeRole(const Json& arguments, const Answer& answer) {
    if (!NeedsRole(answer)) return;
    const Role before = *m_role;
    const std::string name = arguments.at(0).is_null() ? before.name : TextOf(arguments.at(0));
    if (name != before.name && !NeedsFreeName(name, answer)) return;
    try {
        m_role->name = name;
        if (arguments.at(1).is_number()) m_role->staticId = arguments.at(1);
        if (arguments.at(2).is_number()) m_role->gender = arguments.at(2);
        if (arguments.at(3).is_number()) m_role->faceMode = arguments.at(3);
        if (!arguments.at(4).empty()) m_role->faces = BytesOf(arguments.at(4));
        if (arguments.at(5).is_string()) m_role->equipment = arguments.at(5);
        if (arguments.at(6).is_string()) m_role->surface = arguments.at(6);
        m_town.KeepRoles();
    } catch (const std::exception&) {
        *m_role = before;
        throw;
    }
    answer.Message(proto::SCMsgChangeRoleRes());
    if (m_role->name != before.name) m_town.friendships.TellName(*m_role);
    TellHowItLooks();
}

void Visit::CurrentRole(const Json&, const Answer& answer) {
    if (!NeedsRole(answer)) return;
    answer.Text(std::to_string(m_role->id));
}

void Visit::GetFaces(const Json& arguments, const Answer& answer) {
    const Role* role = m_town.FindRole(arguments.at(0));
    if (!role) return answer.Status(NotFound);
    proto::SCMsgPlayerFacesRes faces;
    Set(*faces.mutable_msgplayerid(), role->id, object::Player);
    faces.set_faces(role->faces);
    answer.Message(faces);
}

}  // namespace outside::world
