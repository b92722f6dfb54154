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
    orbix2018OrLater = true;
    Base::Activate();
}

namespace {

/// Returns whether the current input mode uses this pointer. Always false for pointers without a trigger.
bool IsInUse(GazeType source) {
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

// The next three functions check the trigger of the pointer's own device. The base class checks the mouse
// button, and the space bar for all other pointers.

bool VRInputModule::GetTriggerPressDown(GazeType gazeType) const {
    if (!IsInUse(gazeType)) return false;
    if (gazeType == GazeType::Touch)
        return VR::TouchEventModule::Instance().TriggerPressDown(/*useMouse=*/false);
    // The mouse has only its button. Other pointers have the space key, and their controller's trigger.
    if (Base::GetTriggerPressDown(gazeType)) return true;
    if (gazeType == GazeType::Mouse) return false;
    return gazeType == GazeType::Reticle ? HeadController::Instance()->GetButtonDown(headTrigger)
                                         : MotionController::Instance()->GetButtonDown(gazeType, handTrigger);
}

bool VRInputModule::GetTriggerPress(GazeType gazeType) const {
    if (!IsInUse(gazeType)) return false;
    if (gazeType == GazeType::Touch)
        return VR::TouchEventModule::Instance().TriggerPressing(/*useMouse=*/false);
    // The mouse has only its button. Other pointers have the space key, and their controller's trigger.
    if (Base::GetTriggerPress(gazeType)) return true;
    if (gazeType == GazeType::Mouse) return false;
    return gazeType == GazeType::Reticle ? HeadController::Instance()->GetButton(headTrigger)
                                         : MotionController::Instance()->GetButton(gazeType, handTrigger);
}

bool VRInputModule::GetTriggerPressUp(GazeType gazeType) const {
    if (!IsInUse(gazeType)) return false;
    if (gazeType == GazeType::Touch)
        return VR::TouchEventModule::Instance().TriggerPressUp(/*useMouse=*/false);
    // The mouse has only its button. Other pointers have the space key, and their controller's trigger.
    if (Base::GetTriggerPressUp(gazeType)) return true;
    if (gazeType == GazeType::Mouse) return false;
    return gazeType == GazeType::Reticle ? HeadController::Instance()->GetButtonUp(headTrigger)
                                         : MotionController::Instance()->GetButtonUp(gazeType, handTrigger);
}

}  // namespace Telvo::APPFramework::InputSDK
