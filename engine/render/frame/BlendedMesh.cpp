#include "engine/render/frame/BlendedMesh.h"

#include "engine/render/Renderer.h"
#include "engine/render/gpu/Context.h"
#include "engine/render/gpu/Functions.h"
#include "engine/render/gpu/GpuMesh.h"

namespace engine {

BlendedMesh::~BlendedMesh() {
    DiscardGpuObject(GpuObject::VertexArray, m_vertexArray);
    DiscardGpuObject(GpuObject::Buffer, m_positionBuffer);
    DiscardGpuObject(GpuObject::Buffer, m_normalBuffer);
}

uint32_t BlendedMesh::VertexArrayFor(SkinnedMeshRenderer& renderer, const GpuMesh& gpu) {
    const Mesh& mesh = *renderer.Mesh();
    if (mesh.BlendShapeCount() == 0 || renderer.weights.empty()) return gpu.vertexArray;
    if (!renderer.m_blended) renderer.m_blended = std::make_shared<BlendedMesh>();
    BlendedMesh& own = *renderer.m_blended;
    const bool sameMesh = own.m_mesh == &mesh && own.m_meshVersion == gpu.version;
    if (sameMesh && own.m_weightsVersion == renderer.m_weightsVersion)
        return own.m_positions.empty() ? gpu.vertexArray : own.m_vertexArray;

    own.m_mesh = &mesh;
    own.m_meshVersion = gpu.version;
    own.m_weightsVersion = renderer.m_weightsVersion;
    own.ApplyBlendShapes(renderer);
    if (own.m_positions.empty()) return gpu.vertexArray;
    FillBuffer(GL_ARRAY_BUFFER, own.m_positionBuffer, own.m_positionRoom, own.m_positions.data(),
               own.m_positions.size() * sizeof(Vector3));
    FillBuffer(GL_ARRAY_BUFFER, own.m_normalBuffer, own.m_normalRoom, own.m_normals.data(),
               own.m_normals.size() * sizeof(Vector3));
    if (!sameMesh || own.m_vertexArray == 0)
        gpu.SetUpVertexArray(mesh, own.m_vertexArray, own.m_positionBuffer,
                             own.m_normals.empty() ? 0 : own.m_normalBuffer);
    return own.m_vertexArray;
}

/// Calculates `m_positions` and `m_normals` from the weights. Leaves both empty if all weights are 0.
void BlendedMesh::ApplyBlendShapes(const SkinnedMeshRenderer& renderer) {
    const Mesh& mesh = *renderer.Mesh();
    m_positions.clear();
    m_normals.clear();
    const size_t count = std::min(renderer.weights.size(), mesh.BlendShapeCount());
    for (size_t slot = 0; slot < count; ++slot) {
        const float part = renderer.weights[slot] / 100;
        if (part == 0) continue;
        if (m_positions.empty()) {
            m_positions.assign(mesh.Vertices().begin(), mesh.Vertices().end());
            m_normals.assign(mesh.Normals().begin(), mesh.Normals().end());
        }
        for (const Mesh::ShapeMove& move : mesh.BlendShapeMoves(slot)) {
            if (move.vertex >= m_positions.size()) continue;
            m_positions[move.vertex] += move.move * part;
            if (move.vertex < m_normals.size()) m_normals[move.vertex] += move.normalMove * part;
        }
    }
}

}  // namespace engine
