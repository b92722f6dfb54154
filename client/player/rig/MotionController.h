#pragma once

#include "client/framework/Singleton.h"
#include "client/player/rig/Hand.h"
#include "client/player/rig/InputController.h"

namespace Telvo::APPFramework::InputSDK {

/// Gives access to the user's two hands, and to the buttons and axes of their controllers.
///
/// After SetFreezed(true), no button counts as pressed, all axes are 0, and the hands stay where they are.
class MotionController : public VR::Singleton2<MotionController> {
public:
    using GazeType = Teleport::GazeType;
    using KeyEnums = VR::KeyEnums;
    using AxisEnums = VR::AxisEnums;
    using TouchpadAreaEnums = VR::TouchpadAreaEnums;

    engine::Ref<Hand> LeftHand, RightHand;
    engine::Ref<VR::InputController> inputCtrl;

    // --- Buttons that are held, were pressed in this frame, or were released in this frame

    bool GetButton(KeyEnums key) const;
    bool GetButtonDown(KeyEnums key) const;
    bool GetButtonUp(KeyEnums key) const;
    /// The next three functions check a button of the hand `gazeType`: KeyEnums::Select, for example, means
    /// this hand's select button. If `key` already names a hand, like KeyEnums::SelectLeft, `gazeType` is
    /// ignored.
    bool GetButton(GazeType gazeType, KeyEnums key) const;
    bool GetButtonDown(GazeType gazeType, KeyEnums key) const;
    bool GetButtonUp(GazeType gazeType, KeyEnums key) const;
    bool GetSelectButton(GazeType gazeType) const;
    bool GetSelectButtonDown(GazeType gazeType) const;
    bool GetSelectButtonUp(GazeType gazeType) const;

    // --- Axes

    float GetAxis(AxisEnums axis) const;
    /// Returns both axes of a touchpad or thumbstick, such as AxisEnums::TouchpadLeft. Returns the zero
    /// vector for a single axis.
    engine::Vector2 GetAxisEx(AxisEnums axis) const;
    /// Returns the side of the touchpad on which the finger is, or to which the thumbstick is pushed. Returns
    /// None if nobody touches it, or if the distance from the centre is less than `threshold`.
    TouchpadAreaEnums GetTouchpadArea(AxisEnums axis, float threshold) const;

    /// Makes the hand's controller vibrate. Returns false if the device can't do that, or after
    /// SetFreezed(true).
    bool TriggerHapticPulse(GazeType gazeType, uint16_t durationMicroSec);
    bool Freezed() const { return freezed; }
    void SetFreezed(bool value);
    engine::Maybe<Hand> GetHand(GazeType gazeType) const;
    /// Logs the first button that was pressed in this frame, with the device's own name for it. Helps to set
    /// up a new type of controller.
    void TestButtonDown() const;

    void OnCreated() override;
    void OnStarted() override;

    BOOST_DESCRIBE_CLASS(MotionController, (VR::Singleton2<MotionController>),
                         (LeftHand, RightHand, inputCtrl), (), ())

private:
    bool freezed = false;
};

}  // namespace Telvo::APPFramework::InputSDK
