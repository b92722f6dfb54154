#include "client/venue/particles/CrowdMesh.h"

#include "client/venue/MakeTransparent.h"

using engine::Vector3;

CrowdMesh::CrowdMesh(engine::Renderer& renderer, const engine::Asset<engine::Texture>& sheet, size_t people)
    : m_mesh(engine::Asset<engine::Mesh>::Make(renderer.Owner().Name())),
      m_positions(people * CornersPerPerson),
      m_textureCoordinates(people * CornersPerPerson) {
    if (const auto material = renderer.OwnMaterial()) {
        material->SetMainTexture(sheet);
        MakeTransparent(*material);
        // Disable back-face culling, because people on the stage see the triangles from behind.
        material->SetInteger("_Cull", 0);
    }

    const Vector3 downwards{0, -1, 0};
    m_mesh->SetVertices(m_positions);
    m_mesh->SetNormals(std::vector<Vector3>(m_positions.size(), downwards));
    std::vector<uint32_t> indices(people * CornersPerPerson);
    for (uint32_t i = 0; i < indices.size(); i += CornersPerPerson) {
        indices[i] = i;
        indices[i + 1] = i + 2;
        indices[i + 2] = i + 1;
    }
    m_mesh->SetTriangles(indices);

    // Without a sprite sheet, the triangles would be black. Show nobody then.
    if (sheet) renderer.SetMesh(m_mesh);
}

/// The person is drawn on a triangle that stands on one corner.
void CrowdMesh::Place(size_t person, const Vector3& seat, float scale, const TriangleSize& triangle,
                      float rise) {
    // The mesh has other axes than the hall: x points to the back, y upwards, z to the side.
    const Vector3 foot{seat.y, seat.z + rise, seat.x};
    const Vector3 middleOfUpperEdge = foot + Vector3{-triangle.forward, triangle.height, 0} * scale;
    const Vector3 halfUpperEdge{0, 0, triangle.halfWidth * scale};

    Vector3* corner = &m_positions[person * CornersPerPerson];
    corner[0] = foot;
    corner[1] = middleOfUpperEdge + halfUpperEdge;
    corner[2] = middleOfUpperEdge - halfUpperEdge;
}

void CrowdMesh::SetCell(size_t person, float left, float bottom, float width, float height) {
    // Same order as in Place(): the foot, then both ends of the upper edge.
    engine::Vector2* corner = &m_textureCoordinates[person * CornersPerPerson];
    corner[0] = {left, bottom};
    corner[1] = {left + width, bottom};
    corner[2] = {left, bottom + height};
    m_textureCoordinatesChanged = true;
}

void CrowdMesh::Apply() {
    m_mesh->SetVertices(m_positions);
    if (m_textureCoordinatesChanged) {
        m_textureCoordinatesChanged = false;
        m_mesh->SetUv(m_textureCoordinates);
    }
    m_mesh->RecalculateBounds();
}
