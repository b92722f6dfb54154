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

/// One step in the drawing order of a canvas. It draws either several renderers with the same texture and
/// material, merged into one mesh, or a nested canvas.
struct CanvasChunk {
    /// The texture that all renderers of the chunk use; null for the atlas, which contains text and shapes.
    Asset<Texture> texture;
    Asset<Material> material;
    /// The renderers in drawing order, bottom to top.
    std::vector<CanvasRenderer*> renderers;
    /// The nested canvas that is drawn here; null if this chunk draws renderers. The nested canvas has its
    /// own chunks.
    Canvas* nestedCanvas = nullptr;

    /// The merged triangles, already clipped, in the space of the canvas's object.
    CanvasMesh mesh;
    /// `bounds`: contains everything that the chunk draws, before clipping. `hitBounds`: contains the
    /// rectangles of all its renderers, so pointers outside of it can't hit them.
    Rectangle bounds, hitBounds;
    /// Increases whenever the mesh is rebuilt.
    uint32_t version = 0;
    bool stale = true;

    // The next three fields belong to CanvasDisplay. `gpuMesh` is the copy of `mesh` on the graphics card.
    Asset<Mesh> gpuMesh;
    /// The default materials for the three ways to draw a canvas: in the world, where objects can hide it; in
    /// the world, but over all objects; and on the screen.
    Asset<Material> defaultMaterials[3];
    /// Value of `version` when `mesh` was last copied to `gpuMesh`.
    uint32_t gpuVersion = 0;

    size_t Count() const { return nestedCanvas ? 1 : renderers.size(); }
};

/// The meshes of one canvas, cached between frames. They're drawn in the order of the hierarchy.
///
/// The meshes are divided into small chunks. When a widget is added, removed, moved or changed, only its
/// chunk is rebuilt. Moving the whole canvas rebuilds nothing.
class CanvasDrawing {
public:
    explicit CanvasDrawing(Canvas& canvas) : m_canvas(canvas) {}

    // --- Changes in the hierarchy, for all canvases

    /// Updates the canvases after a part has been enabled on its object.
    static void OnPartEnabled(CanvasPart& part);
    /// Updates the canvases after a part has been disabled or removed from its object.
    static void OnPartDisabled(CanvasPart& part);
    /// Updates the drawing order after `branch` got another parent, or another place among its siblings.
    static void OnReordered(const SceneObject& branch);
    /// Moves a renderer or a nested canvas to its place in the drawing order, according to the current
    /// hierarchy.
    static void Reinsert(CanvasPart& part);
    /// Marks everything on and below `object` for a rebuild. Call this when a Clip or CanvasGroup that
    /// applies there has changed, or when another one applies now.
    static void InvalidateBelow(const SceneObject& object);
    /// Marks widgets for a rebuild if they have moved on their canvas since the last call.
    static void InvalidateMoved();
    /// Updates the canvas after a renderer's mesh, texture, material, tint or size has changed.
    static void OnRendererChanged(CanvasRenderer& renderer);

    // --- This canvas

    void InvalidateAll();
    /// Makes all widgets build their meshes again. Call this after the atlas was cleared, because it no
    /// longer contains their images.
    void RebuildWidgets();

    /// Adjusts the resolution of text and shapes to the size at which the canvas appears on the screen. Call
    /// this before the widgets build their meshes.
    void UpdateDensity();
    /// Rebuilds the chunks that have changed.
    void Update();
    /// Returns whether any chunk has changed since the last call, here or in a nested canvas.
    bool TakeChange() { return std::exchange(m_changed, false); }
    /// How CanvasDisplay last drew this canvas: in the world, in front of the world, or on the screen. -1
    /// before the first time.
    int drawMode = -1;
    /// Returns the resolution at which to rasterise the renderer's text and shapes, in pixels per unit.
    float DensityFor(const CanvasRenderer& renderer) const;
    /// Returns the chunks in drawing order, bottom to top.
    const std::vector<std::unique_ptr<CanvasChunk>>& Chunks() const { return m_chunks; }
    /// Returns how many chunks have been built so far on all canvases. For tests and benchmarks.
    static uint64_t BuildCount();

