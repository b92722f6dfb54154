#pragma once

#include "client/player/teleport/MoveTeleport.h"
#include "client/player/teleport/TeleportArea.h"
#include "client/player/teleport/TeleportLaserPointer.h"
#include "client/player/teleport/TeleportPoint.h"
#include "client/player/teleport/TeleportReflection.h"

// Teleporting in a headset, for scene scripts. Most classes here are the client's own classes under the names
// that scripts use.

namespace Telvo::VR {

namespace Kit = APPFramework::InputSDK;

/// Copies the scene's settings for teleporting to the client's own MoveTeleport, which does the teleporting.
/// If there is none, adds one to this component's object. That object then also needs a TeleportArc and,
/// below it, a LineRenderer.
class MoveTeleport : public Kit::TeleportSettings {
public:
    engine::Ref<Kit::MoveTeleport> internalMoveTeleport;

    /// Returns the instance that was created last. If it's gone, returns one from the loaded scenes, or null
    /// if they contain none.
    static engine::Maybe<MoveTeleport> instance();

    // The next functions get or set the state of `internalMoveTeleport`.

    bool Active() const { return internalMoveTeleport && internalMoveTeleport->Active(); }
    void SetActive(bool value) {
        if (internalMoveTeleport) internalMoveTeleport->SetActive(value);
    }
    engine::Maybe<Kit::Hand> PointerHand() const {
        return internalMoveTeleport ? internalMoveTeleport->PointerHand() : nullptr;
    }
    bool Visible() const { return internalMoveTeleport && internalMoveTeleport->Visible(); }
    bool IsTeleporting() const { return internalMoveTeleport && internalMoveTeleport->IsTeleporting(); }
    bool IsRotation() const { return internalMoveTeleport && internalMoveTeleport->IsRotation(); }

    void OnCreated() override;

    BOOST_DESCRIBE_CLASS(MoveTeleport, (Kit::TeleportSettings), (internalMoveTeleport), (), ())
};

/// Scripts can use this class and IgnoreTeleportTrace for themselves, but neither affects teleporting. The
/// client only looks for its own classes with the same names.
class AllowTeleportWhileAttachedToHand : public engine::Component {
public:
    bool teleportAllowed = true, overrideHoverLock = true;

    BOOST_DESCRIBE_CLASS(AllowTeleportWhileAttachedToHand, (engine::Component),
                         (teleportAllowed, overrideHoverLock), (), ())
};
class IgnoreTeleportTrace : public engine::Component {
public:
    virtual bool IgnoreTeleport(const engine::RayHit& /*hit*/) const { return true; }

    BOOST_DESCRIBE_CLASS(IgnoreTeleportTrace, (engine::Component), (), (), ())
};

using TeleportMarkerBase = Kit::TeleportMarkerBase;

#define OSTREL_TELEPORT_PART(Name)                          \
    class Name : public Kit::Name {                         \
        BOOST_DESCRIBE_CLASS(Name, (Kit::Name), (), (), ()) \
    };
OSTREL_TELEPORT_PART(TeleportArc)
OSTREL_TELEPORT_PART(TeleportArea)
OSTREL_TELEPORT_PART(TeleportCameraMask)
OSTREL_TELEPORT_PART(TeleportLaserPointer)
OSTREL_TELEPORT_PART(TeleportPoint)
OSTREL_TELEPORT_PART(TeleportReflection)
#undef OSTREL_TELEPORT_PART

}  // namespace Telvo::VR
