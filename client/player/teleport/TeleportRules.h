#pragma once

#include "engine/physics/Physics.h"

namespace Telvo::APPFramework::InputSDK {

/// Lets the user teleport while a hand holds this object.
class AllowTeleportWhileAttachedToHand : public engine::Component {
public:
    bool teleportAllowed = true;
    /// If true, the hand touches no other objects while it aims a teleport. Afterwards, it touches objects as
    /// before.
    bool overrideHoverLock = true;

    BOOST_DESCRIBE_CLASS(AllowTeleportWhileAttachedToHand, (engine::Component),
                         (teleportAllowed, overrideHoverLock), (), ())
};

/// Lets the teleport arc pass through the colliders on this object.
class IgnoreTeleportTrace : public engine::Component {
public:
    virtual bool IgnoreTeleport(const engine::RayHit& /*hit*/) const { return true; }

    BOOST_DESCRIBE_CLASS(IgnoreTeleportTrace, (engine::Component), (), (), ())
};

}  // namespace Telvo::APPFramework::InputSDK
