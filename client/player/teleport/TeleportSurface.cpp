#include "client/player/teleport/TeleportSurface.h"

#include "client/player/teleport/MoveTeleport.h"

namespace Telvo::APPFramework::InputSDK {

using engine::Asset;
using engine::Colour;
using engine::Material;

namespace {

/// Returns the tint of a material, which may be null.
Colour TintOf(const Asset<Material>& material) {
    return material ? material->ColourOrDefault(MoveTeleport::TintColor()) : Colour::Clear();
}

}  // namespace

void TeleportSurface::OnCreated() {
    areaMesh = Owner().GetComponentBelow<engine::Renderer>(/*withInactive=*/true);
    CalculateBounds();
}

void TeleportSurface::OnStarted() {
    const auto teleport = MoveTeleport::instance();
    if (!teleport) return;
    // SetAlpha() changes the tint of the surface's own material, so store the original tints for it.
    visibleTintColor = TintOf(teleport->areaVisibleMaterial);
    highlightedTintColor = TintOf(teleport->areaHighlightedMaterial);
    lockedTintColor = TintOf(teleport->areaLockedMaterial);
}

bool TeleportSurface::CalculateBounds() {
    if (!areaMesh || !areaMesh->Mesh()) return false;
    m_bounds = areaMesh->Mesh()->GetBounds();
    return true;
}

void TeleportSurface::UpdateVisuals() {
    const auto teleport = MoveTeleport::instance();
    if (areaMesh && teleport)
        areaMesh->SetSharedMaterial(locked ? teleport->areaLockedMaterial : teleport->areaVisibleMaterial);
}

void TeleportSurface::Highlight(bool highlight) {
    if (locked) return;
    highlighted = highlight;
    const auto teleport = MoveTeleport::instance();
    if (areaMesh && teleport)
        areaMesh->SetSharedMaterial(highlight ? teleport->areaHighlightedMaterial
                                              : teleport->areaVisibleMaterial);
}

Colour TeleportSurface::GetTintColor() const {
    if (locked) return lockedTintColor;
    return highlighted ? highlightedTintColor : visibleTintColor;
}

/// Sets the surface's opacity to a share of its normal opacity, which its tint contains.
void TeleportSurface::SetAlpha(float /*tintOpacity*/, float opacityShare) {
    const Asset<Material> material = areaMesh ? areaMesh->OwnMaterial() : nullptr;
    if (!material) return;
    Colour tint = GetTintColor();
    tint.a *= opacityShare;
    material->SetColour(MoveTeleport::TintColor(), tint);
}

}  // namespace Telvo::APPFramework::InputSDK
