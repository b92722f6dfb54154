#pragma once

#include "client/player/teleport/TeleportMarkerBase.h"
#include "engine/render/Renderer.h"

namespace Telvo::APPFramework::InputSDK {

/// Base class for teleport targets that are surfaces: TeleportArea and TeleportReflection.
///
/// The surface is drawn with the area materials of MoveTeleport. Without a renderer it's invisible, but still
/// works as a target.
class TeleportSurface : public TeleportMarkerBase {
public:
    /// Returns the bounds of the surface's mesh, in the mesh's local space.
    engine::Bounds meshBounds() const { return m_bounds; }
    /// Updates meshBounds(). Returns false if there is no mesh.
    bool CalculateBounds();
    /// Returns the tint for the surface's state: locked, highlighted or neither.
    engine::Colour GetTintColor() const;

    void UpdateVisuals() override;
    void Highlight(bool highlight) override;
    void SetAlpha(float tintOpacity, float opacityShare) override;
    bool ShouldActivate(engine::Vector3 /*playerPosition*/) const override { return true; }
    bool ShouldMovePlayer() const override { return true; }

    void OnCreated() override;
    void OnStarted() override;

    BOOST_DESCRIBE_CLASS(TeleportSurface, (TeleportMarkerBase), (), (), ())

private:
    /// The surface's renderer. It's on this object, or below it if the surface comes from a model file.
    engine::Ref<engine::Renderer> areaMesh;
    engine::Bounds m_bounds;
    engine::Colour visibleTintColor = engine::Colour::Clear(), highlightedTintColor = visibleTintColor,
                   lockedTintColor = visibleTintColor;
    bool highlighted = false;
};

}  // namespace Telvo::APPFramework::InputSDK
