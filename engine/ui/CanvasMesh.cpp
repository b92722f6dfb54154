#include "engine/ui/CanvasMesh.h"

#include <cmath>

namespace engine::ui {

uint32_t PackColour(Colour colour) {
    const auto byte = [](float channel) {
        return static_cast<uint32_t>(std::lrintf(Clamp01(channel) * 255));
    };
    return byte(colour.r) | byte(colour.g) << 8 | byte(colour.b) << 16 | byte(colour.a) << 24;
}

Colour UnpackColour(uint32_t packed) {
    const auto channel = [&](int shift) { return static_cast<float>(packed >> shift & 0xFF) / 255; };
    return {channel(0), channel(8), channel(16), channel(24)};
}

/// Adds a rectangle with two triangles.
void VertexBuilder::AddQuad(const Rectangle& place, uint32_t colour, const Rectangle& uv) {
    const auto first = static_cast<uint32_t>(m_mesh.vertices.size());
    AddVertex({place.x, place.y, 0}, colour, {uv.x, uv.y});
    AddVertex({place.x, place.Top(), 0}, colour, {uv.x, uv.Top()});
    AddVertex({place.Right(), place.Top(), 0}, colour, {uv.Right(), uv.Top()});
    AddVertex({place.Right(), place.y, 0}, colour, {uv.Right(), uv.y});
    AddTriangle(first, first + 1, first + 2);
    AddTriangle(first, first + 2, first + 3);
}

void VertexBuilder::FillMesh(CanvasMesh& mesh) const {
    mesh.vertices.assign(m_mesh.vertices.begin(), m_mesh.vertices.end());
    mesh.indices.assign(m_mesh.indices.begin(), m_mesh.indices.end());
}

}  // namespace engine::ui
