#pragma once

#include <array>
#include <cstdint>
#include <span>
#include <vector>

#include "engine/render/Geometry.h"
#include "engine/scene/SceneObject.h"

namespace engine {

class Camera;
class Light;
class Mesh;
class Renderer;
class SkinnedMeshRenderer;
class Sky;

/// One drawn object, as shaders get it.
struct InstanceData {
    /// The upper rows of its matrix.
    float world[12];
    /// Bits of the lamps that reach it.
    uint32_t lamps;
    /// 1 when it stands in the light whatever is before the sun.
    uint32_t unshaded;
    uint32_t unused[2];
};

/// Left, right, bottom, top, near, far; normals point inwards.
using Frustum = std::array<Plane, 6>;

/// The upper three rows of a matrix.
void WriteRows(const Matrix& matrix, float* rows);

/// All that can be drawn now: enabled renderers with their bounds, and cameras, lights and skies.
///
/// What stands still costs nothing from frame to frame: transforms report their moves, and bounds are looked at block
/// by block, each block holding neighbours. Works without a graphics card. Main thread only.
class DrawWorld {
public:
    static DrawWorld& Get();

    void Add(Renderer& renderer);
    void Remove(Renderer& renderer);
    /// The renderer has another mesh or anchor.
    void NoteChange(const Renderer& renderer);
    void NoteBounds(const Mesh& mesh);
    void NoteEnd(const Mesh& mesh);

    /// Brings the bounds of all that moved up to date. Every frame, since moves pile up until then.
    void Refresh();
    /// No more frames: nothing reports its moves until the next Refresh().
    void Rest();

    /// A renderer that stands in one or more of the views, a bit for each.
    struct Seen {
        uint32_t place, views;
    };
    /// After Refresh(). At most 32 views.
    void FindVisible(std::span<const Frustum> views, std::vector<Seen>& seen) const;

    /// What drawing needs of a renderer, side by side with its neighbours'.
    struct Entry {
        Renderer* renderer;
        const SceneObject* owner;
        const Mesh* mesh;
        /// None for a plain renderer.
        SkinnedMeshRenderer* skinned;
        /// Whose moves it follows, and the next entry that follows the same.
        uint32_t anchor, next;
        bool stale, moves;
        /// An odd number of the scales above it is negative, so that its triangles run the other way.
        bool mirrored;
    };
    const Entry& At(size_t place) const { return m_entries[place]; }
    Bounds BoundsAt(size_t place) const {
        return {{m_bounds[0][place], m_bounds[1][place], m_bounds[2][place]},
                {m_bounds[3][place], m_bounds[4][place], m_bounds[5][place]}};
    }
    const InstanceData& InstanceAt(size_t place) const { return m_instances[place]; }

    // In the order in which they were enabled.
    std::vector<Camera*> cameras;
    std::vector<Light*> lights;
    std::vector<Sky*> skies;

private:
    /// A transform that renderers' bounds follow; its number is its place here.
    struct Anchor {
        Ref<Transform> transform;
        uint32_t first = None;
    };
    static constexpr uint32_t None = UINT32_MAX;
    /// Neighbours in the table, and the box around them.
    static constexpr size_t BlockSize = 32;
    struct Block {
        Vector3 low, high;
        bool stale;
    };

    void Follow(uint32_t place);
    void Leave(uint32_t place);
    /// Works out anew what the entry follows, too.
    void Update(uint32_t place);
    void UpdatePlace(uint32_t place, Transform& anchor);
    void UpdateBlocks();
    /// Puts neighbours beside each other, and all that moves at the end.
    void Sort();

    std::vector<Entry> m_entries;
    std::vector<InstanceData> m_instances;
    /// Centre and extents, each axis in a list of its own with room for whole blocks.
    std::array<std::vector<float>, 6> m_bounds;
    std::vector<Block> m_blocks;
    std::vector<Anchor> m_anchors{{}};
    std::vector<uint32_t> m_freeAnchors;
    bool m_following = false, m_someStale = false;
    size_t m_changes = 0;
};

}  // namespace engine
