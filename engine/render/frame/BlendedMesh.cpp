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

uint32_t BlendedMesh::VertexArrayFor(SkinnedMeshRenderer& renderer, const GpuMesh& gpuMesh) {
    const Mesh& mesh = *renderer.Mesh();
    const bool hasBlendShapes = mesh.BlendShapeCount() > 0 && !renderer.weights.empty();
    if (!hasBlendShapes) return gpuMesh.vertexArray;

    if (!renderer.m_blended) renderer.m_blended = std::make_shared<BlendedMesh>();
    BlendedMesh& blended = *renderer.m_blended;

    const bool isSameMesh = blended.m_mesh == &mesh && blended.m_meshVersion == gpuMesh.version;
    const bool isUpToDate = isSameMesh && blended.m_weightsVersion == renderer.m_weightsVersion;
    if (!isUpToDate) {
        blended.m_mesh = &mesh;
        blended.m_meshVersion = gpuMesh.version;
        blended.m_weightsVersion = renderer.m_weightsVersion;
        // If all weights are 0, this leaves the positions empty, and there is nothing to upload.
        blended.ApplyBlendShapes(renderer);
        if (!blended.m_positions.empty()) blended.Upload(mesh, gpuMesh, isSameMesh);
    }

    const bool areAllWeightsZero = blended.m_positions.empty();
    return areAllWeightsZero ? gpuMesh.vertexArray : blended.m_vertexArray;
}

/// Uploads the blended positions and normals. `isSameMesh`: false if the mesh has changed since the last
/// call.
void BlendedMesh::Upload(const Mesh& mesh, const GpuMesh& gpuMesh, bool isSameMesh) {
    FillBuffer(GL_ARRAY_BUFFER, m_positionBuffer, m_positionBufferSize, m_positions.data(),
               m_positions.size() * sizeof(Vector3));
    FillBuffer(GL_ARRAY_BUFFER, m_normalBuffer, m_normalBufferSize, m_normals.data(),
               m_normals.size() * sizeof(Vector3));

    // The vertex array refers to the buffers, so it stays valid when only their content changes.
    const bool hasVertexArray = isSameMesh && m_vertexArray != 0;
    const bool hasNormals = !m_normals.empty();
    if (!hasVertexArray)
        gpuMesh.SetUpVertexArray(mesh, m_vertexArray, m_positionBuffer, hasNormals ? m_normalBuffer : 0);
}

/// Calculates `m_positions` and `m_normals` from the weights. Leaves both empty if all weights are 0.
void BlendedMesh::ApplyBlendShapes(const SkinnedMeshRenderer& renderer) {
    const Mesh& mesh = *renderer.Mesh();
    m_positions.clear();
    m_normals.clear();

    const size_t shapeCount = std::min(renderer.weights.size(), mesh.BlendShapeCount());
    for (size_t shape = 0; shape < shapeCount; ++shape) {
        const float weight = renderer.weights[shape] / 100;  // from percent
        if (weight == 0) continue;

        // The first shape with a weight begins with the mesh's own vertices.
        if (m_positions.empty()) {
            m_positions.assign(mesh.Vertices().begin(), mesh.Vertices().end());
            m_normals.assign(mesh.Normals().begin(), mesh.Normals().end());
        }

        for (const Mesh::ShapeMove& move : mesh.BlendShapeMoves(shape)) {
            if (move.vertex >= m_positions.size()) continue;
            m_positions[move.vertex] += move.move * weight;
            if (move.vertex < m_normals.size()) m_normals[move.vertex] += move.normalMove * weight;
        }
    }
}

}  // namespace engine
