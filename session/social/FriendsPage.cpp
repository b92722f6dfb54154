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

std::shared_ptr<Person> ToPerson(const Records::FriendInfo& friendInfo) {
    return std::make_shared<Person>(Person{.playerId = friendInfo.RoleId,
                                           .name = friendInfo.UserName,
                                           .note = friendInfo.Note,
                                           .isOnline = friendInfo.IsOnline,
                                           .relation = Relation::Friend});
}

std::shared_ptr<Person> MakeOtherPerson(uint64_t playerId, const std::string& name, Relation relation) {
    return std::make_shared<Person>(Person{.playerId = playerId, .name = name, .relation = relation});
}

const std::string& DisplayNameOf(const Person& person) {
    return person.note.empty() ? person.name : person.note;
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
        case Relation::Friend:
            break;
    }
    const std::string presence = Localization::Get(person.isOnline ? "friend_online" : "friend_offline");
    // The row's title is the user's note, if there is one. Then add the friend's own name here.
    return person.note.empty() ? presence : presence + " · " + person.name;
}

}  // namespace

// ---- A row

void PersonRow::OnCreated() {
    yes->onClick += {this, [this] { AnswerRequest(/*accepts=*/true); }};
    no->onClick += {this, [this] { AnswerRequest(/*accepts=*/false); }};
    ask->onClick +=
        {this, [this] { UserPart<Contacts>().SendRequest(ShownPerson().playerId, ShownPerson().name); }};
    more->onClick += {this, &PersonRow::OpenFriendPage};
}

void PersonRow::OpenFriendPage() {
    if (!IsPressStale()) Owner().GetComponentAbove<SocialPanel>()->ShowFriend(ShownPerson().playerId);
}

/// Selects the row, except after a double click on a button that disappeared with the first click.
void PersonRow::OnPointerClick(engine::ui::PointerData&) {
    if (!IsPressStale()) OnSelectHandler(*this);
}

void PersonRow::AnswerRequest(bool accepts) {
    // The list may have put another person into this row just before the click. The click was then meant for
    // the previous person, so ignore it.
    constexpr double ReactionTime = 0.5;
    const bool isMeantForPerson = engine::Now() - m_shownSince > ReactionTime;
    if (isMeantForPerson) UserPart<Contacts>().AnswerRequest(ShownPerson().playerId, accepts);
}

/// Shows the person for whom the list uses this row now.
void PersonRow::OnRenderer() {
    const Person& person = ShownPerson();
    // Remember when the row has changed to another person: AnswerRequest() ignores clicks right after that.
    if (m_shownPlayerId != person.playerId) {
        m_shownPlayerId = person.playerId;
        m_shownSince = engine::Now();
    }

    const std::string& title = DisplayNameOf(person);
    face->Show(person.playerId, title, person.isOnline);
    // Show the buttons that answer a friend request, send one, or open a friend's page.
    yes->Owner().SetActive(person.relation == Relation::RequestReceived);
    no->Owner().SetActive(person.relation == Relation::RequestReceived);
    ask->Owner().SetActive(person.relation == Relation::Stranger);
    more->Owner().SetActive(person.relation == Relation::Friend);
    SetTruncatedText(*name, title);
    SetTruncatedText(*state, StateOf(person));
}

// ---- The page

void FriendsPage::OnCreated() {
    UserPart<Contacts>().onChanged += {this, &FriendsPage::OnContactsChanged};
    // With these toggles, the user chooses who can become their friend. They are in the order of
    // FriendPolicy.
    for (size_t i = 0; i < openness.size(); ++i) {
        const auto onToggled = [i](bool on) {
            if (on) UserPart<Contacts>().SetFriendPolicy(Contacts::FriendPolicy(i));
        };
        openness[i]->onValueChanged += {this, onToggled};
    }
    RowPage::OnCreated();
}

void FriendsPage::OnContactsChanged() {
    // Repeat a failed search, because the connection may be back: OnFrame() searches when the text differs
    // from m_searchedText.
    if (m_hasSearchFailed) m_searchedText.clear();
    RefreshSoon();
    ShowFriendPolicy();
}

void FriendsPage::OnEnabled() {
    ShowFriendPolicy();
    RowPage::OnEnabled();
}

