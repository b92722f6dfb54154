#include "client/player/laser/VRInputModule.h"

#include "client/player/rig/HeadController.h"
#include "client/player/rig/InputManager.h"
#include "client/player/rig/MotionController.h"
#include "client/player/rig/TouchEventModule.h"

namespace Telvo::APPFramework::InputSDK {

using Base = VR::VRBaseInputModule;
using GazeType = Teleport::GazeType;
using Mode = InputManager::Mode;

void VRInputModule::Activate() {
    // Distances of objects in the world are measured from the camera's near plane.
    orbix2018OrLater = true;
    Base::Activate();
}

namespace {

/// Returns whether the user can press things with this pointer's trigger now: only if the pointer has a
/// trigger and belongs to the current input mode.
bool IsTriggerInUse(GazeType source) {
    const Mode mode = InputManager::Instance()->CurMode();
    switch (source) {
        case GazeType::Reticle:
            return mode == Mode::Reticle;
        case GazeType::LeftHand:
        case GazeType::RightHand:
            return mode == Mode::Hand;
        case GazeType::Mouse:
            return mode == Mode::Mouse;
        case GazeType::Touch:
            return mode == Mode::Touch;
        default:
            return false;
    }
}

}  // namespace

/// Returns whether the pointer's trigger was pulled in this frame.
bool VRInputModule::GetTriggerPressDown(GazeType gazeType) const {
    if (!IsTriggerInUse(gazeType)) return false;
    if (gazeType == GazeType::Touch)
        return VR::TouchEventModule::Instance().TriggerPressDown(/*useMouse=*/false);
    // The base class checks the mouse button for the mouse, and the space bar for gazes and hands.
    if (Base::GetTriggerPressDown(gazeType)) return true;
    if (gazeType == GazeType::Mouse) return false;
    // Gazes and hands also have a button, on the headset or on the controller.
    return gazeType == GazeType::Reticle ? HeadController::Instance()->GetButtonDown(headTrigger)
                                         : MotionController::Instance()->GetButtonDown(gazeType, handTrigger);
}

/// Returns whether the pointer's trigger is held.
bool VRInputModule::GetTriggerPress(GazeType gazeType) const {
    if (!IsTriggerInUse(gazeType)) return false;
    if (gazeType == GazeType::Touch)
        return VR::TouchEventModule::Instance().TriggerPressing(/*useMouse=*/false);
    // The base class checks the mouse button for the mouse, and the space bar for gazes and hands.
    if (Base::GetTriggerPress(gazeType)) return true;
    if (gazeType == GazeType::Mouse) return false;
    // Gazes and hands also have a button, on the headset or on the controller.
    return gazeType == GazeType::Reticle ? HeadController::Instance()->GetButton(headTrigger)
                                         : MotionController::Instance()->GetButton(gazeType, handTrigger);
}

/// Returns whether the pointer's trigger was released in this frame.
bool VRInputModule::GetTriggerPressUp(GazeType gazeType) const {
    if (!IsTriggerInUse(gazeType)) return false;
    if (gazeType == GazeType::Touch)
        return VR::TouchEventModule::Instance().TriggerPressUp(/*useMouse=*/false);
    // The base class checks the mouse button for the mouse, and the space bar for gazes and hands.
    if (Base::GetTriggerPressUp(gazeType)) return true;
    if (gazeType == GazeType::Mouse) return false;
    // Gazes and hands also have a button, on the headset or on the controller.
    return gazeType == GazeType::Reticle ? HeadController::Instance()->GetButtonUp(headTrigger)
                                         : MotionController::Instance()->GetButtonUp(gazeType, handTrigger);
}

}  // namespace Telvo::APPFramework::InputSDK
