#pragma once

#include <cstdint>
#include <vector>

#include "engine/base/Vector.h"

namespace engine {

class GpuMesh;
class SkinnedMeshRenderer;

/// A renderer's own vertices while blend shapes reshape its mesh: positions and normals, mixed when a weight
/// has changed.
class BlendedMesh {
public:
    ~BlendedMesh();

    /// The vertex array to draw: the mesh's own while all weights are 0.
    static uint32_t Use(SkinnedMeshRenderer& renderer, const GpuMesh& mesh);

private:
    void Mix(const SkinnedMeshRenderer& renderer);

    uint32_t m_vertexArray = 0, m_positionBuffer = 0, m_normalBuffer = 0;
    size_t m_positionRoom = 0, m_normalRoom = 0;
    uint32_t m_weightsVersion = 0, m_meshVersion = 0;
    const void* m_mesh = nullptr;
    std::vector<Vector3> m_positions, m_normals;
};

}  // namespace engine
