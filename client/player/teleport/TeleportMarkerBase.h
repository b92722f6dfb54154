#pragma once

#include "engine/physics/Physics.h"

namespace Telvo::APPFramework::InputSDK {

/// Something that the teleport arc can land on: the base of all targets.
///
/// MoveTeleport collects the targets of the loaded scenes when it starts, shows them when somebody aims, and
/// tells the one under the arc that it is meant.
class TeleportMarkerBase : public engine::Component {
public:
    /// Shown, but refused.
    bool locked = false;
    /// Whether aiming shows it.
    bool markerActive = true;

    /// Whether the ring lies around the place where the arc meets it.
    virtual bool showReticle() const { return true; }
    /// Takes the user there when ShouldMovePlayer() leaves that to the target.
    virtual void TeleportPlayer(engine::Vector3 /*pointedAtPosition*/) {}
    virtual bool HitValid(const engine::RayHit& /*hit*/) const { return true; }
    /// Gives it its usual or its locked look.
    virtual void UpdateVisuals() = 0;
    virtual void Highlight(bool highlight) = 0;
    /// `tintAlpha` is the opacity that it gets; `alphaPercent` the share of its own one, 0 to 1.
    virtual void SetAlpha(float tintAlpha, float alphaPercent) = 0;
    /// Whether aiming shows it while the user's feet are at this place.
    virtual bool ShouldActivate(engine::Vector3 playerPosition) const = 0;
    virtual bool ShouldMovePlayer() const = 0;

    void SetLocked(bool value) {
        locked = value;
        UpdateVisuals();
    }

    BOOST_DESCRIBE_CLASS(TeleportMarkerBase, (engine::Component), (locked, markerActive), (), ())
};

}  // namespace Telvo::APPFramework::InputSDK
