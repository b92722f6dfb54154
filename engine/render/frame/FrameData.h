#pragma once

#include <cstdint>
#include <vector>

#include "engine/base/Vector.h"
#include "engine/render/gpu/GpuMesh.h"

namespace engine {

class Renderer;
class SkinnedMeshRenderer;

/// What the graphics card gets for one camera's frame beside meshes and materials: a place for each drawn
/// object and a matrix for each bone. Shadows and picture share them.
class FrameData {
public:
    static constexpr size_t MostBones = 320;

    /// Empties the lists and keeps their memory.
    void Begin();
    uint64_t Frame() const { return m_frame; }

    struct Placed {
        uint32_t instance;
        /// Into the buffer of bones, in bytes; None for what has no bones.
        uint32_t bones;
    };
    static constexpr uint32_t None = UINT32_MAX;
    /// The same answer however often a renderer is asked for within a frame.
    Placed Add(Renderer& renderer, bool skinned, uint32_t lamps);
    uint32_t AddInstance(const Matrix& world, uint32_t lamps);

    void Upload();
    uint32_t InstanceBuffer() const { return m_instanceBuffer; }
    uint32_t BoneBuffer() const { return m_boneBuffer; }

private:
    uint32_t AddBones(const SkinnedMeshRenderer& renderer);

    uint64_t m_frame = 0;
    std::vector<InstanceData> m_instances;
    std::vector<Vector4> m_bones;
    uint32_t m_instanceBuffer = 0, m_boneBuffer = 0;
    size_t m_instanceRoom = 0, m_boneRoom = 0;
};

}  // namespace engine
