#pragma once

#include "session/SpacePanel.h"

namespace Hotfix {

/// The buttons for the own microphone and for the voices around, beside the menu's. During a call they rule
/// the call. Leads into the voice rooms of each space and out again.
class VoiceBar : public engine::Component {
public:
    /// Once the own player stands in a space, and before it leaves.
    void Join();
    void Leave();

    void OnCreated() override;

    BOOST_DESCRIBE_CLASS(VoiceBar, (engine::Component), (), (), ())

private:
    void Wire(engine::SceneObject& bar);
    void SwitchMicrophone();
    void SwitchSpeaker();
    /// Others change both as well, and bans end by themselves.
    engine::Task<> Follow();
    void Show(const char* button, bool on, bool forbidden);

    SpacePanel m_bar;
    /// The server lets the user into no voice room of a space. Only the next try tells whether that is over.
    bool m_banned = false;
    /// The user hasn't been told.
    bool m_hasNews = false;
};

}  // namespace Hotfix
