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
#include "engine/render/frame/PreparedMaterial.h"
#include "engine/render/frame/ViewData.h"
#include "engine/render/gpu/GpuMesh.h"

namespace engine {

struct DrawFilter;

constexpr int LastOpaqueQueue = 2500;

/// A sub-mesh with its material, ready to be drawn.
struct DrawItem {
    /// Initialises nothing, because VisibleSet::AddPart() sets every member.
    DrawItem() {}

    PreparedMaterial::Pass* pass;
    /// Pass that writes the G-buffer for deferred shading. Null if the item doesn't use deferred shading.
    PreparedMaterial::Pass* surface;
    /// Pass for the shadow map. Null if the item casts no shadow.
    PreparedMaterial::Pass* shadow;
    /// The renderer's property block, or null.
    const ShaderValues* block;
    uint32_t vertexArray, bones;
    /// `firstInstance`: index of the item's first instance in FrameData. `instanceCount`: number of instances
    /// from there on. `chain`: index of the first entry in a linked list of further instances, whose data is
    /// copied to FrameData later; see FrameData::AddToChain().
    uint32_t firstInstance, instanceCount, chain;
    GpuMesh::Range range;
    /// GL_TRIANGLES, GL_LINES, GL_LINE_STRIP or GL_POINTS.
    uint8_t mode;
    bool wideIndices, mirrored;
    /// True once the item's instances are stored next to those of equal items, to be drawn in one call.
    bool gathered;
};

/// The items that one view sees, in drawing order. Consecutive items with the same mesh and material become
/// one draw call.
class [[gnu::visibility("hidden")]] DrawList {
public:
    /// True to draw equal items in a single call; see render::SetInstancing().
    static inline bool instancing = true;

    void Clear() { m_addedKeys.clear(); }

    /// Returns the material's part of an item's sort key. Up to queue 2500, items are sorted from near to
    /// far, and at similar distances by material. In higher queues, they're sorted from far to near.
    static uint64_t SortKeyPart(int queue, uint32_t material) {
        const uint64_t order = static_cast<uint64_t>(std::clamp(queue, 0, 8191)) << QueueShift;
        return queue > LastOpaqueQueue ? order
                                       : order | static_cast<uint64_t>(material & 0x7fff) << MaterialShift;
    }
    /// Returns the shader program's part of a sort key for shadows, which are sorted by program, then by
    /// mesh.
    static uint64_t SortKeyPart(uint32_t program) {
        return static_cast<uint64_t>(program & 0x7fff) << MaterialShift;
    }

    /// Smallest distance for sorting, in metres. Nearer items are sorted as if they were at this distance.
    static constexpr float Nearest = 0.5f;
    /// Returns the distance in powers of two: 0 below one metre, 1 below two metres, 2 below four metres and
    /// so on. Opaque items in the same step are sorted by material.
    static uint32_t DistanceStep(float distance) {
        // A float's exponent begins at bit 23. It's 126 for distances from half a metre to one metre.
        const uint32_t exponent = std::bit_cast<uint32_t>(std::max(distance, Nearest)) >> 23;
        return std::min<uint32_t>(exponent - 126, 15);
    }
    /// Returns the sort key of an item in the camera's view. It puts opaque items in order from near to far,
    /// and transparent ones from far to near. `order`: what SortKeyPart() returns for the item's material.
    static uint64_t PictureKey(uint32_t item, uint64_t order, float distance, uint32_t mesh) {
        const bool isTransparent = order >= static_cast<uint64_t>(LastOpaqueQueue + 1) << QueueShift;
        if (isTransparent) {
            // The bits of positive floats have the same order as the floats. Invert them to sort from far to
            // near.
            const uint32_t bits = std::bit_cast<uint32_t>(std::max(distance, Nearest));
            return order | static_cast<uint64_t>(~bits & 0x7fffffff) << ItemBits | item;
        }
        // Items with the same material and mesh come one after the other, so that they can share a draw call.
        return order | static_cast<uint64_t>(DistanceStep(distance)) << StepShift |
               static_cast<uint64_t>(mesh & MeshMask) << ItemBits | item;
    }
    static uint64_t ShadowKey(uint32_t item, uint64_t order, uint32_t mesh) {
        return order | static_cast<uint64_t>(mesh & MeshMask) << ItemBits | item;
    }
    void Add(uint64_t key) { m_addedKeys.push_back(key); }
    /// Sorts the added items. This costs next to nothing if they are the same as last time.
    void Sort();
    /// Combines items that can share a draw call, and stores their instances side by side in `data`. Call
    /// Sort() first. `pass` selects the pass that this view draws, such as &DrawItem::shadow.
    void BatchItems(std::span<DrawItem> items, PreparedMaterial::Pass* DrawItem::*pass, FrameData& data);