/// Switches on the toggle that belongs to the current policy.
void FriendsPage::ShowFriendPolicy() {
    const auto chosen = static_cast<size_t>(UserPart<Contacts>().GetFriendPolicy());
    for (size_t i = 0; i < openness.size(); ++i) openness[i]->SetIsOnWithoutNotify(i == chosen);
}

/// Begins a search when the user has changed the text in the search field.
void FriendsPage::OnFrame() {
    const std::string text(engine::Trim(TextIn(*wanted)));
    const bool isNewSearch = text != m_searchedText;
    if (isNewSearch) {
        m_searchedText = text;
        m_foundPlayers.reset();
        m_hasSearchFailed = false;
        m_searchTask.Stop();
        if (!text.empty()) m_searchTask = StartTask(Search());
        RefreshSoon();
    }
    RowPage::OnFrame();
}

/// Waits until the user stops typing, then searches for players whose names contain `m_searchedText`.
engine::Task<> FriendsPage::Search() {
    constexpr double TypingPause = 0.3;
    co_await engine::Seconds(TypingPause);

    const auto onResponse = [self = engine::Ref(this), text = m_searchedText](const auto& found) {
        // The page may be gone, or the user may have changed the text.
        const bool isWanted = self && self->m_searchedText == text;
        if (isWanted) self->OnSearchResponse(found);
    };
    UserPart<Contacts>().SearchPlayers(m_searchedText, onResponse);
}

/// Shows the players that the server has found; std::nullopt if the search has failed.
void FriendsPage::OnSearchResponse(const std::optional<Contacts::FoundPlayers>& found) {
    m_foundPlayers = found;
    m_hasSearchFailed = !found;
    // If the search has failed, a hint tells the user, but only if the list is empty. The list may still
    // contain friends whose notes match. So show a toast in that case.
    if (m_hasSearchFailed && !Collect().empty()) Telvo::Zuzi::QEL::UI::Utils::ShowTips("friend_fails");
    RefreshSoon();
}

/// Returns the people to list.
FriendsPage::Entries FriendsPage::Collect() {
    return m_searchedText.empty() ? CollectContacts() : CollectMatches();
}

/// Returns the requests and friends, which are listed while the search field is empty.
FriendsPage::Entries FriendsPage::CollectContacts() {
    const Contacts& contacts = UserPart<Contacts>();
    Entries people;
    for (const auto& request : contacts.Requests())
        people.push_back(MakeOtherPerson(request->RoleId, request->UserName, Relation::RequestReceived));
    for (const auto& friendInfo : contacts.Friends()) people.push_back(ToPerson(*friendInfo));
    return people;
}

/// Returns the friends and other players who match the searched text.
FriendsPage::Entries FriendsPage::CollectMatches() const {
    const Contacts& contacts = UserPart<Contacts>();
    Entries people;

    // The server only searches names, so search the user's notes about friends here.
    const auto matchesNote = [text = engine::ToLower(m_searchedText)](const Records::FriendInfo& friendInfo) {
        return engine::ToLower(friendInfo.Note).find(text) != std::string::npos;
    };
    for (const auto& friendInfo : contacts.Friends())
        if (matchesNote(*friendInfo)) people.push_back(ToPerson(*friendInfo));

    // Add the players whom the server has found by their names. Friends with a matching note are listed
    // already.
    if (!m_foundPlayers) return people;
    for (const auto& found : *m_foundPlayers) {
        const auto friendInfo = contacts.FindFriend(found->RoleId);
        if (!friendInfo)
            people.push_back(MakeOtherPerson(found->RoleId, found->Name, contacts.RelationTo(found->RoleId)));
        else if (!matchesNote(*friendInfo))
            people.push_back(ToPerson(*friendInfo));
    }
    return people;
}

/// Returns the text that replaces an empty list.
std::string FriendsPage::Hint(const Entries& entries) const {
    if (!entries.empty()) return "";

    const bool isSearching = !m_searchedText.empty();
    if (!isSearching) return UserPart<Contacts>().IsLoaded() ? Localization::Get("friend_none") : "";
    if (m_hasSearchFailed) return Localization::Get("friend_fails");
    return Localization::Get(m_foundPlayers ? "friend_not_found" : "friend_searching");
}

/// Opens the chat with the person whose row the user has clicked.
void FriendsPage::OnEntryChosen(Person& person) {
    const Partner partner{.playerId = person.playerId};
    Owner().GetComponentAbove<SocialPanel>()->ShowTalk(partner, DisplayNameOf(person));
}

}  // namespace Hotfix
