#pragma once

#include "client/player/camera/PlayerThirdCamera.h"

namespace Hotfix {

/// Lets the user walk and look around in a space: shows a joystick and a jump button on the screen, and sets
/// up the third-person camera.
///
/// Only phones show the joystick and the button. On desktops, the user walks with the keys, and in a headset
/// with the controllers.
class Controls : public engine::Component {
public:
    /// Lets the user walk, and places the camera behind the local player. Call this when the player has
    /// arrived in a space. The first call also creates the buttons.
    void Show();
    /// Hides the buttons and stops the user from walking, until the next Show(). Used after the sign-out, and
    /// while the player sits in a theatre.
    void Disable();

    void OnCreated() override;

    BOOST_DESCRIBE_CLASS(Controls, (engine::Component), (), (), ())

private:
    engine::Task<> CreateButtons();
    void UpdateButtons();
    void Enable(bool enabled);
    void ShowOwnFigure(bool shown);

    engine::Ref<engine::SceneObject> m_buttons;
    /// The buttons are visible only if both are true. `m_showsMainUI` is false while the guide for new users
    /// shows a joystick of its own, `m_canWalk` while the user isn't allowed to walk.
    bool m_showsMainUI = true, m_canWalk = true;
};

}  // namespace Hotfix
