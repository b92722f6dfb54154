#include "client/player/rig/MotionController.h"

#include "engine/base/Log.h"

namespace Telvo::APPFramework::InputSDK {

using engine::Vector2;

void MotionController::OnCreated() {
    // Look up the instance now, so that IsInstanceValid() returns true from here on.
    Instance();
}

void MotionController::OnStarted() {
    if (!inputCtrl) inputCtrl = GetComponent<VR::InputController>();
}

void MotionController::SetFreezed(bool value) {
    freezed = value;
    if (inputCtrl) inputCtrl->SetFreeze(value);
}

engine::Maybe<Hand> MotionController::GetHand(GazeType gazeType) const {
    if (gazeType == GazeType::LeftHand) return LeftHand.Get();
    if (gazeType == GazeType::RightHand) return RightHand.Get();
    return nullptr;
}

bool MotionController::TriggerHapticPulse(GazeType gazeType, uint16_t durationMicroSec) {
    return !freezed && inputCtrl && inputCtrl->TriggerHapticPulse(gazeType, durationMicroSec);
}

// ---- Buttons

bool MotionController::GetButton(KeyEnums key) const {
    return !freezed && inputCtrl && inputCtrl->GetButton(key);
}
bool MotionController::GetButtonDown(KeyEnums key) const {
    return !freezed && inputCtrl && inputCtrl->GetButtonDown(key);
}
bool MotionController::GetButtonUp(KeyEnums key) const {
    return !freezed && inputCtrl && inputCtrl->GetButtonUp(key);
}

namespace {

/// Returns the button that `key` means on the hand `gazeType`, or `std::nullopt` if this hand has no such
/// button.
std::optional<VR::KeyEnums> ButtonOf(Teleport::GazeType gazeType, VR::KeyEnums key) {
    // The keys before KeyCount, such as SelectLeft, are buttons of one particular hand already.
    if (key < VR::KeyEnums::KeyCount) return key;

    const bool isLeft = gazeType == Teleport::GazeType::LeftHand;
    const bool isRight = gazeType == Teleport::GazeType::RightHand;
    if (!isLeft && !isRight) return std::nullopt;

    const auto leftAndRight = VR::ButtonsOf(key);
    if (leftAndRight) return isLeft ? leftAndRight->first : leftAndRight->second;

    // The buttons X, Y, A and B have no left and right versions.
    const bool isLetterButton = key >= VR::KeyEnums::X && key <= VR::KeyEnums::B;
    if (!isLetterButton) return std::nullopt;
    return key;
}

}  // namespace

bool MotionController::GetButton(GazeType gazeType, KeyEnums key) const {
    const auto button = ButtonOf(gazeType, key);
    return button && GetButton(*button);
}
bool MotionController::GetButtonDown(GazeType gazeType, KeyEnums key) const {
    const auto button = ButtonOf(gazeType, key);
    return button && GetButtonDown(*button);
}
bool MotionController::GetButtonUp(GazeType gazeType, KeyEnums key) const {
    const auto button = ButtonOf(gazeType, key);
    return button && GetButtonUp(*button);
}

bool MotionController::GetSelectButton(GazeType gazeType) const {
    return GetButton(gazeType, KeyEnums::Select);
}
bool MotionController::GetSelectButtonDown(GazeType gazeType) const {
    return GetButtonDown(gazeType, KeyEnums::Select);
}
bool MotionController::GetSelectButtonUp(GazeType gazeType) const {
    return GetButtonUp(gazeType, KeyEnums::Select);
}

void MotionController::TestButtonDown() const {
    for (int i = 0; i < static_cast<int>(KeyEnums::KeyCount); ++i) {
        const auto key = static_cast<KeyEnums>(i);
        if (!GetButtonDown(key)) continue;
        // `inputCtrl` isn't null: without it, GetButtonDown() returns false.
        const auto name = inputCtrl->getKeyEnumName(i);
        engine::LogInfo("TestButtonDown :{0}{1}", engine::EnumName(key), name ? " (" + *name + ")" : "");
        return;
    }
}

// ---- Axes

float MotionController::GetAxis(AxisEnums axis) const {
    return !freezed && inputCtrl ? inputCtrl->GetAxis(axis) : 0;
}

Vector2 MotionController::GetAxisEx(AxisEnums axis) const {
    switch (axis) {
        case AxisEnums::TouchpadLeft:
            return {GetAxis(AxisEnums::TouchpadXLeft), GetAxis(AxisEnums::TouchpadYLeft)};
        case AxisEnums::TouchpadRight:
            return {GetAxis(AxisEnums::TouchpadXRight), GetAxis(AxisEnums::TouchpadYRight)};
        case AxisEnums::ThumbstickLeft:
            return {GetAxis(AxisEnums::ThumbstickXLeft), GetAxis(AxisEnums::ThumbstickYLeft)};
        case AxisEnums::ThumbstickRight:
            return {GetAxis(AxisEnums::ThumbstickXRight), GetAxis(AxisEnums::ThumbstickYRight)};
        default:
            return {};
    }
}

VR::TouchpadAreaEnums MotionController::GetTouchpadArea(AxisEnums axis, float threshold) const {
    const Vector2 position = GetAxisEx(axis);
    // The exact centre also means that nobody touches the touchpad.
    const bool isCentred = position == Vector2() || (threshold > 0 && position.Length() < threshold);
    if (isCentred) return TouchpadAreaEnums::None;

    const bool isMoreSideways = std::abs(position.x) > std::abs(position.y);
    if (isMoreSideways) return position.x > 0 ? TouchpadAreaEnums::Right : TouchpadAreaEnums::Left;
    return position.y > 0 ? TouchpadAreaEnums::Front : TouchpadAreaEnums::Back;
}

}  // namespace Telvo::APPFramework::InputSDK
