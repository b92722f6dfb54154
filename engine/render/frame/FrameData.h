#pragma once

#include <algorithm>
#include <cstdint>
#include <vector>

#include "engine/base/Vector.h"
#include "engine/render/frame/DrawWorld.h"

namespace engine {

class SkinnedMeshRenderer;

/// Data that a camera's frame uploads besides meshes and materials: an InstanceData for each drawn object,
/// and a matrix for each bone. The frame's shadow map is drawn with the same data.
class [[gnu::visibility("hidden")]] FrameData {
public:
    static constexpr size_t MostBones = 320;

    /// Empties the lists and keeps their memory.
    void Clear();

    static constexpr uint32_t None = UINT32_MAX;
    /// Adds the matrices of a renderer's bones. Returns where they begin in the bone buffer, in bytes.
    uint32_t AddBones(const SkinnedMeshRenderer& renderer);
    /// Adds an instance and returns its index. `lamps`: a bit for each lamp whose light reaches the object.
    uint32_t AddInstance(const InstanceData& instance, uint32_t lamps) {
        if (m_instanceCount == m_instances.size()) MakeRoom(1);
        InstanceData& added = m_instances[m_instanceCount];
        added = instance;
        added.lamps = lamps;
        return m_instanceCount++;
    }
    /// Returns the index that the next instance gets.
    uint32_t InstanceCount() const { return m_instanceCount; }
    /// Copies `count` instances, from index `first` on, to the end of the list.
    void CopyInstances(uint32_t first, uint32_t count) {
        if (m_instanceCount + count > m_instances.size()) MakeRoom(count);
        std::copy_n(&m_instances[first], count, &m_instances[m_instanceCount]);
        m_instanceCount += count;
    }

    /// Adds a renderer to a chain: a linked list of renderers with the same mesh and material.
    /// AddChainInstances() later stores their instances side by side. `renderer`: its index in DrawWorld.
    /// `after`: the last entry of the chain, or None to begin a new chain. Returns the index of the new
    /// entry.
    uint32_t AddToChain(uint32_t renderer, uint32_t lamps, uint32_t after) {
        if (m_chainEntryCount == m_chainEntries.size()) m_chainEntries.resize(m_chainEntryCount * 2 + 64);
        m_chainEntries[m_chainEntryCount] = {renderer, lamps, None};
        if (after != None) m_chainEntries[after].next = m_chainEntryCount;
        return m_chainEntryCount++;
    }
    /// Adds the instances of a chain. `first`: the chain's first entry, or None for no chain.
    void AddChainInstances(uint32_t first) {
        const DrawWorld& world = DrawWorld::Get();
        for (uint32_t i = first; i != None; i = m_chainEntries[i].next)
            AddInstance(world.InstanceAt(m_chainEntries[i].renderer), m_chainEntries[i].lamps);
    }
    InstanceData& Instance(uint32_t number) { return m_instances[number]; }

    void Upload();
    uint32_t InstanceBuffer() const { return m_instanceBuffer; }
    uint32_t BoneBuffer() const { return m_boneBuffer; }

private:
    /// An entry of a chain; see AddToChain(). `next`: index of the chain's next entry, or None.
    struct ChainEntry {
        uint32_t renderer, lamps, next;
    };
    void MakeRoom(uint32_t count) { m_instances.resize((m_instanceCount + count) * 2); }

    // The next two lists are longer than their content, so that adding to them is cheap. `m_instanceCount`
    // and `m_chainEntryCount` are the lengths in use.
    std::vector<InstanceData> m_instances;
    std::vector<ChainEntry> m_chainEntries;
    uint32_t m_instanceCount = 0, m_chainEntryCount = 0;
    /// Number of rows that are stored of each bone's matrix.
    static constexpr size_t RowsPerBone = 3;
    /// The rows of all bones' matrices, one bone after the other.
    std::vector<Vector4> m_bones;
    uint32_t m_instanceBuffer = 0, m_boneBuffer = 0;
    /// Sizes of the buffers in bytes.
    size_t m_instanceBufferSize = 0, m_boneBufferSize = 0;
};

}  // namespace engine
