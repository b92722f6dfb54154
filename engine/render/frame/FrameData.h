#pragma once

#include <cstdint>
#include <vector>

#include "engine/base/Vector.h"
#include "engine/render/frame/DrawWorld.h"

namespace engine {

class SkinnedMeshRenderer;

/// What the graphics card gets for one camera's frame beside meshes and materials: a place for each drawn
/// object and a matrix for each bone. Shadows and picture share them.
class [[gnu::visibility("hidden")]] FrameData {
public:
    static constexpr size_t MostBones = 320;

    /// Empties the lists and keeps their memory.
    void Begin();

    static constexpr uint32_t None = UINT32_MAX;
    /// Where the matrices of a renderer's bones begin in their buffer, in bytes.
    uint32_t AddBones(const SkinnedMeshRenderer& renderer);
    /// The number of the added place.
    uint32_t AddInstance(const InstanceData& instance, uint32_t lamps) {
        m_instances.push_back(instance);
        m_instances.back().lamps = lamps;
        return static_cast<uint32_t>(m_instances.size() - 1);
    }
    /// Adds a place once more, behind all others.
    uint32_t Repeat(uint32_t number) {
        m_instances.push_back(InstanceData(m_instances[number]));
        return static_cast<uint32_t>(m_instances.size() - 1);
    }
    InstanceData& Instance(uint32_t number) { return m_instances[number]; }

    void Upload();
    uint32_t InstanceBuffer() const { return m_instanceBuffer; }
    uint32_t BoneBuffer() const { return m_boneBuffer; }

private:
    std::vector<InstanceData> m_instances;
    std::vector<Vector4> m_bones;
    uint32_t m_instanceBuffer = 0, m_boneBuffer = 0;
    size_t m_instanceRoom = 0, m_boneRoom = 0;
};

}  // namespace engine
