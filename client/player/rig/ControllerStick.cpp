#include "client/player/rig/ControllerStick.h"

#include <algorithm>
#include <numbers>

using engine::Vector2;
using engine::Vector3;

void ControllerStick::OnStarted() {
    m_drawer = Owner().GetComponentAbove<IStickDrawer>();
    m_mesh = engine::Asset<engine::Mesh>::Make("StickMesh");
    if (const auto renderer = GetComponent<engine::Renderer>()) renderer->SetMesh(m_mesh);
}

void ControllerStick::OnDestroyed() { m_mesh.Destroy(); }

void ControllerStick::OnAfterFrame() {
    if (!m_drawer) return;
    const bool shown = m_drawer->IsValid();
    if (const auto renderer = GetComponent<engine::Renderer>()) renderer->SetEnabled(shown);
    if (!shown) return;
    const std::vector<Vector3>& points = m_drawer->GetKeyPoints();
    if (points.size() < 2 || points == m_lastPoints) return;
    Rebuild(points);
    m_lastPoints = points;
}

void ControllerStick::Rebuild(const std::vector<Vector3>& points) {
    const size_t rings = points.size();
    const float length = engine::Distance(points[0], points[1]) * static_cast<float>(rings - 1);
    const Vector3 origin = useLocalPos ? Vector3() : Transform().Position();
    m_vertices.resize(rings * Sides);
    m_uv.resize(rings * Sides);
    m_triangles.clear();
    for (size_t ring = 0; ring < rings; ++ring) {
        const float share = static_cast<float>(ring) / static_cast<float>(rings);
        const float radius = startWidth + (endWidth - startWidth) * share;
        const Vector3 along = points[std::min(ring + 1, rings - 1)] - points[ring == 0 ? 0 : ring - 1];
        const engine::Quaternion rotation = engine::Quaternion::FromTo(Vector3::Forward(), along);
        for (int side = 0; side < Sides; ++side) {
            const float angle =
                static_cast<float>(side) * 2 * std::numbers::pi_v<float> / Sides - std::numbers::pi_v<float>;
            const size_t vertex = ring * Sides + static_cast<size_t>(side);
            m_vertices[vertex] = points[ring] +
                                 rotation * Vector3{radius * std::sin(angle), radius * std::cos(angle), 0} -
                                 origin;
            m_uv[vertex] = TextureCoordinate(ring, rings, side, length);
            if (ring + 1 == rings) continue;
            const auto near = static_cast<uint32_t>(vertex);
            const auto next = static_cast<uint32_t>(ring * Sides + static_cast<size_t>((side + 1) % Sides));
            m_triangles.insert(m_triangles.end(),
                               {near, near + Sides, next, next, near + Sides, next + Sides});
        }
    }
    m_mesh->Clear();
    m_mesh->SetVertices(m_vertices);
    m_mesh->SetUv(m_uv);
    m_mesh->SetTriangles(m_triangles);
    m_mesh->RecalculateNormals();
    m_mesh->RecalculateTangents();
}

Vector2 ControllerStick::TextureCoordinate(size_t ring, size_t rings, int side, float length) const {
    if (tileUV > 1 || tileUV <= 0) return {};
    const float share = static_cast<float>(ring) / static_cast<float>(rings);
    if (length <= 0) return {share, static_cast<float>(side) / Sides};
    const float height =
        static_cast<float>(side) / static_cast<float>(circlePointCount > 0 ? circlePointCount : Sides);
    const float first = std::min(tileDistance / length, 1.0f);
    if (first > 0 && share <= first) return {tileUV * share / first, height};
    return {tileUV + (1 - tileUV) * (share - first) / (1 - first), height};
}
