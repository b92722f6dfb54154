#include "engine/ui/CanvasRenderer.h"

#include <algorithm>
#include <cmath>

#include "engine/render/Material.h"
#include "engine/render/Texture.h"
#include "engine/ui/Canvas.h"
#include "engine/ui/CanvasDrawing.h"

namespace engine::ui {

void CanvasRenderer::SetMesh(const CanvasMesh& mesh) { CopyMesh(mesh, /*usesAtlas=*/false); }
void CanvasRenderer::SetAtlasMesh(const CanvasMesh& mesh) { CopyMesh(mesh, /*usesAtlas=*/true); }

/// Copies the mesh, and calculates the rectangle around its vertices. `usesAtlas`: whether its texture is the
/// atlas.
void CanvasRenderer::CopyMesh(const CanvasMesh& mesh, bool usesAtlas) {
    m_usesAtlas = usesAtlas;
    // assign() reuses the memory of the previous mesh.
    m_mesh.vertices.assign(mesh.vertices.begin(), mesh.vertices.end());
    m_mesh.indices.assign(mesh.indices.begin(), mesh.indices.end());

    m_bounds = {};
    if (!m_mesh.vertices.empty()) {
        Vector2 low{INFINITY, INFINITY}, high{-INFINITY, -INFINITY};
        for (const CanvasVertex& vertex : m_mesh.vertices) {
            low = {std::min(low.x, vertex.position.x), std::min(low.y, vertex.position.y)};
            high = {std::max(high.x, vertex.position.x), std::max(high.y, vertex.position.y)};
        }
        m_bounds = {low.x, low.y, high.x - low.x, high.y - low.y};
    }

    CanvasDrawing::OnRendererChanged(*this);
}

void CanvasRenderer::SetTexture(Asset<engine::Texture> texture) {
    if (m_texture == texture) return;
    m_texture = std::move(texture);
    CanvasDrawing::OnRendererChanged(*this);
}

void CanvasRenderer::SetMaterial(Asset<engine::Material> material) {
    if (m_material == material) return;
    m_material = std::move(material);
    CanvasDrawing::OnRendererChanged(*this);
}

void CanvasRenderer::SetTint(Colour tint) {
    if (m_tint == tint) return;
    m_tint = tint;
    CanvasDrawing::OnRendererChanged(*this);
}

void CanvasRenderer::OnResized() { CanvasDrawing::OnRendererChanged(*this); }

void CanvasRenderer::Clear() {
    if (m_mesh.Empty()) return;
    m_mesh.Clear();
    m_bounds = {};
    CanvasDrawing::OnRendererChanged(*this);
}

float CanvasRenderer::PixelDensity() {
    // From the first call on, CanvasDrawing keeps `m_density` up to date.
    const bool isFirstCall = m_density == 0;
    if (isFirstCall) {
        const Canvas* canvas = GetCanvas();
        m_density = canvas ? canvas->Drawing().DensityFor(*this) : 1;
    }
    return m_density;
}

}  // namespace engine::ui
