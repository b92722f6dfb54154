#pragma once

#include <cstdint>
#include <span>
#include <vector>

#include "engine/render/frame/DrawWorld.h"
#include "engine/render/frame/FrameData.h"
#include "engine/render/frame/MaterialDraw.h"
#include "engine/render/frame/ViewData.h"
#include "engine/render/gpu/GpuMesh.h"

namespace engine {

constexpr int LastOpaqueQueue = 2500;

/// One part of a mesh with its material, ready to be drawn.
struct DrawItem {
    MaterialDraw::Use* use;
    /// None when it throws no shadow.
    MaterialDraw::Use* shadow;
    /// None for a renderer without one.
    const ShaderValues* block;
    uint32_t vertexArray, instance, bones;
    uint32_t first, count;
    uint16_t mode, indexType;
    bool mirrored;
};

/// What one view sees, in the order in which it is drawn.
///
/// Later, neighbours with equal mesh and material can become one call here.
class [[gnu::visibility("hidden")]] DrawList {
public:
    void Clear() { m_order.clear(); }
    /// Up to queue 2500 near things come first and like materials together, above the far ones do.
    void AddForPicture(uint32_t item, int queue, float distance, uint32_t material, uint32_t mesh);
    /// Like programs and meshes together.
    void AddForShadow(uint32_t item, uint32_t program, uint32_t mesh);
    void Sort();

    /// Draws the queues from `lowest` to `highest`.
    void DrawPicture(std::span<const DrawItem> items, int lowest, int highest, const FrameData& data, bool upsideDown) const;
    void DrawShadow(std::span<const DrawItem> items, const FrameData& data) const;

private:
    /// The item's number in the lowest bits, above it what decides the order.
    static constexpr int ItemBits = 20;
    static constexpr int QueueShift = 51;

    std::vector<uint64_t> m_order, m_spare;
};

/// Everything that a camera's frame draws, picture and shadows, found in one go.
class [[gnu::visibility("hidden")]] Visible {
public:
    /// The first frustum is the view's own, others are the sun's. Places and bones go to `data`.
    void Find(const View& view, std::span<const Frustum> frustums, const Lighting& lighting, FrameData& data);

    std::span<const DrawItem> Items() const { return m_items; }
    const DrawList& List(size_t view) const { return m_lists[view]; }

private:
    void Add(const DrawWorld& world, DrawWorld::Seen seen, const View& view, const Lighting& lighting, FrameData& data);
    struct Part;
    void AddPart(const Part& common, const GpuMesh::Part& part, const Material& material);
    MaterialDraw::Use* ShadowOf(MaterialDraw& draw, bool skinned);

    static constexpr size_t MostViews = 3;
    std::vector<DrawWorld::Seen> m_seen;
    std::vector<DrawItem> m_items;
    std::vector<MaterialDraw::Use*> m_shadows;
    DrawList m_lists[MostViews];
    uint64_t m_frame = 0;
};

}  // namespace engine
