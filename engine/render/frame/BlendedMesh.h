#pragma once

#include <cstdint>
#include <vector>

#include "engine/base/Vector.h"

namespace engine {

class GpuMesh;
class SkinnedMeshRenderer;

/// A renderer's own copy of its mesh's positions and normals, with blend shapes applied. Updated when a
/// weight changes.
class BlendedMesh {
public:
    ~BlendedMesh();

    /// Returns the vertex array to draw the renderer with: that of `mesh` while all weights are 0.
    static uint32_t VertexArrayFor(SkinnedMeshRenderer& renderer, const GpuMesh& mesh);

private:
    void ApplyBlendShapes(const SkinnedMeshRenderer& renderer);

    uint32_t m_vertexArray = 0, m_positionBuffer = 0, m_normalBuffer = 0;
    size_t m_positionRoom = 0, m_normalRoom = 0;
    uint32_t m_weightsVersion = 0, m_meshVersion = 0;
    const void* m_mesh = nullptr;
    std::vector<Vector3> m_positions, m_normals;
};

}  // namespace engine
