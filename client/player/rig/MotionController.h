#pragma once

#include "client/framework/Singleton.h"
#include "client/player/rig/Hand.h"
#include "client/player/rig/InputController.h"

namespace Telvo::APPFramework::InputSDK {

/// The rig's two hands, and what their controllers' buttons and axes say.
///
/// A frozen one answers that nothing is pressed, and its hands stay where they are.
class MotionController : public VR::Singleton2<MotionController> {
public:
    using GazeType = Teleport::GazeType;
    using KeyEnums = VR::KeyEnums;
    using AxisEnums = VR::AxisEnums;
    using TouchpadAreaEnums = VR::TouchpadAreaEnums;

    engine::Ref<Hand> LeftHand, RightHand;
    engine::Ref<VR::InputController> inputCtrl;

    // --- Buttons: held, went down in this frame, went up in this frame

    bool GetButton(KeyEnums key) const;
    bool GetButtonDown(KeyEnums key) const;
    bool GetButtonUp(KeyEnums key) const;
    /// Of one hand: KeyEnums::Select is that hand's select button. A single button is asked as it is.
    bool GetButton(GazeType gazeType, KeyEnums key) const;
    bool GetButtonDown(GazeType gazeType, KeyEnums key) const;
    bool GetButtonUp(GazeType gazeType, KeyEnums key) const;
    bool GetSelectButton(GazeType gazeType) const;
    bool GetSelectButtonDown(GazeType gazeType) const;
    bool GetSelectButtonUp(GazeType gazeType) const;

    // --- Axes

    float GetAxis(AxisEnums axis) const;
    /// Of a touchpad or thumbstick, such as AxisEnums::TouchpadLeft; zero for single axes.
    engine::Vector2 GetAxisEx(AxisEnums axis) const;
    /// On which side of a touchpad the finger is, or where the stick is pushed; None within the threshold.
    TouchpadAreaEnums GetTouchpadArea(AxisEnums axis, float threshold) const;

    /// False when the device has no such thing.
    bool TriggerHapticPulse(GazeType gazeType, uint16_t durationMicroSec);
    bool Freezed() const { return freezed; }
    void SetFreezed(bool value);
    engine::Maybe<Hand> GetHand(GazeType gazeType) const;
    /// Logs the button that went down in this frame, for whoever sets up a controller.
    void TestButtonDown() const;

    void OnCreated() override;
    void OnStarted() override;

    BOOST_DESCRIBE_CLASS(MotionController, (VR::Singleton2<MotionController>),
                         (LeftHand, RightHand, inputCtrl), (), ())

private:
    bool freezed = false;
};

}  // namespace Telvo::APPFramework::InputSDK
