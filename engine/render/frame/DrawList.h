#pragma once

#include <algorithm>
#include <array>
#include <bit>
#include <cstdint>
#include <optional>
#include <span>
#include <vector>

#include "engine/render/frame/DrawWorld.h"
#include "engine/render/frame/FrameData.h"
#include "engine/render/frame/MaterialDraw.h"
#include "engine/render/frame/ViewData.h"
#include "engine/render/gpu/GpuMesh.h"

namespace engine {

struct DrawFilter;

constexpr int LastOpaqueQueue = 2500;

/// One part of a mesh with its material, ready to be drawn.
struct DrawItem {
    /// Leaves all open, since every member is set at once.
    DrawItem() {}

    MaterialDraw::Use* use;
    /// None when it can't be lit later.
    MaterialDraw::Use* surface;
    /// None when it throws no shadow.
    MaterialDraw::Use* shadow;
    /// None for a renderer without one.
    const ShaderValues* block;
    uint32_t vertexArray, bones;
    /// Where its objects' places begin, and how many stand there side by side. Others wait in a row; see FrameData.
    uint32_t instance, instances, row;
    GpuMesh::Range range;
    /// What OpenGL calls triangles, lines or points.
    uint8_t mode;
    bool wideIndices, mirrored;
    /// Its places stand beside those of others that are drawn with it.
    bool gathered;
};

/// What one view sees, in the order in which it is drawn. Neighbours with equal mesh and material are one
/// call.
class [[gnu::visibility("hidden")]] DrawList {
public:
    /// See render::JoinDraws().
    static inline bool joins = true;

    void Clear() { m_added.clear(); }

    /// What a material adds to the order of its items: up to queue 2500 near things come first and like
    /// materials together, above the far ones do.
    static uint64_t OrderOf(int queue, uint32_t material) {
        const uint64_t order = static_cast<uint64_t>(std::clamp(queue, 0, 8191)) << QueueShift;
        return queue > LastOpaqueQueue ? order
                                       : order | static_cast<uint64_t>(material & 0x7fff) << MaterialShift;
    }
    /// For shadows like programs and meshes stand together.
    static uint64_t OrderOf(uint32_t program) {
        return static_cast<uint64_t>(program & 0x7fff) << MaterialShift;
    }

    /// Metres: the order knows nothing nearer.
    static constexpr float Nearest = 0.5f;
    /// The distance's power of two: within a step like materials stand together.
    static uint32_t StepOf(float distance) {
        return std::min<uint32_t>((std::bit_cast<uint32_t>(std::max(distance, Nearest)) >> 23) - 126, 15);
    }
    /// Where an item of that material stands in a picture.
    static uint64_t PicturePlace(uint32_t item, uint64_t order, float distance, uint32_t mesh) {
        const uint32_t bits = std::bit_cast<uint32_t>(std::max(distance, Nearest));
        if (order >= static_cast<uint64_t>(LastOpaqueQueue + 1) << QueueShift)
            return order | static_cast<uint64_t>(~bits & 0x7fffffff) << ItemBits | item;
        return order | static_cast<uint64_t>(StepOf(distance)) << StepShift |
               static_cast<uint64_t>(mesh & 0xfff) << ItemBits | item;
    }
    static uint64_t ShadowPlace(uint32_t item, uint64_t order, uint32_t mesh) {
        return order | static_cast<uint64_t>(mesh & 0xfff) << ItemBits | item;
    }
    void Add(uint64_t place) { m_added.push_back(place); }
    /// Costs next to nothing when the same was added as the last time.
    void Sort();
    /// After Sort(): finds what can be drawn together, whose places then stand side by side in `data`. The
    /// use is what the view takes of an item.
    void Join(std::span<DrawItem> items, MaterialDraw::Use * DrawItem::*use, FrameData & data);

    /// What is lit later, or all that isn't.
    enum class Kind : uint8_t { Surfaces, Lit };
    /// Draws the queues from `lowest` to `highest`.
    void DrawPicture(std::span<const DrawItem> items, int lowest, int highest, const FrameData& data,
                     bool upsideDown, std::optional<Kind> kind = {}) const;
    void DrawShadow(std::span<const DrawItem> items, const FrameData& data) const;
    /// What the filter lets through. `over` is its material for plain and skinned meshes; none stands for
    /// their own.
    void DrawAgain(std::span<const DrawItem> items, const DrawFilter& filter,
                   const std::array<MaterialDraw::Use*, 2>* over, const FrameData& data, bool upsideDown)
        const;

private:
    /// The item's number in the lowest bits, above it what decides the order.
    static constexpr int ItemBits = 20;
    static constexpr uint64_t ItemMask = (1u << ItemBits) - 1;
    static constexpr int MaterialShift = 32, StepShift = 47, QueueShift = 51;

    std::vector<uint64_t> m_added;
    /// In order, and what was added when it was made.
    std::vector<uint64_t> m_order, m_sorted;
    std::vector<uint64_t> m_spare;

    /// One call to the graphics card.
    struct Call {
        uint32_t item, instance, count;
        int queue;
    };
    std::vector<Call> m_calls;
    /// Puts the places of the call's items side by side.
    static void Gather(std::span<DrawItem> items, std::span<const uint64_t> order, Call & call,
                       FrameData & data);
};

/// Everything that a camera's frame draws, picture and shadows, found in one go.
class [[gnu::visibility("hidden")]] Visible {
public:
    /// The first view is the camera's, others are the sun's. Places and bones go to `data`. Where some
    /// renderers are named, the others count as out of view.
    void Find(std::span<const View* const> views, const Lighting& lighting, FrameData& data,
              std::span<const Ref<Renderer>> only = {});

    std::span<const DrawItem> Items() const { return m_items; }
    const DrawList& List(size_t view) const { return m_lists[view]; }

private:
    struct Part;
    void AddStack(const SheetStack& stack, uint32_t layers, const Frustum& frustum, const Plane& front,
                  const Lighting& lighting, FrameData& data);
    void AddSeen(const DrawWorld& world, std::span<const DrawWorld::Seen> all, const View& own,
                 const Lighting& lighting, FrameData& data);
    void AddFirst(const DrawWorld& world, DrawWorld::Seen seen, uint32_t likeness, uint32_t lamps,
                  FrameData& data);
    void AddOther(const DrawWorld& world, DrawWorld::Seen seen, uint32_t instance, FrameData& data);
    float NearestInPicture(const Bounds& bounds) const;
    void AddByView(const Part& common, const Renderer& renderer, float nearest);
    void AddParts(const Part& common, const Renderer& renderer);
    void AddPart(const Part& common, const GpuMesh::Part& part, MaterialDraw& draw);
    void AddDepth(const Part& common, const MaterialDraw::Ready& ready);
    MaterialDraw* CommonShadow(const Part& common, const Renderer& renderer);
    void MakeReady(MaterialDraw & draw, bool skinned);
    MaterialDraw::Use* ShadowOf(MaterialDraw & draw, bool skinned);

    static constexpr size_t MostViews = 3;
    std::vector<DrawWorld::Seen> m_room;
    std::vector<DrawItem> m_items;
    std::vector<MaterialDraw::Use*> m_shadows;
    DrawList m_lists[MostViews];
    /// In metres; for the camera, whose pixels grow with the distance, at a metre from it.
    float m_pixelSizes[MostViews] = {};
    /// Through the camera: across its view, and along it upright and level.
    Plane m_axes[3];
    uint64_t m_frame = 0;
};

}  // namespace engine
