#pragma once

#include "client/player/camera/PlayerThirdCamera.h"

namespace Hotfix {

/// What the user has in a space: joystick and jump button on the screen, and the view from behind.
///
/// A desktop has keys instead, and a headset its controllers.
class Controls : public engine::Component {
public:
    /// Looks at the own player, who has just arrived. The buttons come with the first time.
    void Show();
    /// Whoever has signed out walks no more, until they are shown again.
    void TakeAway();

    void OnCreated() override;

    BOOST_DESCRIBE_CLASS(Controls, (engine::Component), (), (), ())

private:
    engine::Task<> ShowButtons();
    void PlaceButtons();
    void Enable(bool enabled);
    /// While the camera is too close, it leaves out the own figure.
    void ShowOwnFigure(bool shown);

    engine::Ref<engine::SceneObject> m_buttons;
    /// Not while the guide has a joystick of its own.
    bool m_wanted = true, m_enabled = true;
};

}  // namespace Hotfix
