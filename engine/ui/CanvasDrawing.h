#pragma once

#include <cstdint>
#include <memory>
#include <utility>
#include <vector>

#include "engine/base/Matrix.h"
#include "engine/ui/CanvasRenderer.h"

namespace engine {
class Mesh;
}

namespace engine::ui {

/// Neighbours in drawing order that share texture and material, and their triangles: cut to their clips, in
/// the space of the canvas's object. Or the place of another canvas among them.
struct CanvasChunk {
    /// None is the atlas.
    Asset<Texture> texture;
    Asset<Material> material;
    /// Bottom to top.
    std::vector<CanvasRenderer*> renderers;
    /// Drawn here instead, from a list of its own.
    Canvas* inner = nullptr;

    CanvasMesh mesh;
    /// Around all that it shows, cut or not, and around the rectangles that pointers touch.
    Rectangle bounds, touched;
    /// Counts up with every change of the mesh.
    uint32_t version = 0;
    bool stale = true;

    // What CanvasDisplay made of it for the graphics card.
    Asset<Mesh> shown;
    /// By what the canvas lies on.
    Asset<Material> looks[3];
    uint32_t shownVersion = 0;

    size_t Count() const { return inner ? 1 : renderers.size(); }
};

/// What a canvas draws, kept from frame to frame. The order is that of the hierarchy.
///
/// Work follows what changes: a widget that appears, changes, moves or goes has the chunk that it is in drawn
/// anew, and chunks are small. What moves together with its canvas costs nothing.
class CanvasDrawing {
public:
    explicit CanvasDrawing(Canvas& canvas) : m_canvas(canvas) {}

    // --- Changes in the hierarchy, over all canvases

    /// A part has appeared on its object, or has left it.
    static void Joined(CanvasPart& part);
    static void Left(CanvasPart& part);
    /// The branch has another parent, or another place among its siblings.
    static void Placed(const SceneObject& branch);
    /// Finds a place for the part anew, by what the hierarchy is now.
    static void Settle(CanvasPart& part);
    /// Something on this object that counts for all below it is another one.
    static void MarkBelow(const SceneObject& object);
    /// Marks what has moved on its canvas since the last call.
    static void FollowMoves();
    /// The renderer shows something else.
    static void NoteChange(CanvasRenderer& renderer);

    // --- This canvas

    void MarkAll();
    /// All widgets have to be drawn anew, since the atlas has lost their pictures.
    void Refill();

    /// Looks after how the canvas is seen, before its widgets are drawn anew.
    void Watch();
    /// Brings all chunks up to date.
    void Update();
    /// True once after chunks of this canvas, or of one that is part of it, have changed.
    bool TakeChange() { return std::exchange(m_changed, false); }
    /// What CanvasDisplay last took this canvas to lie on.
    int ground = -1;
    /// How fine the renderer's picture has to be, in pixels to a unit.
    float DensityFor(const CanvasRenderer& renderer) const;
    /// Bottom to top.
    const std::vector<std::unique_ptr<CanvasChunk>>& Chunks() const { return m_chunks; }
    /// How often any canvas built a chunk; for those who promise not to.
    static uint64_t BuildCount();

    /// What is left of a renderer by the clips above it, in the canvas's space; everything when there are
    /// none.
    Rectangle ClipOf(CanvasRenderer& renderer);
    /// False when a group above lets pointers through.
    static bool BlocksPointers(CanvasRenderer& renderer);

private:
    /// Large enough that a window takes a few draws, small enough that a blinking caret costs next to
    /// nothing.
    static constexpr size_t MostVertices = 2048, MostRenderers = 128;

    /// The nearest part in drawing order, and whether it lies above.
    struct Neighbour {
        CanvasPart* part = nullptr;
        bool above = false;
    };
    /// The screen's pixels as this canvas sees them: how many make a unit, and where its origin lies between
    /// two of them.
    struct PixelGrid {
        float scale = 0;
        Vector2 origin;
    };
    /// Who looks at a canvas in the world.
    struct Eye {
        Vector3 position, forward;
        float nearest = 0;
        /// Pixels that a metre covers one metre away.
        float perMetre = 0;

        float PixelsAt(Vector3 point) const;
    };

    // Order; see CanvasOrder.cpp
    Neighbour FindNeighbour(const CanvasPart& part) const;
    void Place(CanvasPart& part);
    void Take(CanvasPart& part);
    size_t IndexOf(const CanvasChunk& chunk) const;
    void Split(size_t chunk, size_t at);
    static size_t WeightOf(const CanvasChunk& chunk);
    void Deal();
    static void Mark(CanvasPart& part);
    static void LookAbove(CanvasPart& part);
    static Clip* ClipAbove(CanvasPart& part);
    static CanvasGroup* GroupAbove(CanvasPart& part);

    // Meshes
    void Build(CanvasChunk& chunk);
    void Append(CanvasChunk& chunk, CanvasRenderer& renderer, const Rectangle& clip);
    const Matrix& ToCanvas();
    Rectangle Inside(Clip* clip);

    // Pixels
    void WatchScreen();
    void WatchEye();
    Vector2 Snapped(Vector2 position) const;
    float PixelsOf(const CanvasRenderer& renderer) const;
    void CheckScale(CanvasRenderer& renderer);

    Canvas& m_canvas;
    std::vector<std::unique_ptr<CanvasChunk>> m_chunks;
    bool m_stale = false, m_changed = false;
    /// Chunks have become too small or too large.
    bool m_uneven = false;

    Matrix m_toCanvas;
    uint32_t m_toCanvasVersion = UINT32_MAX;
    float m_atlasSize = 0;
    PixelGrid m_grid;
    Eye m_eye;
    /// Pixels to a unit at the corners of a canvas in the world, when its texts were last looked at.
    float m_corners[4] = {};
    uint32_t m_ownVersion = UINT32_MAX, m_eyeVersion = UINT32_MAX;
};

}  // namespace engine::ui
