#pragma once

#include <set>
#include <vector>

#include "client/player/control/PlayerJoystickController.h"
#include "engine/ui/events/Handlers.h"
#include "engine/ui/events/InputSource.h"
#include "engine/ui/widgets/Image.h"

namespace Telvo::Zuzi::QEL::MetaEntrance {

using UserInteractionOperationSet = MetaCore::PlayerJoystickController::UserInteractionOperationSet;

/// Turns the third-person camera when the user drags a finger over the screen. Covers the whole screen behind
/// the other controls.
///
/// While a joystick is shown, the left third of the screen belongs to it: a finger that went down there never
/// turns the camera, wherever it moves.
///
/// The left mouse button acts as a finger; on desktops, the right one does instead. Desktops have no
/// joystick, so a drag can start anywhere on the screen.
class GesturePanel : public engine::Component, public engine::ui::DownHandler, public engine::ui::UpHandler {
public:
    /// `RotationFactor`: degrees by which the camera turns for each pixel of a drag. `PixelScalingFactor`:
    /// metres by which it zooms for each pixel of a pinch.
    float RotationFactor = 0.3f, PixelScalingFactor = 0.01f;
    /// What gestures are allowed to do. They can't zoom unless other code adds ZOOM.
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
        /// True if the finger went down in the joystick's part of the screen, or on a control in front of the
        /// panel. The panel then ignores the finger.
        bool isIgnored;

        bool Began() const { return phase == engine::ui::TouchPhase::Began; }
    };

    bool IsAtJoystick(engine::Vector2 position) const;
    void ReadFingers();
    void ReadTouchesOrMouse();
    bool CanLookAround() const;
    void Rotate(const Finger& finger);
    void Zoom(const Finger& first, const Finger& second);

    engine::Ref<MetaCore::PlayerThirdCamera> m_camera;
    /// The fingers on the screen in this frame, and those in the last one.
    std::vector<Finger> m_fingers, m_lastFingers;
    /// Ids of the fingers that went down on this panel and are still down.
    std::set<int> m_pressed;
    /// Positions of the two fingers of a pinch in the last frame.
    engine::Vector2 m_lastFirstPosition, m_lastSecondPosition;
};

/// The image that receives the fingers for a GesturePanel. It fills the screen, but ignores points where a
/// canvas in the world has something to press.
class GestureArea : public engine::ui::Image {
public:
    bool HitTest(engine::Vector2 point) const override;

    BOOST_DESCRIBE_CLASS(GestureArea, (engine::ui::Image), (), (), ())
};

}  // namespace Telvo::Zuzi::QEL::MetaEntrance
