#pragma once

#include "session/SidePanel.h"

namespace Hotfix {

/// The panel on which somebody in a theatre chooses the view, the sound and the size of what the screen
/// shows.
class ScreenChoices : public engine::Component {
public:
    void OnCreated() override;
    void OnEnabled() override { ShowWish(); }
    /// What was chosen may turn out to be none that can be played.
    void OnFrame() override { ShowWish(); }
    /// On the way to another space the bar goes, and must not bring them back at the next visit.
    void OnDisabled() override {
        if (GetComponent<SidePanel>()->IsLeftBehind()) Owner().SetActive(false);
    }

    BOOST_DESCRIBE_CLASS(ScreenChoices, (engine::Component), (), (), ())

private:
    void ShowWish();
    void Choose();
};

}  // namespace Hotfix
