#pragma once

#include "client/player/rig/MotionController.h"

namespace Telvo::VR {

/// The buttons of the two controllers. The rig has one; a scene may bring another, with an input of its own.
///
///     if (MotionController::Instance()->GetButtonDown(GazeType::LeftHand, KeyEnums::Select)) Grab();
class MotionController : public APPFramework::InputSDK::MotionController {
    BOOST_DESCRIBE_CLASS(MotionController, (APPFramework::InputSDK::MotionController), (), (), ())
};

}  // namespace Telvo::VR
