#include "engine/ui/CanvasRenderer.h"

#include <algorithm>
#include <cmath>

#include "engine/render/Material.h"
#include "engine/render/Texture.h"
#include "engine/ui/Canvas.h"
#include "engine/ui/CanvasDrawing.h"

namespace engine::ui {

void CanvasRenderer::SetMesh(const CanvasMesh& mesh) {
    const bool otherKey = m_atlas;
    m_atlas = false;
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
    Changed(otherKey && m_texture);
}

void CanvasRenderer::SetAtlasMesh(const CanvasMesh& mesh) {
    const bool otherKey = !m_atlas && m_texture;
    SetMesh(mesh);
    m_atlas = true;
    if (otherKey) Changed(true);
}

void CanvasRenderer::SetTexture(Asset<engine::Texture> texture) {
    if (m_texture == texture) return;
    m_texture = std::move(texture);
    Changed(true);
}

void CanvasRenderer::SetMaterial(Asset<engine::Material> material) {
    if (m_material == material) return;
    m_material = std::move(material);
    Changed(true);
}

void CanvasRenderer::SetTint(Colour tint) {
    if (m_tint == tint) return;
    m_tint = tint;
    Changed(false);
}

void CanvasRenderer::Clear() {
    if (m_mesh.Empty()) return;
    m_mesh.Clear();
    m_bounds = {};
    Changed(false);
}

void CanvasRenderer::Changed(bool otherKey) {
    if (!m_canvas) return;
    if (otherKey)
        m_canvas->Drawing().MarkOrder();
    else
        m_canvas->Drawing().MarkChunk(m_chunk);
}

float CanvasRenderer::PixelDensity() {
    if (m_density == 0) {
        const Canvas* canvas = GetCanvas();
        m_density = canvas ? canvas->ScaleFactor() : 1;
    }
    return m_density;
}

void CanvasRenderer::OnDisabled() {
    if (m_canvas) m_canvas->Drawing().Forget(m_entry);
    m_canvas = nullptr;
    CanvasPart::OnDisabled();
}

}  // namespace engine::ui
