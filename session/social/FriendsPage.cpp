#include "session/social/FriendsPage.h"

#include "client/core/Localization.h"
#include "client/ui/Utils.h"
#include "session/TextField.h"
#include "session/User.h"
#include "session/common/Lifting.h"
#include "session/social/SocialPanel.h"
#include "session/social/Wording.h"

namespace Hotfix {

using Relation = Contacts::Relation;
using Telvo::Zuzi::QEL::MetaCore::Localization;

namespace {

std::shared_ptr<Person> MakeFriend(const Records::FriendInfo& known) {
    return std::make_shared<Person>(
        Person{known.RoleId, known.UserName, known.Note, known.IsOnline, Relation::Friend});
}

/// What stands below the name.
std::string StateOf(const Person& person) {
    switch (person.relation) {
        case Relation::Asks:
            return Localization::Get("friend_asks");
        case Relation::Asked:
            return Localization::Get("friend_asked");
        case Relation::Stranger:
            return Localization::Get("talk_stranger");
        default:
            break;
    }
    const std::string presence = Localization::Get(person.isOnline ? "friend_online" : "friend_offline");
    return person.note.empty() ? presence : presence + " · " + person.name;
}

}  // namespace

// ---- A row

void PersonRow::OnCreated() {
    yes->onClick += {this, [this] { Answer(true); }};
    no->onClick += {this, [this] { Answer(false); }};
    ask->onClick += {this, [this] { Model<Contacts>().Ask(Shown().role, Shown().name); }};
    more->onClick += {this, [this] {
                          if (!CameLate()) Owner().GetComponentAbove<SocialPanel>()->ShowFriend(Shown().role);
                      }};
}

/// A second click on a button that has gone meanwhile is none on the row.
void PersonRow::OnPointerClick(engine::ui::PointerData&) {
    if (!CameLate()) OnSelectHandler(*this);
}

void PersonRow::Answer(bool accepts) {
    // The press was for whoever stood there before.
    constexpr double Reaction = 0.5;
    if (engine::Now() - m_since > Reaction) Model<Contacts>().Answer(Shown().role, accepts);
}

void PersonRow::OnRenderer() {
    const Person& person = Shown();
    if (std::exchange(m_role, person.role) != person.role) m_since = engine::Now();
    const std::string& called = person.note.empty() ? person.name : person.note;
    face->Show(person.role, called, person.isOnline);
    for (const auto& [button, relation] : {std::pair(yes, Relation::Asks),
                                           {no, Relation::Asks},
                                           {ask, Relation::Stranger},
                                           {more, Relation::Friend}})
        button->Owner().SetActive(person.relation == relation);
    SetLine(*name, called);
    SetLine(*state, StateOf(person));
}

// ---- The page

void FriendsPage::OnCreated() {
    Model<Contacts>().onChanged += {this, [this] {
                                        // As when the line is back: the next frame searches again.
                                        if (m_failed) m_part.clear();
                                        Changed();
                                        ShowOpenness();
                                    }};
    for (size_t i = 0; i < openness.size(); ++i)
        openness[i]->onValueChanged += {this, [i](bool on) {
                                            if (on) Model<Contacts>().SetOpenness(Contacts::Openness(i));
                                        }};
    RowPage::OnCreated();
}

void FriendsPage::OnEnabled() {
    ShowOpenness();
    RowPage::OnEnabled();
}

void FriendsPage::ShowOpenness() {
    const auto chosen = static_cast<size_t>(Model<Contacts>().GetOpenness());
    for (size_t i = 0; i < openness.size(); ++i) openness[i]->SetIsOnWithoutNotify(i == chosen);
}

void FriendsPage::OnFrame() {
    const std::string part(engine::Trim(TextIn(*wanted)));
    if (part != m_part) {
        m_part = part;
        m_found.reset();
        m_failed = false;
        m_searching.Stop();
        if (!part.empty()) m_searching = StartTask(Search());
        Changed();
    }
    RowPage::OnFrame();
}

/// Once the user types no further.
engine::Task<> FriendsPage::Search() {
    constexpr double Pause = 0.3;
    co_await engine::Seconds(Pause);
    Model<Contacts>().Find(m_part, [self = engine::Ref(this), part = m_part](const auto& found) {
        if (!self || self->m_part != part) return;
        self->m_found = found;
        self->m_failed = !found;
        // Friends with such a note leave no room for the hint.
        if (!found && !self->Collect().empty()) Telvo::Zuzi::QEL::UI::Utils::ShowTips("friend_fails");
        self->Changed();
    });
}

FriendsPage::Entries FriendsPage::Collect() {
    const Contacts& contacts = Model<Contacts>();
    Entries people;
    if (m_part.empty()) {
        for (const auto& request : contacts.Requests())
            people.push_back(std::make_shared<Person>(
                Person{request->RoleId, request->UserName, "", false, Relation::Asks}));
        for (const auto& known : contacts.Friends()) people.push_back(MakeFriend(*known));
        return people;
    }
    // A friend's note counts as a name.
    const auto isNoted = [part = engine::ToLower(m_part)](const Records::FriendInfo& known) {
        return engine::ToLower(known.Note).find(part) != std::string::npos;
    };
    for (const auto& known : contacts.Friends())
        if (isNoted(*known)) people.push_back(MakeFriend(*known));
    if (!m_found) return people;
    for (const auto& found : *m_found) {
        const auto known = contacts.FindFriend(found->RoleId);
        if (!known)
            people.push_back(std::make_shared<Person>(
                Person{found->RoleId, found->Name, "", false, contacts.RelationTo(found->RoleId)}));
        else if (!isNoted(*known))
            people.push_back(MakeFriend(*known));
    }
    return people;
}

std::string FriendsPage::Hint(const Entries& entries) const {
    if (!entries.empty()) return "";
    if (m_part.empty()) return Model<Contacts>().IsKnown() ? Localization::Get("friend_none") : "";
    return Localization::Get(m_failed ? "friend_fails" : m_found ? "friend_not_found" : "friend_searching");
}

void FriendsPage::Choose(Person& person) {
    const std::string& name = person.note.empty() ? person.name : person.note;
    Owner().GetComponentAbove<SocialPanel>()->ShowTalk({person.role, ""}, name);
}

}  // namespace Hotfix
