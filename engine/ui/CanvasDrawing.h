#pragma once

#include <cstdint>
#include <vector>

#include "engine/base/Matrix.h"
#include "engine/ui/CanvasRenderer.h"

namespace engine {
class Mesh;
}

namespace engine::ui {

/// Triangles of neighbours in drawing order that share texture and material, cut to their clips, in the space
/// of the canvas's object.
struct CanvasChunk {
    /// None is the atlas.
    Asset<Texture> texture;
    Asset<Material> material;
    CanvasMesh mesh;
    /// Counts up with every change of the mesh.
    uint32_t version = 0;

    uint32_t firstEntry = 0, entryCount = 0;
    bool stale = true;

    // What CanvasDisplay made of it for the graphics card.
    Asset<Mesh> shown;
    Asset<Material> look;
    uint32_t shownVersion = 0;
};

/// What a canvas draws, kept from frame to frame.
///
/// A change of one widget rebuilds the chunk that it is in and leaves the others alone; chunks are small.
/// Only another order, or another texture, deals all widgets out anew. The order is that of the hierarchy.
class CanvasDrawing {
public:
    /// A renderer in drawing order with what lies above it.
    struct Entry {
        CanvasRenderer* renderer;
        int32_t clip, group;
    };

    explicit CanvasDrawing(Canvas& canvas) : m_canvas(canvas) {}

    // --- Changes, from the parts

    void MarkOrder() { m_orderStale = true; }
    void MarkChunk(uint32_t chunk);
    void MarkAll();
    /// The renderer of this entry leaves.
    void Forget(uint32_t entry);
    /// The canvas itself leaves.
    void Release();

    /// Brings all chunks up to date. True when anything changed.
    bool Update();
    std::vector<CanvasChunk>& Chunks() { return m_chunks; }
    /// How often any canvas built a chunk; for those who promise not to.
    static uint64_t BuildCount();

    /// Bottom to top, as the hierarchy is now.
    const std::vector<Entry>& Entries();
    /// Of an entry, in the canvas's space; everything when nothing clips it.
    Rectangle ClipOf(const Entry& entry) const;
    /// False when a group above lets pointers through.
    bool BlocksPointers(const Entry& entry) const;

private:
    /// A clip or group, the next one above it, and what they come to together.
    struct Above {
        CanvasPart* part;
        int32_t parent;
        Rectangle rect;
        float alpha = 1;
        bool blocks = true;
    };

    void LookAbove();

    void Gather(const SceneObject& object, int32_t clip, int32_t group);
    void Deal();
    void Build(CanvasChunk& chunk);
    void Append(CanvasMesh& mesh, const Entry& entry);
    Vector2 Snapped(Vector2 position) const;
    void WatchScale();
    void CheckScale(CanvasRenderer& renderer, const Matrix& local);

    Canvas& m_canvas;
    std::vector<Entry> m_entries;
    std::vector<Above> m_clips, m_groups;
    std::vector<CanvasChunk> m_chunks;
    Matrix m_toCanvas;
    Vector2 m_halfScreen;
    bool m_orderStale = true, m_anyStale = false;
    uint32_t m_eyeVersion = 0;
};

}  // namespace engine::ui
