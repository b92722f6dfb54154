#include "client/player/control/VrPhysicalJoystick.h"

namespace Telvo::Zuzi::QEL::MetaCore {

using APPFramework::InputSDK::MotionController;

void VrPhysicalJoystick::OnStarted() { player = APPFramework::InputSDK::Player::Instance(); }

void VrPhysicalJoystick::OnFrame() {
    if (player && player->leftHand()) PlayerMove4DirectionStickLogic(VR::AxisEnums::TouchpadLeft);
}

void VrPhysicalJoystick::PlayerMove4DirectionStickLogic(VR::AxisEnums axis) {
    if (!player->trackingOriginTransform) return engine::LogError("[Vask] trackingOriginTransform not found");
    AxisMov = MotionController::Instance()->GetAxisEx(axis);
}

}  // namespace Telvo::Zuzi::QEL::MetaCore
