#pragma once

#include <set>
#include <vector>

#include "client/player/control/PlayerJoystickController.h"
#include "engine/ui/events/Handlers.h"
#include "engine/ui/events/InputSource.h"
#include "engine/ui/widgets/Image.h"

namespace Telvo::Zuzi::QEL::MetaEntrance {

using UserInteractionOperationSet = MetaCore::PlayerJoystickController::UserInteractionOperationSet;

/// Covers the screen below the controls and turns the third-person camera under a finger.
///
/// While a joystick is shown, the left third of the screen is its own: a finger that began there turns
/// nothing, wherever it goes.
/// In a window the mouse is the finger. On desktops, which have no joystick, the view turns while the right
/// button is held, from anywhere.
class GesturePanel : public engine::Component, public engine::ui::DownHandler, public engine::ui::UpHandler {
public:
    /// Degrees, and metres of distance, for each pixel.
    float RotationFactor = 0.3f, PixelScalingFactor = 0.01f;
    /// What gestures may do. Nobody zooms unless a module adds it.
    std::set<UserInteractionOperationSet> opSet;

    void OnPointerDown(engine::ui::PointerData& data) override;
    void OnPointerUp(engine::ui::PointerData& data) override;
    void OnStarted() override;
    void OnDisabled() override;
    void OnAfterFrame() override;

    BOOST_DESCRIBE_CLASS(GesturePanel, (engine::Component), (RotationFactor, PixelScalingFactor), (), ())

private:
    struct Finger {
        int id;
        engine::ui::TouchPhase phase;
        engine::Vector2 position, movement;
        /// It began where the joystick is, or on something that lies above the panel.
        bool isElsewhere;

        bool Began() const { return phase == engine::ui::TouchPhase::Began; }
    };

    bool IsAtJoystick(engine::Vector2 position) const;
    void ReadFingers();
    void Rotate(const Finger& finger);
    void Zoom(const Finger& first, const Finger& second);

    engine::Ref<MetaCore::PlayerThirdCamera> m_camera;
    /// In this frame and in the last one.
    std::vector<Finger> m_fingers, m_former;
    /// By number: which fingers came down on the panel.
    std::set<int> m_pressed;
    engine::Vector2 oldTouch1, oldTouch2;
};

/// The panel's surface. It fills the screen, but leaves what can be pressed on canvases in the world to them.
class GestureArea : public engine::ui::Image {
public:
    bool TakesPointer(engine::Vector2 point) const override;

    BOOST_DESCRIBE_CLASS(GestureArea, (engine::ui::Image), (), (), ())
};

}  // namespace Telvo::Zuzi::QEL::MetaEntrance
