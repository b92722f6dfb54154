#include "engine/render/LineRenderer.h"

#include <algorithm>

#include "engine/render/Camera.h"

namespace engine {

/// Updates the line's mesh in every frame, so that it always faces the main camera.
void LineRenderer::OnAfterFrame() {
    if (!m_band) m_band = Asset<engine::Mesh>::Make("Line");
    // A new component shows no mesh yet. A copied one still shows the original's, which it must not change.
    if (mesh != m_band) SetMesh(m_band);

    // Without a main camera, let the line face upwards.
    const auto camera = Camera::Main();
    const Vector3 eye = camera ? camera->Transform().Position() : Transform().Position() + Vector3::Up();
    UpdateMesh(eye);
}

void LineRenderer::OnDestroyed() { m_band.Destroy(); }

/// Fills the line's mesh, `m_band`: a flat band along the points that faces the position `eye`.
void LineRenderer::UpdateMesh(Vector3 eye) {
    m_vertices.clear();
    m_uv.clear();
    m_colours.clear();
    m_triangles.clear();

    // A single point makes no line.
    const size_t count = m_points.size() < 2 ? 0 : m_points.size();
    const Matrix worldToObject = Transform().WorldMatrix().Inverse();
    for (size_t i = 0; i < count; ++i) {
        // From 0 at the first point to 1 at the last.
        const float progress = static_cast<float>(i) / static_cast<float>(count - 1);
        const Vector3& previous = m_points[i == 0 ? 0 : i - 1];
        const Vector3& next = m_points[std::min(i + 1, count - 1)];
        const Vector3 along = next - previous;
        const float halfWidth = Lerp(startWidth, endWidth, progress) / 2;
        const Vector3 toEdge = Cross(eye - m_points[i], along).Normalised() * halfWidth;

        // Each point has two vertices, one on each edge of the band.
        for (const float edge : {-1.0f, 1.0f}) {
            m_vertices.push_back(worldToObject.TransformPoint(m_points[i] + toEdge * edge));
            const float v = edge / 2 + 0.5f;  // 0 at one edge, 1 at the other
            m_uv.push_back({progress, v});
            m_colours.push_back(Lerp(startColour, endColour, progress));
        }

        // Two triangles connect them to the vertices of the next point.
        const bool isLast = i + 1 == count;
        if (isLast) continue;
        const auto first = static_cast<uint32_t>(2 * i);
        m_triangles.insert(m_triangles.end(), {first, first + 2, first + 1, first + 1, first + 2, first + 3});
    }

    m_band->Clear();
    m_band->SetVertices(m_vertices);
    m_band->SetUv(m_uv);
    m_band->SetColours(m_colours);
    m_band->SetTriangles(m_triangles);
}

}  // namespace engine
