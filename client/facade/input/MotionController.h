#pragma once

#include "client/player/rig/MotionController.h"

namespace Telvo::VR {

/// Gives scripts access to the buttons of the user's two hand controllers. The client has a MotionController
/// of its own; a scene may contain another one, with a different `inputCtrl`.
///
///     if (MotionController::Instance()->GetButtonDown(GazeType::LeftHand, KeyEnums::Select)) Grab();
class MotionController : public APPFramework::InputSDK::MotionController {
    BOOST_DESCRIBE_CLASS(MotionController, (APPFramework::InputSDK::MotionController), (), (), ())
};

}  // namespace Telvo::VR
