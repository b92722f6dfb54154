#include "client/venue/particles/CrowdMesh.h"

#include "client/venue/MakeTransparent.h"

using engine::Vector3;

CrowdMesh::CrowdMesh(engine::Renderer& renderer, const engine::Asset<engine::Texture>& sheet, size_t people)
    : m_mesh(engine::Asset<engine::Mesh>::Make(renderer.Owner().Name())),
      m_corners(people * 3),
      m_cells(people * 3) {
    if (const auto material = renderer.OwnMaterial()) {
        material->SetMainTexture(sheet);
        MakeTransparent(*material);
        // Disable back-face culling, because people on the stage see the triangles from behind.
        material->SetInteger("_Cull", 0);
    }
    m_mesh->SetVertices(m_corners);
    m_mesh->SetNormals(std::vector<Vector3>(m_corners.size(), {0, -1, 0}));
    std::vector<uint32_t> indices(people * 3);
    for (uint32_t i = 0; i < indices.size(); i += 3) {
        indices[i] = i;
        indices[i + 1] = i + 2;
        indices[i + 2] = i + 1;
    }
    m_mesh->SetTriangles(indices);

    // Without a sprite sheet, the triangles would be black. Show nobody then.
    if (sheet) renderer.SetMesh(m_mesh);
}

void CrowdMesh::Place(size_t person, const Vector3& seat, float scale, const Form& form, float rise) {
    // The mesh has other axes than the hall: x points to the back, y upwards, z to the side.
    const Vector3 foot{seat.y, seat.z + rise, seat.x};
    const Vector3 middleOfUpperEdge = foot + Vector3{-form.forward, form.height, 0} * scale;
    const Vector3 halfUpperEdge{0, 0, form.halfWidth * scale};

    Vector3* corner = &m_corners[person * 3];
    corner[0] = foot;
    corner[1] = middleOfUpperEdge + halfUpperEdge;
    corner[2] = middleOfUpperEdge - halfUpperEdge;
}

void CrowdMesh::SetCell(size_t person, float left, float bottom, float width, float height) {
    // Same order as in Place(): the foot, then both ends of the upper edge.
    engine::Vector2* corner = &m_cells[person * 3];
    corner[0] = {left, bottom};
    corner[1] = {left + width, bottom};
    corner[2] = {left, bottom + height};
    m_cellsChanged = true;
}

void CrowdMesh::Apply() {
    m_mesh->SetVertices(m_corners);
    if (m_cellsChanged) {
        m_cellsChanged = false;
        m_mesh->SetUv(m_cells);
    }
    m_mesh->RecalculateBounds();
}
