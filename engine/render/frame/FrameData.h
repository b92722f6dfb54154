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
    /// Adds an instance and returns its index.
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

    /// Adds a renderer to a row: a linked list of renderers with the same mesh and material.
    /// AddRowInstances() later stores their instances side by side. `object`: the renderer's index in
    /// DrawWorld. `after`: the last entry of the row, or None to begin a new row. Returns the index of the
    /// new entry.
    uint32_t AddToRow(uint32_t object, uint32_t lamps, uint32_t after) {
        if (m_rowCount == m_rows.size()) m_rows.resize(m_rowCount * 2 + 64);
        m_rows[m_rowCount] = {object, lamps, None};
        if (after != None) m_rows[after].next = m_rowCount;
        return m_rowCount++;
    }
    /// Adds the instances of a row. `first`: the row's first entry, or None for no row.
    void AddRowInstances(uint32_t first) {
        const DrawWorld& world = DrawWorld::Get();
        for (uint32_t i = first; i != None; i = m_rows[i].next)
            AddInstance(world.InstanceAt(m_rows[i].object), m_rows[i].lamps);
    }
    InstanceData& Instance(uint32_t number) { return m_instances[number]; }

    void Upload();
    uint32_t InstanceBuffer() const { return m_instanceBuffer; }
    uint32_t BoneBuffer() const { return m_boneBuffer; }

private:
    /// An entry of a row; see AddToRow(). `next`: index of the row's next entry, or None.
    struct RowEntry {
        uint32_t object, lamps, next;
    };
    void MakeRoom(uint32_t count) { m_instances.resize((m_instanceCount + count) * 2); }

    // The next two lists are longer than their content, so that adding to them is cheap. `m_instanceCount`
    // and `m_rowCount` are the lengths in use.
    std::vector<InstanceData> m_instances;
    std::vector<RowEntry> m_rows;
    uint32_t m_instanceCount = 0, m_rowCount = 0;
    /// Three rows for each bone's matrix.
    std::vector<Vector4> m_bones;
    uint32_t m_instanceBuffer = 0, m_boneBuffer = 0;
    /// Sizes of the buffers in bytes.
    size_t m_instanceBufferSize = 0, m_boneBufferSize = 0;
};

}  // namespace engine
