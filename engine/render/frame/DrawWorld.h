#pragma once

#include <array>
#include <cstdint>
#include <memory>
#include <span>
#include <vector>

#include "engine/render/Geometry.h"
#include "engine/scene/SceneObject.h"

namespace engine {

class Camera;
class Light;
class Material;
class Mesh;
class Renderer;
class ShaderValues;
class SheetStack;
class Sky;
struct PreparedMaterial;

/// Data of one drawn object, in the layout that shaders read.
struct InstanceData {
    /// The upper three rows of the object's world matrix.
    float world[12];
    /// A bit for each lamp whose light reaches the object; see Lighting::LampsReaching().
    uint32_t lamps;
    /// 1 if the object receives no shadows, else 0.
    uint32_t ignoresShadows;
    /// The values that the shader reads for each object; see ShaderSource::instanceValues.
    float values[4];
};

/// The planes around a view: left, right, bottom, top, near, far. Their normals point inwards.
using Frustum = std::array<Plane, 6>;

/// Writes the upper three rows of `matrix` to `rows`, which needs room for 12 numbers.
void WriteRows(const Matrix& matrix, float* rows);

/// All enabled renderers, cameras, lights and skies. Finds out which renderers a camera sees.
///
/// Objects that don't move cost nothing from frame to frame: transforms report when they move, and culling
/// tests blocks of neighbouring objects at once. Works without a graphics card. Main thread only.
class DrawWorld {
public:
    static DrawWorld& Get();

    /// Adds a renderer, unless it's there already.
    void Add(Renderer& renderer);
    void Remove(Renderer& renderer);
    /// Call this when the renderer's mesh, materials, Anchor() or settings have changed.
    void OnRendererChanged(const Renderer& renderer);
    /// Call this when the values in the renderer's property block have changed.
    void OnPropertyBlockChanged(const Renderer& renderer);
    void OnShaderChanged(const Material& material);
    void OnBoundsChanged(const Mesh& mesh);
    void OnMeshDestroyed(const Mesh& mesh);

    /// Updates the data of all renderers that have moved or changed since the last call. Call this every
    /// frame, or MoveTracker's list of moves keeps growing.
    void UpdateRenderers();
    /// Stops transforms from reporting their moves, until the next UpdateRenderers(). Call this when drawing
    /// stops, or the list of moves keeps growing.
    void StopTracking();

    /// A renderer that is visible in at least one view. `index`: its index in the lists. `views`: a bit
    /// for each view that sees it.
    struct VisibleRenderer {
        uint32_t index, views;
        float distance;
    };
    static constexpr size_t MostViews = 32;
    /// Returns the renderers that are visible in at least one of the views. Call UpdateRenderers() first, and
    /// pass at most MostViews views. VisibleRenderer::distance is measured from the plane `front` to the
    /// centre of the renderer's bounds. The result is stored in `storage`, which grows as needed.
    std::span<VisibleRenderer> FindVisible(std::span<const Frustum> views, const Plane& front,
                                           std::vector<VisibleRenderer>& storage) const;

    /// Data that drawing reads for every visible renderer. There may be thousands, so it's small and stored
    /// side by side.
    struct Drawable {
        const Mesh* mesh;
        /// The renderer's material if it has exactly one. Otherwise null: read the materials from the
        /// renderer then.
        PreparedMaterial* material;
        /// The renderer's property block. Null if it has none, or if InstanceData::values holds all of the
        /// block's values.
        const ShaderValues* block;
        uint32_t layerBit;
        bool castsShadows, skinned;
        /// True if bones may move the mesh out of its bounds. The bounds for culling then get a margin.
        bool hasLooseBounds = false;
        /// True if the world matrix mirrors the mesh (an odd number of scales is negative), which reverses
        /// the winding of its triangles.
        bool mirrored;
    };
    const Drawable& DrawableAt(size_t index) const { return m_drawables[index]; }
    Renderer& RendererAt(size_t index) const { return *m_entries[index].renderer; }
    /// Returns the renderer's bounds for culling, in world space.
    Bounds BoundsAt(size_t index) const {
        const Block& block = m_blocks[index / BlockSize];
        const size_t i = index % BlockSize;
        return {{block.centre[0][i], block.centre[1][i], block.centre[2][i]},
                {block.extents[0][i], block.extents[1][i], block.extents[2][i]}};
    }
    const InstanceData& InstanceAt(size_t index) const { return m_instances[index]; }

    // The next four lists are in the order in which their elements were enabled.
    std::vector<Camera*> cameras;
    std::vector<Light*> lights;
    std::vector<Sky*> skies;
    std::vector<const SheetStack*> stacks;
    /// If false, all renderers count as invisible, so that only the sheet stacks are drawn.
    bool showsRenderers = true;

private:
    struct Entry {
        Renderer* renderer;
        /// Keeps Drawable::material alive.
        std::shared_ptr<PreparedMaterial> material;
        /// `anchor`: index of the Anchor that the entry follows, 0 for none. `next`: the next entry with the
        /// same anchor.
        uint32_t anchor, next;
        /// `stale`: the entry's data has to be updated from the renderer. `moves`: the renderer has already
        /// moved, so SortByPosition() puts it last.
        bool stale, moves;
    };
    /// A transform that the bounds of one or more renderers follow. When it moves, MoveTracker lists its
    /// index in `m_anchors`. `first`: the first of these renderers, as an index into `m_entries`; Entry::next
    /// leads to the others.
    struct Anchor {
        Ref<Transform> transform;
        uint32_t first = None;
    };
    static constexpr uint32_t None = UINT32_MAX;
    struct Box {
        Vector3 low, high;
        bool stale;
    };
    /// Number of renderers in a Block. A block has their bounds, axis by axis, and a box around all of them.
    static constexpr size_t BlockSize = 32;
    struct alignas(16) Block {
        float centre[3][BlockSize], extents[3][BlockSize];
        Box box;
    };
    /// Number of blocks in a group. `m_groups` has a box around each group, so that culling can skip a
    /// thousand distant renderers with a single test.
    static constexpr size_t GroupSize = 32;

    void TrackAnchor(uint32_t index);
    void UntrackAnchor(uint32_t index);
    void Update(uint32_t index);
    void UpdateFollowers(uint32_t anchorNumber);
    void UpdateInstanceValues(uint32_t index);
    void UpdateTransform(uint32_t index, const Transform& anchor);
    void SetBounds(size_t index, const Bounds& bounds);
    void MarkBoxStale(size_t index);
    void UpdateBoxes();
    static void UpdateBlockBox(Block& block, size_t count);
    class Planes;
    VisibleRenderer* FindInBlock(size_t number, std::span<const Planes> views, const Plane& front,
                                 VisibleRenderer* next) const;
    void SortByPosition();

    std::vector<Entry> m_entries;
    std::vector<Drawable> m_drawables;
    std::vector<InstanceData> m_instances;
    std::vector<Block> m_blocks;
    std::vector<Box> m_groups;
    /// The first element isn't used, because the number 0 stands for no anchor.
    std::vector<Anchor> m_anchors{{}};
    std::vector<uint32_t> m_freeAnchors;
    /// True while the anchors report their moves.
    bool m_isTracking = false;
    /// True if an entry may be stale.
    bool m_someStale = false;
    /// Number of renderers that were added or removed, or have begun to move, since SortByPosition().
    size_t m_changesSinceSort = 0;
};

}  // namespace engine
