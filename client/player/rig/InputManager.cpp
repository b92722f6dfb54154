#include "client/player/rig/InputManager.h"

#include <algorithm>

#include "client/framework/LoggerUtils.h"
#include "client/player/rig/HeadController.h"
#include "client/player/rig/MotionController.h"
#include "client/player/rig/TouchEventModule.h"

namespace Telvo::APPFramework::InputSDK {

namespace {

using GazeType = InputManager::GazeType;
using Mode = InputManager::Mode;

/// The pointer types that the user works with in each mode, in the order in which they are shown.
constexpr struct {
    Mode mode;
    GazeType source;
} Sources[] = {{Mode::Reticle, GazeType::Reticle},
               {Mode::ReticleCountDown, GazeType::ReticleCountDown},
               {Mode::Hand, GazeType::LeftHand},
               {Mode::Hand, GazeType::RightHand},
               {Mode::HandGesture, GazeType::LeftHandGesture},
               {Mode::HandGesture, GazeType::RightHandGesture},
               {Mode::Mouse, GazeType::Mouse},
               {Mode::Touch, GazeType::Touch}};

/// Returns whether the user works with this pointer type in this mode.
bool IsUsedIn(Mode mode, GazeType source) {
    return std::any_of(std::begin(Sources), std::end(Sources),
                       [&](const auto& entry) { return entry.mode == mode && entry.source == source; });
}

}  // namespace

void InputManager::OnCreated() {
    // Look up the instance now, so that IsInstanceValid() returns true from here on.
    Instance();
}
void InputManager::OnEnabled() { OnModeEnter(curMode); }
void InputManager::OnDisabled() { OnModeExit(curMode); }

// ---- Modes

void InputManager::SetCurMode(Mode value) {
    if (value == curMode) return;
    // A disabled manager shows no pointers, so it only stores the mode.
    if (!ActiveAndEnabled()) {
        curMode = value;
        return;
    }
    OnModeExit(curMode);
    curMode = value;
    OnModeEnter(value);
    OnModeChange.Raise(value);
}

/// Shows the mode's pointers whose devices are present.
void InputManager::OnModeEnter(Mode mode) {
    for (const auto& entry : Sources) {
        if (entry.mode == mode && Check(entry.source)) ShowSource(entry.source, /*show=*/true);
    }
    // Forget a touch that began in the previous mode.
    if (mode == Mode::Touch) VR::TouchEventModule::Instance().Clear();
}

/// Hides the mode's pointers.
void InputManager::OnModeExit(Mode mode) {
    for (const auto& entry : Sources) {
        if (entry.mode == mode && Check(entry.source)) ShowSource(entry.source, /*show=*/false);
    }
    // Don't let Instance() create a TouchEventModule just to clear it.
    if (mode == Mode::Touch && VR::TouchEventModule::IsInstanceValid())
        VR::TouchEventModule::Instance().Clear();
}

bool InputManager::TypeActive(GazeType type) const {
    return curMode != Mode::Mouse && curMode != Mode::Touch && IsUsedIn(curMode, type);
}

// ---- Pointer types that are present

void InputManager::HandDetected(const std::string& name, GazeType type) {
    Add(type);
    if (ActiveAndEnabled() && IsUsedIn(curMode, type)) ShowSource(type, /*show=*/true);
    OnHandDetected.Raise(name, type);
}

void InputManager::HandLost(const std::string& name, GazeType type) {
    VR::DebugWrapper::LogFormat("InputManager::OnHandLost name:{0} GazeType:{1}", name,
                                engine::EnumName(type));
    if (!Remove(type)) return;
    if (ActiveAndEnabled() && IsUsedIn(curMode, type)) ShowSource(type, /*show=*/false);
    OnHandLost.Raise(name, type);
}

bool InputManager::Remove(GazeType type) {
    if (!Check(type)) return false;
    m_presentTypes = m_presentTypes & ~type;
    return true;
}

// ---- Showing and hiding

/// Shows or hides the hand or the head's pointer that belongs to `type`.
void InputManager::ShowSource(GazeType type, bool show) {
    const GazeType handTypes =
        GazeType::LeftHand | GazeType::RightHand | GazeType::LeftHandGesture | GazeType::RightHandGesture;
    const bool isHand = HasAny(handTypes, type);
    if (isHand)
        ShowHand(type, show);
    else  // The head shows only one pointer at a time.
        SetHeadGazeType(show ? type : GazeType::None);
}

bool InputManager::ShowHand(GazeType type, bool show) {
    if (type != GazeType::LeftHand && type != GazeType::RightHand) return false;
    // Don't let Instance() create a MotionController just to hide a hand.
    if (!show && !MotionController::IsInstanceValid()) return false;
    const auto hand = MotionController::Instance()->GetHand(type);
    if (hand) hand->Owner().SetActive(show);
    return hand;
}

bool InputManager::SetHeadGazeType(GazeType type) {
    // Don't let Instance() create a HeadController just to hide its pointers.
    if (type == GazeType::None && !HeadController::IsInstanceValid()) return false;
    HeadController::Instance()->SetType(type);
    return true;
}

}  // namespace Telvo::APPFramework::InputSDK
