#include "engine/render/LineRenderer.h"

#include <algorithm>

#include "engine/render/Camera.h"

namespace engine {

void LineRenderer::OnAfterFrame() {
    if (!m_band) m_band = Asset<engine::Mesh>::Make("Line");
    if (mesh != m_band) SetMesh(m_band);
    const auto camera = Camera::Main();
    UpdateMesh(camera ? camera->Transform().Position() : Transform().Position() + Vector3::Up());
}

void LineRenderer::OnDestroyed() { m_band.Destroy(); }

void LineRenderer::UpdateMesh(Vector3 eye) {
    const size_t count = m_points.size() < 2 ? 0 : m_points.size();
    m_vertices.clear(), m_coordinates.clear(), m_colours.clear(), m_triangles.clear();
    const Matrix intoObject = Transform().WorldMatrix().Inverse();
    for (size_t i = 0; i < count; ++i) {
        const float share = static_cast<float>(i) / static_cast<float>(count - 1);
        const Vector3 along = m_points[std::min(i + 1, count - 1)] - m_points[i == 0 ? 0 : i - 1];
        const Vector3 side =
            Cross(eye - m_points[i], along).Normalised() * (Lerp(startWidth, endWidth, share) / 2);
        for (const float edge : {-1.0f, 1.0f}) {
            m_vertices.push_back(intoObject.TransformPoint(m_points[i] + side * edge));
            m_coordinates.push_back({share, edge / 2 + 0.5f});
            m_colours.push_back(Lerp(startColour, endColour, share));
        }
        if (i + 1 == count) continue;
        const auto at = static_cast<uint32_t>(2 * i);
        m_triangles.insert(m_triangles.end(), {at, at + 2, at + 1, at + 1, at + 2, at + 3});
    }
    m_band->Clear();
    m_band->SetVertices(m_vertices);
    m_band->SetUv(m_coordinates);
    m_band->SetColours(m_colours);
    m_band->SetTriangles(m_triangles);
}

}  // namespace engine
