#pragma once

#include "engine/physics/Physics.h"

namespace Telvo::APPFramework::InputSDK {

/// On things that a hand can hold: lets the user teleport meanwhile.
class AllowTeleportWhileAttachedToHand : public engine::Component {
public:
    bool teleportAllowed = true;
    /// While aiming, the hand touches nothing; it gets back what it touched.
    bool overrideHoverLock = true;

    BOOST_DESCRIBE_CLASS(AllowTeleportWhileAttachedToHand, (engine::Component),
                         (teleportAllowed, overrideHoverLock), (), ())
};

/// On colliders that the teleport arc passes through.
class IgnoreTeleportTrace : public engine::Component {
public:
    virtual bool IgnoreTeleport(const engine::RayHit& /*hit*/) const { return true; }

    BOOST_DESCRIBE_CLASS(IgnoreTeleportTrace, (engine::Component), (), (), ())
};

}  // namespace Telvo::APPFramework::InputSDK
