#pragma once

#include "client/player/teleport/TeleportMarkerBase.h"
#include "engine/render/Renderer.h"

namespace Telvo::APPFramework::InputSDK {

/// A target that consists of a surface: what areas and reflections have in common.
///
/// Its looks are the area materials of MoveTeleport. Without anything to draw it works all the same.
class TeleportSurface : public TeleportMarkerBase {
public:
    /// Of the mesh, in its own space.
    engine::Bounds meshBounds() const { return m_bounds; }
    /// False without a mesh.
    bool CalculateBounds();
    /// What it is tinted with now.
    engine::Colour GetTintColor() const;

    void UpdateVisuals() override;
    void Highlight(bool highlight) override;
    void SetAlpha(float tintAlpha, float alphaPercent) override;
    bool ShouldActivate(engine::Vector3 /*playerPosition*/) const override { return true; }
    bool ShouldMovePlayer() const override { return true; }

    void OnCreated() override;
    void OnStarted() override;

    BOOST_DESCRIBE_CLASS(TeleportSurface, (TeleportMarkerBase), (), (), ())

private:
    /// On its object; a model has it right below.
    engine::Ref<engine::Renderer> areaMesh;
    engine::Bounds m_bounds;
    engine::Colour visibleTintColor = engine::Colour::Clear(), highlightedTintColor = visibleTintColor,
                   lockedTintColor = visibleTintColor;
    bool highlighted = false;
};

}  // namespace Telvo::APPFramework::InputSDK
