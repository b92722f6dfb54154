#pragma once

#include <cstdint>
#include <vector>

#include "engine/base/Vector.h"

namespace engine {

class GpuMesh;
class Mesh;
class SkinnedMeshRenderer;

/// A renderer's own copy of its mesh's positions and normals, with blend shapes applied. Updated when a
/// weight changes.
class BlendedMesh {
public:
    ~BlendedMesh();

    /// Returns the vertex array to draw the renderer with: that of `gpuMesh` while all weights are 0.
    static uint32_t VertexArrayFor(SkinnedMeshRenderer& renderer, const GpuMesh& gpuMesh);

private:
    void ApplyBlendShapes(const SkinnedMeshRenderer& renderer);
    void Upload(const Mesh& mesh, const GpuMesh& gpuMesh, bool isSameMesh);

    uint32_t m_vertexArray = 0, m_positionBuffer = 0, m_normalBuffer = 0;
    /// Sizes of the buffers in bytes.
    size_t m_positionBufferSize = 0, m_normalBufferSize = 0;
    /// The mesh at the last update, only for comparison, and the versions of the mesh and of the weights.
    const void* m_mesh = nullptr;
    uint32_t m_weightsVersion = 0, m_meshVersion = 0;
    /// The blended vertices. Empty while all weights are 0.
    std::vector<Vector3> m_positions, m_normals;
};

}  // namespace engine
