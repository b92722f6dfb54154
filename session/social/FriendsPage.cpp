#include "session/social/FriendsPage.h"

#include "client/core/Localization.h"
#include "client/ui/Utils.h"
#include "session/TextField.h"
#include "session/User.h"
#include "session/common/TapChecks.h"
#include "session/social/SocialPanel.h"
#include "session/social/Wording.h"

namespace Hotfix {

using Relation = Contacts::Relation;
using Telvo::Zuzi::QEL::MetaCore::Localization;

namespace {

std::shared_ptr<Person> ToPerson(const Records::FriendInfo& known) {
    return std::make_shared<Person>(
        Person{known.RoleId, known.UserName, known.Note, known.IsOnline, Relation::Friend});
}

/// Returns the text below a person's name.
std::string StateOf(const Person& person) {
    switch (person.relation) {
        case Relation::RequestReceived:
            return Localization::Get("friend_asks");
        case Relation::RequestSent:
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
    yes->onClick += {this, [this] { AnswerRequest(true); }};
    no->onClick += {this, [this] { AnswerRequest(false); }};
    ask->onClick +=
        {this, [this] { UserPart<Contacts>().SendRequest(ShownPerson().role, ShownPerson().name); }};
    more->onClick += {this, [this] {
                          if (!IsPressStale())
                              Owner().GetComponentAbove<SocialPanel>()->ShowFriend(ShownPerson().role);
                      }};
}

/// Selects the row, except after a double click on a button that disappeared with the first click.
void PersonRow::OnPointerClick(engine::ui::PointerData&) {
    if (!IsPressStale()) OnSelectHandler(*this);
}

void PersonRow::AnswerRequest(bool accepts) {
    // Ignore clicks right after the row has changed: they were meant for the person whom it showed before.
    constexpr double Reaction = 0.5;
    if (engine::Now() - m_since > Reaction) UserPart<Contacts>().AnswerRequest(ShownPerson().role, accepts);
}

void PersonRow::OnRenderer() {
    const Person& person = ShownPerson();
    if (std::exchange(m_role, person.role) != person.role) m_since = engine::Now();
    const std::string& called = person.note.empty() ? person.name : person.note;
    face->Show(person.role, called, person.isOnline);
    for (const auto& [button, relation] : {std::pair(yes, Relation::RequestReceived),
                                           {no, Relation::RequestReceived},
                                           {ask, Relation::Stranger},
                                           {more, Relation::Friend}})
        button->Owner().SetActive(person.relation == relation);
    SetTruncatedText(*name, called);
    SetTruncatedText(*state, StateOf(person));
}

// ---- The page

void FriendsPage::OnCreated() {
    UserPart<Contacts>().onChanged += {this, [this] {
                                           // Repeat a failed search, because the connection may be back:
                                           // OnFrame() searches when the text differs from m_part.
                                           if (m_failed) m_part.clear();
                                           RefreshSoon();
                                           ShowFriendPolicy();
                                       }};
    for (size_t i = 0; i < openness.size(); ++i)
        openness[i]->onValueChanged +=
            {this, [i](bool on) {
                 if (on) UserPart<Contacts>().SetFriendPolicy(Contacts::FriendPolicy(i));
             }};
    RowPage::OnCreated();
}

void FriendsPage::OnEnabled() {
    ShowFriendPolicy();
    RowPage::OnEnabled();
}

void FriendsPage::ShowFriendPolicy() {
    const auto chosen = static_cast<size_t>(UserPart<Contacts>().GetFriendPolicy());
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
        RefreshSoon();
    }
    RowPage::OnFrame();
}

/// Waits until the user stops typing, then searches for players whose names contain `m_part`.
engine::Task<> FriendsPage::Search() {
    constexpr double Pause = 0.3;
    co_await engine::Seconds(Pause);
    UserPart<Contacts>().SearchPlayers(m_part, [self = engine::Ref(this), part = m_part](const auto& found) {
        if (!self || self->m_part != part) return;
        self->m_found = found;
        self->m_failed = !found;
        // If the search has failed, a hint tells the user, but only if the list is empty. The list may still
        // contain friends whose notes match. So show a toast in that case.
        if (!found && !self->Collect().empty()) Telvo::Zuzi::QEL::UI::Utils::ShowTips("friend_fails");
        self->RefreshSoon();
    });
}

FriendsPage::Entries FriendsPage::Collect() {
    const Contacts& contacts = UserPart<Contacts>();
    Entries people;
    if (m_part.empty()) {
        for (const auto& request : contacts.Requests())
            people.push_back(std::make_shared<Person>(
                Person{request->RoleId, request->UserName, "", false, Relation::RequestReceived}));
        for (const auto& known : contacts.Friends()) people.push_back(ToPerson(*known));
        return people;
    }
    // The server only searches names, so search the user's notes about friends here.
    const auto isNoted = [part = engine::ToLower(m_part)](const Records::FriendInfo& known) {
        return engine::ToLower(known.Note).find(part) != std::string::npos;
    };
    for (const auto& known : contacts.Friends())
        if (isNoted(*known)) people.push_back(ToPerson(*known));
    if (!m_found) return people;
    for (const auto& found : *m_found) {
        const auto known = contacts.FindFriend(found->RoleId);
        if (!known)
            people.push_back(std::make_shared<Person>(
                Person{found->RoleId, found->Name, "", false, contacts.RelationTo(found->RoleId)}));
        else if (!isNoted(*known))
            people.push_back(ToPerson(*known));
    }
    return people;
}

std::string FriendsPage::Hint(const Entries& entries) const {
    if (!entries.empty()) return "";
    if (m_part.empty()) return UserPart<Contacts>().IsLoaded() ? Localization::Get("friend_none") : "";
    return Localization::Get(m_failed ? "friend_fails" : m_found ? "friend_not_found" : "friend_searching");
}

void FriendsPage::OnEntryChosen(Person& person) {
    const std::string& name = person.note.empty() ? person.name : person.note;
    Owner().GetComponentAbove<SocialPanel>()->ShowTalk({person.role, ""}, name);
}

}  // namespace Hotfix
