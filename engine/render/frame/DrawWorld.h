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
struct MaterialDraw;

/// One drawn object, as shaders get it.
struct InstanceData {
    /// The upper rows of its matrix.
    float world[12];
    /// Bits of the lamps that reach it.
    uint32_t lamps;
    /// 1 when it stands in the light whatever is before the sun.
    uint32_t unshaded;
    /// What its shader reads for each object; see ShaderSource::instanceValues.
    float values[4];
};

/// Left, right, bottom, top, near, far; normals point inwards.
using Frustum = std::array<Plane, 6>;

/// The upper three rows of a matrix.
void WriteRows(const Matrix& matrix, float* rows);

/// All that can be drawn now: enabled renderers with their bounds, and cameras, lights and skies.
///
/// What stands still costs nothing from frame to frame: transforms report their moves, and bounds are looked
/// at block by block, each block holding neighbours. Works without a graphics card. Main thread only.
class DrawWorld {
public:
    static DrawWorld& Get();

    void Add(Renderer& renderer);
    void Remove(Renderer& renderer);
    /// The renderer has another mesh, anchor, material or flag.
    void NoteChange(const Renderer& renderer);
    /// Its property block has other values.
    void NoteBlock(const Renderer& renderer);
    void NoteShader(const Material& material);
    void NoteBounds(const Mesh& mesh);
    void NoteEnd(const Mesh& mesh);

    /// Brings the bounds of all that moved up to date. Every frame, since moves pile up until then.
    void Refresh();
    /// No more frames: nothing reports its moves until the next Refresh().
    void Rest();

    /// A renderer that stands in one or more of the views, a bit for each.
    struct Seen {
        uint32_t place, views;
        float distance;
    };
    static constexpr size_t MostViews = 32;
    /// After Refresh(), for at most MostViews. Distances are those of the bounds' middles to `front`. The result
    /// stands in `room`, which is made long enough.
    std::span<Seen> FindVisible(std::span<const Frustum> views, const Plane& front, std::vector<Seen>& room) const;

    /// What drawing looks at for each object in view: little, and side by side with its neighbours'.
    struct Shown {
        const Mesh* mesh;
        /// Of a renderer with a single material; others ask the renderer.
        MaterialDraw* material;
        /// None when the instance's own numbers say it all.
        const ShaderValues* block;
        uint32_t layerBit;
        bool castsShadows, skinned;
        /// Its bones may take it away from where its mesh was made.
        bool roams = false;
        /// An odd number of the scales above it is negative, so that its triangles run the other way.
        bool mirrored;
    };
    const Shown& ShownAt(size_t place) const { return m_shown[place]; }
    Renderer& RendererAt(size_t place) const { return *m_entries[place].renderer; }
    Bounds BoundsAt(size_t place) const {
        const Block& block = m_blocks[place / BlockSize];
        const size_t i = place % BlockSize;
        return {{block.centre[0][i], block.centre[1][i], block.centre[2][i]},
                {block.extents[0][i], block.extents[1][i], block.extents[2][i]}};
    }
    const InstanceData& InstanceAt(size_t place) const { return m_instances[place]; }

    // In the order in which they were enabled.
    std::vector<Camera*> cameras;
    std::vector<Light*> lights;
    std::vector<Sky*> skies;
    std::vector<const SheetStack*> stacks;
    /// False for a look at the sheets alone: then all renderers count as out of view.
    bool showsRenderers = true;

private:
    struct Entry {
        Renderer* renderer;
        /// Keeps what Shown points to.
        std::shared_ptr<MaterialDraw> material;
        /// Whose moves it follows, and the next entry that follows the same.
        uint32_t anchor, next;
        bool stale, moves;
    };
    /// A transform that renderers' bounds follow; its number is its place here.
    struct Anchor {
        Ref<Transform> transform;
        uint32_t first = None;
    };
    static constexpr uint32_t None = UINT32_MAX;
    struct Box {
        Vector3 low, high;
        bool stale;
    };
    /// The bounds of neighbours in the table, axis by axis, and the box around them all.
    static constexpr size_t BlockSize = 32;
    struct alignas(16) Block {
        float centre[3][BlockSize], extents[3][BlockSize];
        Box box;
    };
    /// Around neighbouring blocks: what lies far away is passed over by the thousand.
    static constexpr size_t GroupSize = 32;

    void Follow(uint32_t place);
    void Leave(uint32_t place);
    /// Works out anew what the entry follows, too.
    void Update(uint32_t place);
    void UpdateBlock(uint32_t place);
    void UpdatePlace(uint32_t place, const Transform& anchor);
    void SetBounds(size_t place, const Bounds& bounds);
    void MarkBox(size_t place);
    void UpdateBoxes();
    static void Surround(Block& block, size_t count);
    class Planes;
    /// Writes them from `next` on and returns the end.
    Seen* FindInBlock(size_t number, std::span<const Planes> views, const Plane& front, Seen* next) const;
    /// Puts neighbours beside each other, and all that moves at the end.
    void Sort();

    std::vector<Entry> m_entries;
    std::vector<Shown> m_shown;
    std::vector<InstanceData> m_instances;
    std::vector<Block> m_blocks;
    std::vector<Box> m_groups;
    std::vector<Anchor> m_anchors{{}};
    std::vector<uint32_t> m_freeAnchors;
    bool m_following = false, m_someStale = false;
    size_t m_changes = 0;
};

}  // namespace engine
