#pragma once

#include "engine/ui/widgets/Toggle.h"
#include "session/social/Contacts.h"
#include "session/social/Face.h"
#include "session/social/RowPage.h"

namespace Hotfix {

/// An entry on the friends page: a friend, a player who has sent a request, or a search result.
struct Person {
    uint64_t playerId = 0;
    std::string name;
    /// The user's note for a friend, which is shown instead of the name; empty if there is none.
    std::string note;
    bool isOnline = false;
    Contacts::Relation relation = Contacts::Relation::Stranger;
};

/// A row that shows a Person, with the buttons that fit this person's relation to the user.
class PersonRow : public Telvo::Zuzi::QEL::UI::DynamicInfinityItem, public engine::ui::ClickHandler {
public:
    engine::Ref<Face> face;
    engine::Ref<engine::ui::Label> name, state;
    // `yes` and `no` answer a request, `ask` sends one to a stranger, and `more` opens a friend's page.
    engine::Ref<engine::ui::Button> yes, no, ask, more;

    void OnCreated() override;
    void OnRenderer() override;
    void OnPointerClick(engine::ui::PointerData&) override;

    BOOST_DESCRIBE_CLASS(PersonRow, (DynamicInfinityItem), (face, name, state, yes, no, ask, more), (), ())

private:
    const Person& ShownPerson() const { return **GetData<std::shared_ptr<Person>>(); }
    void AnswerRequest(bool accepts);
    void OpenFriendPage();

    /// `m_shownPlayerId`: id of the player in this row. `m_shownSince`: the engine::Now() at which the row
    /// began to show this player.
    uint64_t m_shownPlayerId = 0;
    double m_shownSince = 0;
};

/// The page that lists friend requests and friends, or the players whose names contain the searched text.
class FriendsPage : public RowPage<Person> {
public:
    /// The object with the search field: an InputField, or a VrInputField on headsets.
    engine::Ref<engine::SceneObject> wanted;
    /// Toggles with which the user chooses who can become their friend, in the order of
    /// Contacts::FriendPolicy.
    std::vector<engine::Ref<engine::ui::Toggle>> openness;

    void OnCreated() override;
    void OnEnabled() override;
    void OnFrame() override;

    BOOST_DESCRIBE_CLASS(FriendsPage, (RowPage), (wanted, openness), (), ())

protected:
    Entries Collect() override;
    std::string Hint(const Entries& entries) const override;
    void OnEntryChosen(Person& person) override;

private:
    void OnContactsChanged();
    engine::Task<> Search();
    void OnSearchResponse(const std::optional<Contacts::FoundPlayers>& found);
    void ShowFriendPolicy();
    static Entries CollectContacts();
    Entries CollectMatches() const;

    std::string m_searchedText;
    /// The players whose names contain `m_searchedText`; std::nullopt until the server has answered.
    std::optional<Contacts::FoundPlayers> m_foundPlayers;
    /// Whether the last search has failed.
    bool m_hasSearchFailed = false;
    engine::TaskHandle m_searchTask;
};

}  // namespace Hotfix
