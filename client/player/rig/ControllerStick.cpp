#include "client/player/rig/ControllerStick.h"

#include <algorithm>
#include <numbers>

using engine::Vector2;
using engine::Vector3;

void ControllerStick::OnStarted() {
    m_path = Owner().GetComponentAbove<IStickDrawer>();
    m_mesh = engine::Asset<engine::Mesh>::Make("StickMesh");
    if (const auto renderer = GetComponent<engine::Renderer>()) renderer->SetMesh(m_mesh);
}

void ControllerStick::OnDestroyed() { m_mesh.Destroy(); }

/// Draws the stick along its path, or hides it while the path isn't valid.
void ControllerStick::OnAfterFrame() {
    if (!m_path) return;

    const bool isVisible = m_path->IsValid();
    if (const auto renderer = GetComponent<engine::Renderer>()) renderer->SetEnabled(isVisible);
    if (!isVisible) return;

    const std::vector<Vector3>& points = m_path->GetKeyPoints();
    const bool isUnchanged = points == m_lastPoints;
    if (points.size() < 2 || isUnchanged) return;
    Rebuild(points);
    m_lastPoints = points;
}

/// Builds the mesh: a tube with a ring of vertices around each key point.
void ControllerStick::Rebuild(const std::vector<Vector3>& points) {
    const size_t rings = points.size();
    // The key points are taken to be equally far apart.
    const float length = engine::Distance(points[0], points[1]) * static_cast<float>(rings - 1);
    // The vertices are in the stick's local space. Key points in world space are converted by subtracting the
    // stick's position, since such a stick mustn't be rotated or scaled.
    const Vector3 origin = useLocalPos ? Vector3() : Transform().Position();

    m_vertices.resize(rings * Sides);
    m_uv.resize(rings * Sides);
    m_triangles.clear();
    for (size_t ring = 0; ring < rings; ++ring) {
        PlaceRing(points, ring, origin);
        for (int side = 0; side < Sides; ++side)
            m_uv[ring * Sides + static_cast<size_t>(side)] = TextureCoordinate(ring, rings, side, length);
        const bool isLast = ring + 1 == rings;
        if (!isLast) ConnectToNextRing(ring);
    }

    m_mesh->Clear();
    m_mesh->SetVertices(m_vertices);
    m_mesh->SetUv(m_uv);
    m_mesh->SetTriangles(m_triangles);
    m_mesh->RecalculateNormals();
    m_mesh->RecalculateTangents();
}

/// Places the vertices of the ring around a key point, relative to `origin`. The mesh has one ring for each
/// key point.
void ControllerStick::PlaceRing(const std::vector<Vector3>& points, size_t ring, Vector3 origin) {
    const size_t rings = points.size();
    // `startWidth` and `endWidth` are radii. The share stays below 1, so the last ring doesn't quite reach
    // `endWidth`.
    const float share = static_cast<float>(ring) / static_cast<float>(rings);
    const float radius = startWidth + (endWidth - startWidth) * share;

    // The ring is perpendicular to the line between the neighbouring key points.
    const Vector3& previous = points[ring == 0 ? 0 : ring - 1];
    const Vector3& next = points[std::min(ring + 1, rings - 1)];
    const engine::Quaternion rotation = engine::Quaternion::FromTo(Vector3::Forward(), next - previous);

    for (int side = 0; side < Sides; ++side) {
        const float angle =
            static_cast<float>(side) * 2 * std::numbers::pi_v<float> / Sides - std::numbers::pi_v<float>;
        const Vector3 onCircle{radius * std::sin(angle), radius * std::cos(angle), 0};
        m_vertices[ring * Sides + static_cast<size_t>(side)] = points[ring] + rotation * onCircle - origin;
    }
}

/// Adds the triangles between a ring of vertices and the next ring: two for each side of the stick.
void ControllerStick::ConnectToNextRing(size_t ring) {
    for (int side = 0; side < Sides; ++side) {
        // The last side ends at the ring's first vertex.
        const int nextSide = (side + 1) % Sides;
        const auto vertex = static_cast<uint32_t>(ring * Sides + static_cast<size_t>(side));
        const auto neighbour = static_cast<uint32_t>(ring * Sides + static_cast<size_t>(nextSide));
        m_triangles.insert(m_triangles.end(), {vertex, vertex + Sides, neighbour});
        m_triangles.insert(m_triangles.end(), {neighbour, vertex + Sides, neighbour + Sides});
    }
}

/// Returns the texture coordinate of a vertex. In the texture, x runs along the stick and y around it.
/// `rings`: number of rings; `length`: the stick's length.
Vector2 ControllerStick::TextureCoordinate(size_t ring, size_t rings, int side, float length) const {
    const bool isTileInvalid = tileUV > 1 || tileUV <= 0;
    if (isTileInvalid) return {};

    const float alongStick = static_cast<float>(ring) / static_cast<float>(rings);
    if (length <= 0) return {alongStick, static_cast<float>(side) / Sides};

    const int sidesPerRepeat = circlePointCount > 0 ? circlePointCount : Sides;
    const float v = static_cast<float>(side) / static_cast<float>(sidesPerRepeat);

    // The first `tileDistance` metres of the stick show the left part of the texture, which is `tileUV` wide.
    // The rest of the stick shows the right part.
    const float beginningShare = std::min(tileDistance / length, 1.0f);
    const bool isInBeginning = beginningShare > 0 && alongStick <= beginningShare;
    if (isInBeginning) return {tileUV * alongStick / beginningShare, v};
    return {tileUV + (1 - tileUV) * (alongStick - beginningShare) / (1 - beginningShare), v};
}
