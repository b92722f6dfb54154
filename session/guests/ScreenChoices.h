#pragma once

#include "engine/scene/SceneObject.h"

namespace Hotfix {

/// The panel on which somebody in a theatre chooses the view, the sound and the size of what the screen
/// shows. Of this and the panel with talks and friends, whichever opens closes the other.
class ScreenChoices : public engine::Component {
public:
    void OnCreated() override;
    void OnEnabled() override;
    void OnFrame() override;

    BOOST_DESCRIBE_CLASS(ScreenChoices, (engine::Component), (), (), ())

private:
    void ShowWish();
    void Choose();
};

}  // namespace Hotfix
