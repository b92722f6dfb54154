#pragma once

#include "client/player/rig/Teleport.h"
#include "engine/physics/Collider.h"

// Components for scenes in which the user throws things. They only store values for the scene's scripts, and
// do nothing themselves.

namespace Telvo::VR::Demo {

class DemoThrowable : public Teleport {
public:
    float ChargingRate = 3, MaxThrowSpeed = 10, ThrowInitDistance = 0.3f;
    engine::Ref<engine::SceneObject> ThrowInfo;

    engine::Maybe<engine::Rigidbody> rb() const { return GetComponent<engine::Rigidbody>(); }
    bool Attached() const { return false; }
    bool Charging() const { return false; }
    float Speed() const { return 0; }

    BOOST_DESCRIBE_CLASS(DemoThrowable, (Teleport),
                         (ChargingRate, MaxThrowSpeed, ThrowInitDistance, ThrowInfo), (), ())
};

class DemoResetThrowable : public engine::Component {
public:
    engine::Ref<DemoThrowable> TargetThrowable;
    bool AutoReset = true;
    float AutoResetElevation = -10;

    void Reset() {}

    BOOST_DESCRIBE_CLASS(DemoResetThrowable, (engine::Component),
                         (TargetThrowable, AutoReset, AutoResetElevation, Reset), (), ())
};

class DemoThrowSpeedInfo : public engine::Component {
public:
    engine::Ref<DemoThrowable> TargetThrowable;
    engine::Ref<engine::SceneObject> SpeedBG, SpeedFill;

    BOOST_DESCRIBE_CLASS(DemoThrowSpeedInfo, (engine::Component), (TargetThrowable, SpeedBG, SpeedFill), (),
                         ())
};

}  // namespace Telvo::VR::Demo