    /// `Deferred`: items with deferred shading. `Forward`: all others.
    enum class Kind : uint8_t { Deferred, Forward };
    /// Draws the items in the queues from `lowest` to `highest`. If `kind` is given, draws only items of that
    /// kind.
    void DrawQueues(std::span<const DrawItem> items, int lowest, int highest, const FrameData& data,
                    bool upsideDown, std::optional<Kind> kind = {}) const;
    void DrawShadow(std::span<const DrawItem> items, const FrameData& data) const;
    /// Draws the items that match the filter. `replacements`: the passes of the filter's material, for plain
    /// and for skinned meshes. If `replacements` is null, the items keep their own materials.
    void DrawFiltered(std::span<const DrawItem> items, const DrawFilter& filter,
                      const std::array<PreparedMaterial::Pass*, 2>* replacements, const FrameData& data,
                      bool upsideDown) const;

private:
    /// Layout of a sort key: the item's index is in the lowest bits, and the bits above it decide the order.
    /// Only the lowest bits of the mesh's number fit between index and material.
    static constexpr int ItemBits = 20;
    static constexpr uint64_t ItemMask = (1u << ItemBits) - 1;
    static constexpr uint32_t MeshMask = 0xfff;
    static constexpr int MaterialShift = 32, StepShift = 47, QueueShift = 51;

    /// The keys since the last Clear().
    std::vector<uint64_t> m_addedKeys;
    /// `m_sortedKeys`: the sorted keys. `m_previousKeys`: the same keys in the order in which they were
    /// added. If the next frame adds the same keys again, they needn't be sorted.
    std::vector<uint64_t> m_sortedKeys, m_previousKeys;
    /// Sort() writes to this list, and then swaps it with `m_sortedKeys`.
    std::vector<uint64_t> m_spareKeys;

    /// One draw call: `count` instances of an item, from `firstInstance` on.
    struct Call {
        uint32_t item, firstInstance, count;
        int queue;
    };
    std::vector<Call> m_calls;
    static void GatherInstances(std::span<DrawItem> items, std::span<const uint64_t> order, Call& call,
                                FrameData& data);
};

/// Everything that has to be drawn for a camera's frame and for its shadow map.
class [[gnu::visibility("hidden")]] VisibleSet {
public:
    /// Finds everything that the views see. The first view is the camera's, the others are the sun's, for the
    /// near and the far part of the shadow map. Adds instances and bones to `data`. If `only` isn't empty,
    /// all other renderers count as invisible.
    void Find(std::span<const View* const> views, const Lighting& lighting, FrameData& data,
              std::span<const Ref<Renderer>> only = {});

    std::span<const DrawItem> Items() const { return m_items; }
    /// Index of the camera's view for List(). The views after it are the sun's.
    static constexpr size_t CameraView = 0;
    const DrawList& CameraList() const { return m_lists[CameraView]; }
    const DrawList& List(size_t view) const { return m_lists[view]; }

private:
    struct SharedData;
    void SetCameraPlanes(const View& camera);
    void AddStack(const SheetStack& stack, uint32_t layers, const Frustum& frustum, const Plane& front,
                  const Lighting& lighting, FrameData& data);
    void AddRenderers(const DrawWorld& world, std::span<const DrawWorld::VisibleRenderer> all,
                      const View& camera, const Lighting& lighting, FrameData& data);
    void AddNewItem(const DrawWorld& world, DrawWorld::VisibleRenderer visible, uint32_t batchKey,
                    uint32_t lamps, FrameData& data);
    void AddComplexRenderer(const DrawWorld& world, DrawWorld::VisibleRenderer visible, uint32_t instance,
                            FrameData& data);
    float NearestDistance(const Bounds& bounds) const;
    void AddByView(const SharedData& shared, const Renderer& renderer, float nearestDistance);
    void AddParts(const SharedData& shared, const Renderer& renderer);
    void AddPart(const SharedData& shared, const GpuMesh::Part& part, PreparedMaterial& prepared);
    void AddDepthPrepass(const SharedData& shared, const PreparedMaterial::FramePasses& framePasses);
    PreparedMaterial* SharedShadowMaterial(const SharedData& shared, const Renderer& renderer);
    void PreparePasses(PreparedMaterial& prepared, bool skinned);
    PreparedMaterial::Pass* FindShadowPass(PreparedMaterial& prepared, bool skinned);

    static constexpr size_t MostViews = 3;
    std::vector<DrawWorld::VisibleRenderer> m_storage;
    std::vector<DrawItem> m_items;
    std::vector<PreparedMaterial::Pass*> m_shadowPasses;
    DrawList m_lists[MostViews];
    /// Size of a pixel in each view, in metres. In the camera's view, a pixel's size grows with the distance;
    /// this is its size at one metre.
    float m_pixelSizes[MostViews] = {};
    /// Planes through the camera that face forward, right and up, for NearestDistance().
    Plane m_cameraPlanes[3];
    uint64_t m_frame = 0;
};

}  // namespace engine
