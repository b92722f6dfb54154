#pragma once

#include "engine/ui/widgets/Toggle.h"
#include "session/social/Contacts.h"
#include "session/social/Face.h"
#include "session/social/RowPage.h"

namespace Hotfix {

/// An entry of the list of friends.
struct Person {
    uint64_t role = 0;
    std::string name;
    /// What the user calls a friend.
    std::string note;
    bool isOnline = false;
    Contacts::Relation relation = Contacts::Relation::Stranger;
};

/// Shows a Person, with the buttons for what can be done about them.
class PersonRow : public Telvo::Zuzi::QEL::UI::DynamicInfinityItem, public engine::ui::ClickHandler {
public:
    engine::Ref<Face> face;
    engine::Ref<engine::ui::Label> name, state;
    // Answers to a request; to ask a stranger, or what came of it; a friend's details.
    engine::Ref<engine::ui::Button> yes, no, ask, more;

    void OnCreated() override;
    void OnRenderer() override;
    void OnPointerClick(engine::ui::PointerData&) override;

    BOOST_DESCRIBE_CLASS(PersonRow, (DynamicInfinityItem), (face, name, state, yes, no, ask, more), (), ())

private:
    const Person& Shown() const { return **GetData<std::shared_ptr<Person>>(); }
    void Answer(bool accepts);

    /// Who is shown, and since when.
    uint64_t m_role = 0;
    double m_since = 0;
};

/// Who wants to become a friend, and who is one. With a text in the field, whoever has it in their name.
class FriendsPage : public RowPage<Person> {
public:
    /// Has a text field of either kind.
    engine::Ref<engine::SceneObject> wanted;
    /// Who may ask the user: in the order of Contacts::Openness.
    std::vector<engine::Ref<engine::ui::Toggle>> openness;

    void OnCreated() override;
    void OnEnabled() override;
    void OnFrame() override;

    BOOST_DESCRIBE_CLASS(FriendsPage, (RowPage), (wanted, openness), (), ())

protected:
    Entries Collect() override;
    std::string Hint(const Entries& entries) const override;
    void Choose(Person& person) override;

private:
    engine::Task<> Search();
    void ShowOpenness();

    std::string m_part;
    /// None until the answer for m_part is there.
    std::optional<Contacts::Found> m_found;
    /// Nobody could be asked about m_part.
    bool m_failed = false;
    engine::TaskHandle m_searching;
};

}  // namespace Hotfix
