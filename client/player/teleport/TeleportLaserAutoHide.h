#pragma once

#include "client/player/rig/Hand.h"

namespace Telvo::APPFramework::InputSDK {

/// Hides the laser of a hand while this hand aims a teleport.
class TeleportLaserAutoHide : public engine::Component {
public:
    void OnFrame() override;
    /// Shows a hidden laser again, since the hand outlives this object.
    void OnDisabled() override { HideOnlyLaserOf(nullptr); }

    BOOST_DESCRIBE_CLASS(TeleportLaserAutoHide, (engine::Component), (), (), ())

private:
    void HideOnlyLaserOf(engine::Maybe<Hand> hand);

    engine::Ref<Hand> pointerHand;
    /// True if this component has hidden the laser, and so must show it again.
    bool m_hasHiddenLaser = false;
};

}  // namespace Telvo::APPFramework::InputSDK
