#pragma once

#include "engine/physics/Physics.h"

namespace Telvo::APPFramework::InputSDK {

/// Base class for teleport targets: objects on which the teleport arc can land.
///
/// MoveTeleport collects the targets of the loaded scenes when it starts. When the user aims, it activates
/// the targets and highlights the one that the arc hits.
class TeleportMarkerBase : public engine::Component {
public:
    /// If true, the target is shown, but the user can't teleport to it.
    bool locked = false;
    /// Whether MoveTeleport activates the target when the user aims.
    bool markerActive = true;

    /// Returns whether a ring marks the point at which the arc hits the target.
    virtual bool showReticle() const { return true; }
    /// Teleports the user. Only called if ShouldMovePlayer() returns false; otherwise MoveTeleport does it.
    virtual void TeleportPlayer(engine::Vector3 /*pointedAtPosition*/) {}
    virtual bool HitValid(const engine::RayHit& /*hit*/) const { return true; }
    /// Updates the target's appearance, which depends on whether it's locked.
    virtual void UpdateVisuals() = 0;
    virtual void Highlight(bool highlight) = 0;
    /// Sets the target's opacity, which is passed in two forms: `tintOpacity` is the opacity itself,
    /// `opacityShare` a factor from 0 to 1 for the target's normal opacity. Subclasses may use either of
    /// them.
    virtual void SetAlpha(float tintOpacity, float opacityShare) = 0;
    /// Returns whether to activate the target when a user who stands at `playerPosition` aims a teleport.
    virtual bool ShouldActivate(engine::Vector3 playerPosition) const = 0;
    virtual bool ShouldMovePlayer() const = 0;

    void SetLocked(bool value) {
        locked = value;
        UpdateVisuals();
    }

    BOOST_DESCRIBE_CLASS(TeleportMarkerBase, (engine::Component), (locked, markerActive), (), ())
};

}  // namespace Telvo::APPFramework::InputSDK
