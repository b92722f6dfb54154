#pragma once

#include "client/player/teleport/MoveTeleport.h"
#include "client/player/teleport/TeleportArea.h"
#include "client/player/teleport/TeleportLaserPointer.h"
#include "client/player/teleport/TeleportPoint.h"
#include "client/player/teleport/TeleportReflection.h"

// How users of headsets get about, as scene scripts know it. Targets and pointers are the rig's own kinds
// under these names.

namespace Telvo::VR {

namespace Kit = APPFramework::InputSDK;

/// Hands a scene's settings to the rig's teleport once, when it's created. Its object needs a TeleportArc,
/// and a line renderer below it, when the scene has no teleport of the rig's.
class MoveTeleport : public Kit::TeleportSettings {
public:
    engine::Ref<Kit::MoveTeleport> internalMoveTeleport;

    /// The last one created, or one that the scene has; none without one.
    static engine::Maybe<MoveTeleport> instance();

    // What the rig's teleport does now.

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

/// For scripts: the rig heeds marks of its own kind only.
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
