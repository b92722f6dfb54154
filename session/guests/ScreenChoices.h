#pragma once

#include "session/SidePanel.h"

namespace Hotfix {

/// The panel where the user chooses view, sound and resolution for the screen of a theatre.
class ScreenChoices : public engine::Component {
public:
    void OnCreated() override;
    void OnEnabled() override { ShowSettings(); }
    /// Updates the buttons in every frame: if a film can't be played, the screen goes back to the last
    /// settings that worked.
    void OnFrame() override { ShowSettings(); }
    /// If the user has gone to another space, closes the panel. Otherwise, it would reappear on the next
    /// visit to a theatre, together with the theatre's buttons.
    void OnDisabled() override {
        if (GetComponent<SidePanel>()->HasSpaceChanged()) Owner().SetActive(false);
    }

    BOOST_DESCRIBE_CLASS(ScreenChoices, (engine::Component), (), (), ())

private:
    void ShowSettings();
    void PostSettings();
};

}  // namespace Hotfix
