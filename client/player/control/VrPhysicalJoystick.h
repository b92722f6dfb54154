#pragma once

#include "client/player/control/AbstractJoystick.h"
#include "client/player/rig/MotionController.h"
#include "client/player/rig/Player.h"

namespace Telvo::Zuzi::QEL::MetaCore {

/// The touchpad of the left hand's controller.
class VrPhysicalJoystick : public AbstractJoystick {
public:
    float Horizontal() const override { return AxisMov.x; }
    float Vertical() const override { return AxisMov.y; }
    /// Reads a pair of axes.
    void PlayerMove4DirectionStickLogic(VR::AxisEnums axis);

    void OnStarted() override;
    void OnFrame() override;

    BOOST_DESCRIBE_CLASS(VrPhysicalJoystick, (AbstractJoystick), (), (), ())

private:
    engine::Vector2 AxisMov;
    engine::Ref<APPFramework::InputSDK::Player> player;
};

}  // namespace Telvo::Zuzi::QEL::MetaCore
