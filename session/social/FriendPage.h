#pragma once

#include "client/entrance/windows/Question.h"
#include "session/social/Face.h"

namespace Hotfix {

/// What the user can do about a friend: write, give a note, or end the friendship.
class FriendPage : public engine::Component {
public:
    engine::Ref<Face> face;
    engine::Ref<engine::ui::Label> name, state;
    /// Has a text field of either kind.
    engine::Ref<engine::SceneObject> note;

    void Show(uint64_t role);
    void Write();
    void AskToRemove();

    void OnCreated() override;
    void OnFrame() override;
    /// Keeps the note.
    void OnDisabled() override;

    BOOST_DESCRIBE_CLASS(FriendPage, (engine::Component), (face, name, state, note, Write, AskToRemove), (),
                         ())

private:
    void Fill();
    void KeepNote();

    uint64_t m_role = 0;
    /// As the world last told it.
    std::string m_note;
    Telvo::Vask::Internal::UI::Question m_question;
};

}  // namespace Hotfix
