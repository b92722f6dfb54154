#include "client/player/rig/MotionController.h"

#include "engine/base/Log.h"

namespace Telvo::APPFramework::InputSDK {

using engine::Vector2;

void MotionController::OnCreated() { Instance(); }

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
    if (key < VR::KeyEnums::KeyCount) return key;
    const bool left = gazeType == Teleport::GazeType::LeftHand;
    if (!left && gazeType != Teleport::GazeType::RightHand) return std::nullopt;
    if (const auto pair = VR::ButtonsOf(key)) return left ? pair->first : pair->second;
    return key >= VR::KeyEnums::X && key <= VR::KeyEnums::B ? std::optional(key) : std::nullopt;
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
    const Vector2 place = GetAxisEx(axis);
    if (place == Vector2() || (threshold > 0 && place.Length() < threshold)) return TouchpadAreaEnums::None;
    if (std::abs(place.x) > std::abs(place.y))
        return place.x > 0 ? TouchpadAreaEnums::Right : TouchpadAreaEnums::Left;
    return place.y > 0 ? TouchpadAreaEnums::Front : TouchpadAreaEnums::Back;
}

}  // namespace Telvo::APPFramework::InputSDK
