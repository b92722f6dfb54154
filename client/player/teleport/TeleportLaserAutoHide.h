#pragma once

#include "client/player/rig/Hand.h"

namespace Telvo::APPFramework::InputSDK {

/// Hides the usual laser of the hand that aims a teleport.
class TeleportLaserAutoHide : public engine::Component {
public:
    void OnFrame() override;
    /// The rig outlives this object.
    void OnDisabled() override { Follow(nullptr); }

    BOOST_DESCRIBE_CLASS(TeleportLaserAutoHide, (engine::Component), (), (), ())

private:
    void Follow(engine::Maybe<Hand> hand);

    engine::Ref<Hand> pointerHand;
    /// It was this component that hid it.
    bool LaserHided = false;
};

}  // namespace Telvo::APPFramework::InputSDK
