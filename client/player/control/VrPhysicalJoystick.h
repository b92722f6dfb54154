#pragma once

#include "client/player/control/AbstractJoystick.h"
#include "client/player/rig/MotionController.h"
#include "client/player/rig/Player.h"

namespace Telvo::Zuzi::QEL::MetaCore {

/// Uses the touchpad of the left controller as a joystick.
class VrPhysicalJoystick : public AbstractJoystick {
public:
    float Horizontal() const override { return AxisMov.x; }
    float Vertical() const override { return AxisMov.y; }
    /// Sets the joystick's axes to the position of the finger on a touchpad, or to the push of a thumbstick.
    void PlayerMove4DirectionStickLogic(VR::AxisEnums axis);

    void OnStarted() override;
    void OnFrame() override;

    BOOST_DESCRIBE_CLASS(VrPhysicalJoystick, (AbstractJoystick), (), (), ())

private:
    engine::Vector2 AxisMov;
    engine::Ref<APPFramework::InputSDK::Player> player;
};

}  // namespace Telvo::Zuzi::QEL::MetaCore
