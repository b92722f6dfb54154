#pragma once

#include "client/entrance/windows/Question.h"
#include "session/social/Face.h"

namespace Hotfix {

/// The page of one friend, where the user can write to them, set a note or end the friendship.
class FriendPage : public engine::Component {
public:
    engine::Ref<Face> face;
    engine::Ref<engine::ui::Label> name, state;
    /// The object with the text field for the user's note about the friend: an InputField, or a VrInputField
    /// on headsets.
    engine::Ref<engine::SceneObject> note;

    void Show(uint64_t playerId);
    void Write();
    void AskToRemove();

    void OnCreated() override;
    void OnFrame() override;
    /// Saves the user's note about the friend.
    void OnDisabled() override;

    BOOST_DESCRIBE_CLASS(FriendPage, (engine::Component), (face, name, state, note, Write, AskToRemove), (),
                         ())

private:
    void Refresh();
    void SaveNote();

    uint64_t m_playerId = 0;
    /// The user's note about the friend, as the server last sent it.
    std::string m_savedNote;
    /// Asks whether to end the friendship.
    Telvo::Vask::Internal::UI::Question m_removalQuestion;
};

}  // namespace Hotfix