    /// Returns the part of the canvas that the Clips above a renderer leave visible, in the canvas's space.
    /// Without Clips, that's a practically endless rectangle.
    Rectangle ClipOf(CanvasRenderer& renderer);
    /// Returns false if a CanvasGroup above lets pointers through.
    static bool BlocksPointers(CanvasRenderer& renderer);

private:
    /// Limits for the size of one chunk. With larger chunks, a window needs fewer draw calls. With smaller
    /// ones, less is rebuilt when a widget changes, such as a blinking caret.
    static constexpr size_t MostVertices = 2048, MostRenderers = 128;

    /// The nearest neighbour of a part in drawing order. `above` is true if the neighbour is drawn over the
    /// part.
    struct Neighbour {
        CanvasPart* part = nullptr;
        bool above = false;
    };
    /// Position of the canvas relative to the screen's pixels. `scale`: pixels per unit. `origin`: the
    /// canvas's origin in pixels, of which only the fractional part matters.
    struct PixelGrid {
        float scale = 0;
        Vector2 origin;
    };
    /// The camera that looks at a World canvas.
    struct Eye {
        Vector3 position, forward;
        /// Distance of the near plane.
        float nearPlane = 0;
        /// Pixels that one metre covers at a distance of one metre.
        float pixelsAtOneMetre = 0;

        float PixelsPerMetre(Vector3 point) const;
    };

    /// A position in the drawing order: before the renderer `index` of the chunk `chunk`, or at the end of
    /// that chunk.
    struct Slot {
        size_t chunk = 0, index = 0;
    };

    // Drawing order; see CanvasOrder.cpp
    Neighbour FindNeighbour(const CanvasPart& part) const;
    Slot SlotBeside(const Neighbour& neighbour) const;
    Slot MakeRoom(Slot slot, const CanvasRenderer* renderer);
    void Insert(CanvasPart& part);
    void Remove(CanvasPart& part);
    size_t IndexOf(const CanvasChunk& chunk) const;
    void Split(size_t chunkIndex, size_t firstMoved);
    static size_t CountVertices(const CanvasChunk& chunk);
    static bool CanMerge(const CanvasChunk& below, const CanvasChunk& chunk);
    void Rebalance();
    void MergeSmallChunks();
    void SplitLargeChunks();
    static void Invalidate(CanvasPart& part);
    static void FindClipAndGroup(CanvasPart& part);
    static Clip* ClipAbove(CanvasPart& part);
    static CanvasGroup* GroupAbove(CanvasPart& part);

    // Meshes
    void Build(CanvasChunk& chunk);
    void Append(CanvasChunk& chunk, CanvasRenderer& renderer, const Rectangle& clip);
    static Colour TintWithGroups(CanvasRenderer& renderer);
    static void CopyVertices(const CanvasRenderer& renderer, const Matrix& toCanvas, Colour tint);
    const Matrix& WorldToCanvas();
    Rectangle ClipRectangle(Clip* clip);

    // Resolution and pixel grid
    /// Returns false for a World canvas, and before the first UpdateDensity().
    bool HasPixelGrid() const { return m_grid.scale > 0; }
    void UpdateScreenDensity();
    void UpdateWorldDensity();
    bool UpdateCornerDensities(const Matrix& toWorld);
    Vector2 SnapToPixel(Vector2 position) const;
    float PixelsPerUnit(const CanvasRenderer& renderer) const;
    void UpdateRendererDensity(CanvasRenderer& renderer);

    Canvas& m_canvas;
    std::vector<std::unique_ptr<CanvasChunk>> m_chunks;
    /// `m_stale`: whether Update() must rebuild chunks. `m_changed`: see TakeChange().
    bool m_stale = false, m_changed = false;
    /// Whether some chunks may have become so small or so large that Rebalance() must merge or split them.
    bool m_needsRebalance = false;

    /// The matrix that WorldToCanvas() returns, and the Version() of the canvas's transform that it belongs
    /// to.
    Matrix m_toCanvas;
    uint32_t m_toCanvasVersion = UINT32_MAX;
    /// Size of the atlas when the meshes were built.
    float m_atlasSize = 0;
    PixelGrid m_grid;
    Eye m_eye;
    /// For a World canvas: pixels per unit at the four corners of the rectangle that contains all widgets,
    /// when the resolution of the texts was last checked.
    float m_cornerDensities[4] = {};
    /// The Version() of the canvas's and the camera's transform at that time.
    uint32_t m_ownVersion = UINT32_MAX, m_eyeVersion = UINT32_MAX;
};

}  // namespace engine::ui
