#pragma once

#include "session/SpacePanel.h"

namespace Hotfix {

/// Two buttons beside the menu button: one for the user's microphone, and one for the voices of players
/// nearby. During a call, they switch the call's microphone and sound instead. This component also joins and
/// leaves the voice rooms of spaces.
class VoiceBar : public engine::Component {
public:
    /// Call JoinVoiceRoom() when the local player has arrived in a space, and LeaveVoiceRoom() before they
    /// leave it.
    void JoinVoiceRoom();
    void LeaveVoiceRoom();

    void OnCreated() override;

    BOOST_DESCRIBE_CLASS(VoiceBar, (engine::Component), (), (), ())

private:
    void OnBarLoaded(engine::SceneObject& bar);
    void ToggleMicrophone();
    void ToggleSpeaker();
    engine::Task<> KeepButtonsUpdated();
    void UpdateButtons(bool isSilenced);
    void SetButtonState(const char* button, bool on, bool forbidden);

    SpacePanel m_bar;
    /// Whether the server has banned the user from the voice rooms of spaces. Only the next attempt to join
    /// tells whether the ban is over.
    bool m_isBannedFromRoom = false;
    /// Whether the user still has to be told about the ban `m_isBannedFromRoom`.
    bool m_mustReportRoomBan = false;
};

}  // namespace Hotfix
