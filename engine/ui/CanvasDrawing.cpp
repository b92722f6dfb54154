#include "engine/ui/CanvasDrawing.h"

#include <algorithm>
#include <cmath>

#include "engine/render/Camera.h"
#include "engine/ui/Atlas.h"
#include "engine/ui/Canvas.h"
#include "engine/ui/ClipMesh.h"

namespace engine::ui {

namespace {

/// A practically endless rectangle.
constexpr Rectangle Everything{-1e9f, -1e9f, 2e9f, 2e9f};

uint64_t g_buildCount = 0;

Rectangle Intersection(const Rectangle& a, const Rectangle& b) {
    const float x = std::max(a.x, b.x), y = std::max(a.y, b.y);
    return {x, y, std::max(0.0f, std::min(a.Right(), b.Right()) - x),
            std::max(0.0f, std::min(a.Top(), b.Top()) - y)};
}

/// Enlarges `whole` so that it contains `part`. A `whole` without width counts as empty and becomes `part`.
void Extend(Rectangle& whole, const Rectangle& part) {
    if (whole.width <= 0) {
        whole = part;
        return;
    }
    const float x = std::min(whole.x, part.x), y = std::min(whole.y, part.y);
    whole = {x, y, std::max(whole.Right(), part.Right()) - x, std::max(whole.Top(), part.Top()) - y};
}

/// Returns whether the two rectangles have no point in common, apart from their edges.
bool AreSeparate(const Rectangle& a, const Rectangle& b) {
    return a.x >= b.Right() || a.y >= b.Top() || a.Right() <= b.x || a.Top() <= b.y;
}

bool IsWithin(const Rectangle& inner, const Rectangle& outer) {
    return inner.x >= outer.x && inner.y >= outer.y && inner.Right() <= outer.Right() &&
           inner.Top() <= outer.Top();
}

/// Returns the axis-aligned rectangle around `rect` after `matrix` has transformed it. In the matrix, `m[0]`
/// and `m[1]` are the x and y of its x axis, `m[4]` and `m[5]` those of its y axis.
Rectangle TransformedBounds(const Rectangle& rect, const Matrix& matrix) {
    const Vector3 centre = matrix.TransformPoint({rect.x + rect.width / 2, rect.y + rect.height / 2, 0});
    const float halfWidth = (std::abs(matrix.m[0]) * rect.width + std::abs(matrix.m[4]) * rect.height) / 2;
    const float halfHeight = (std::abs(matrix.m[1]) * rect.width + std::abs(matrix.m[5]) * rect.height) / 2;
    return {centre.x - halfWidth, centre.y - halfHeight, 2 * halfWidth, 2 * halfHeight};
}

/// The buffer in which each chunk's mesh is built.
VertexBuilder& Scratch() {
    static VertexBuilder& builder = *new VertexBuilder;
    return builder;
}

/// Returns how much the matrix scales lengths along the x axis.
float HorizontalScale(const Matrix& matrix) {
    return Vector3{matrix.m[0], matrix.m[1], matrix.m[2]}.Length();
}

uint32_t Multiply(uint32_t colour, Colour tint) { return PackColour(UnpackColour(colour) * tint); }

bool IsTransparent(const CanvasMesh& mesh) {
    // The highest byte of a packed colour is its opacity.
    return std::ranges::all_of(mesh.vertices,
                               [](const CanvasVertex& vertex) { return vertex.colour >> 24 == 0; });
}

}  // namespace

uint64_t CanvasDrawing::BuildCount() { return g_buildCount; }

void CanvasDrawing::InvalidateAll() {
    m_stale = true;
    for (const std::unique_ptr<CanvasChunk>& chunk : m_chunks) chunk->stale = true;
}

void CanvasDrawing::RebuildWidgets() {
    for (const std::unique_ptr<CanvasChunk>& chunk : m_chunks) {
        for (CanvasRenderer* renderer : chunk->renderers) renderer->RebuildMesh();
    }
}

// --- Meshes

void CanvasDrawing::Update() {
    // Rebuild all meshes when the atlas has grown, because their texture coordinates are fractions of its
    // size.
    const float atlasSize = Atlas::Shared().Size();
    if (m_atlasSize != atlasSize) InvalidateAll();
    m_atlasSize = atlasSize;

    if (!m_stale) return;
    m_stale = false;
    if (m_needsRebalance) Rebalance();
    for (const std::unique_ptr<CanvasChunk>& chunk : m_chunks) {
        if (chunk->stale) Build(*chunk);
    }
    // The outermost canvas uploads the meshes of all canvases nested in it, so report the change there.
    m_canvas.Root().Drawing().m_changed = true;
}

/// Merges the meshes of the chunk's renderers into one, so that they're drawn with a single call.
void CanvasDrawing::Build(CanvasChunk& chunk) {
    chunk.stale = false;
    // A nested canvas builds its own chunks.
    if (chunk.nestedCanvas) return;
    ++g_buildCount;  // for tests and benchmarks
    ++chunk.version;
    chunk.bounds = chunk.hitBounds = {};

    // Calculate the clip rectangle only when the clip changes: neighbouring widgets mostly share one.
    Clip* clip = nullptr;
    Rectangle clipRectangle = Everything;
    for (CanvasRenderer* renderer : chunk.renderers) {
        Clip* clipAbove = ClipAbove(*renderer);
        if (clipAbove != clip) {
            clip = clipAbove;
            clipRectangle = ClipRectangle(clip);
        }
        Append(chunk, *renderer, clipRectangle);
    }

    // If the chunk is much too large now, let Rebalance() split it before it's built the next time.
    const bool isTooLarge = chunk.renderers.size() > 1 && Scratch().VertexCount() > 2 * MostVertices;
    if (isTooLarge) m_needsRebalance = true;

    // The chunk was built in Scratch(), a buffer that all chunks share. Copy the result, so that the chunk's
    // own mesh takes only as much memory as it needs.
    Scratch().FillMesh(chunk.mesh);
    Scratch().Clear();
}

/// Adds a renderer's mesh to Scratch(), cut off at the edges of `clip`. Extends the chunk's bounds.
void CanvasDrawing::Append(CanvasChunk& chunk, CanvasRenderer& renderer, const Rectangle& clip) {
    const RectangleTransform& rectangle = renderer.Rectangle();
    Matrix toCanvas;
    Combine(WorldToCanvas(), rectangle.WorldMatrix(), toCanvas);

    Extend(chunk.hitBounds, TransformedBounds(rectangle.Rect(), toCanvas));
    // A widget that sticks out of the canvas's plane can appear over any part of the canvas, depending on the
    // camera's position. So pointers must always test this chunk. The three elements of the matrix are the z
    // components of the widget's x axis, its y axis and its position.
    const bool sticksOut =
        std::abs(toCanvas.m[2]) + std::abs(toCanvas.m[6]) + std::abs(toCanvas.m[14]) > 1e-3f;
    if (sticksOut) chunk.hitBounds = Everything;

    // Perhaps the mesh is empty only because the widget was too small on the screen to show anything. If the
    // widget is larger now, UpdateRendererDensity() makes it build its mesh again.
    if (renderer.m_mesh.Empty()) {
        UpdateRendererDensity(renderer);
        return;
    }

    if (renderer.m_snapsToPixels) {
        const Vector3 exact = toCanvas.Position();
        const Vector2 snapped = SnapToPixel({exact.x, exact.y});
        toCanvas.m[12] = snapped.x;  // the x and y of the position
        toCanvas.m[13] = snapped.y;
    }
    const Rectangle bounds = TransformedBounds(renderer.m_bounds, toCanvas);
    Extend(chunk.bounds, bounds);

    // Don't draw widgets that are clipped away or completely transparent. Some are only there to catch
    // pointers. Only the others need images for the current resolution.
    const Colour tint = TintWithGroups(renderer);
    if (AreSeparate(bounds, clip) || tint.a <= 0 || IsTransparent(renderer.m_mesh)) return;
    UpdateRendererDensity(renderer);

    CanvasMesh& mesh = Scratch().Mesh();
    const auto first = static_cast<uint32_t>(mesh.vertices.size());
    CopyVertices(renderer, toCanvas, tint);
    if (IsWithin(bounds, clip)) {
        for (const uint32_t index : renderer.m_mesh.indices) mesh.indices.push_back(first + index);
    } else {
        ClipTriangles(mesh, first, renderer.m_mesh.indices, clip);
    }
}

/// Returns the renderer's tint, multiplied by the opacities of all groups above.
Colour CanvasDrawing::TintWithGroups(CanvasRenderer& renderer) {
    Colour tint = renderer.m_tint;
    for (CanvasGroup* group = GroupAbove(renderer); group; group = GroupAbove(*group))
        tint.a *= group->Alpha();
    return tint;
}

/// Copies the renderer's vertices to Scratch(), with their final positions, colours and texture coordinates.
void CanvasDrawing::CopyVertices(const CanvasRenderer& renderer, const Matrix& toCanvas, Colour tint) {
    // A renderer without a texture is drawn with a white texel of the atlas.
    const bool isPlain = !renderer.m_usesAtlas && !renderer.m_texture;
    const Vector2 white = Atlas::Shared().WhiteTexel();
    // The atlas's coordinates are in texels. Convert them to fractions of its size.
    const float uvScale = renderer.m_usesAtlas ? 1 / Atlas::Shared().Size() : 1;
    const bool isTinted = !(tint == Colour::White());

    CanvasMesh& mesh = Scratch().Mesh();
    for (CanvasVertex vertex : renderer.m_mesh.vertices) {
        vertex.position = toCanvas.TransformPoint(vertex.position);
        if (isTinted) vertex.colour = Multiply(vertex.colour, tint);
        vertex.uv = isPlain ? white : vertex.uv * uvScale;
        mesh.vertices.push_back(vertex);
    }
}

/// Returns the matrix from the world to the canvas's own space. Inverts it again only after the canvas has
/// moved.
const Matrix& CanvasDrawing::WorldToCanvas() {
    const RectangleTransform& own = m_canvas.Rectangle();
    const Matrix& toWorld = own.WorldMatrix();
    if (m_toCanvasVersion != own.Version()) m_toCanvas = toWorld.Inverse();
    m_toCanvasVersion = own.Version();
    return m_toCanvas;
}

Rectangle CanvasDrawing::ClipOf(CanvasRenderer& renderer) { return ClipRectangle(ClipAbove(renderer)); }

/// Returns the part of the canvas that `clip` and all clips above it leave visible. `clip` may be null.
Rectangle CanvasDrawing::ClipRectangle(Clip* clip) {
    Rectangle visible = Everything;
    for (; clip; clip = ClipAbove(*clip)) {
        Matrix toCanvas;
        Combine(WorldToCanvas(), clip->Rectangle().WorldMatrix(), toCanvas);
        visible = Intersection(visible, TransformedBounds(clip->Rectangle().Rect(), toCanvas));
    }
    return visible;
}

bool CanvasDrawing::BlocksPointers(CanvasRenderer& renderer) {
    for (CanvasGroup* group = GroupAbove(renderer); group; group = GroupAbove(*group)) {
        if (!group->blocksPointers) return false;
    }
    return true;
}

// --- Resolution and pixel grid

void CanvasDrawing::UpdateDensity() {
    if (m_canvas.Mode() == CanvasMode::World)
        UpdateWorldDensity();
    else
        UpdateScreenDensity();
}

/// Returns the nearest position on the canvas that lies on a whole pixel of the screen.
Vector2 CanvasDrawing::SnapToPixel(Vector2 position) const {
    const float scale = m_grid.scale;
    if (scale <= 0) return position;  // a World canvas
    const auto snap = [&](float value, float origin) {
        // Many positions are exactly halfway between two pixels. Always round them up: otherwise, tiny
        // differences would make them jump to and fro.
        constexpr float UpwardBiasInPixels = 0.01f;
        return (std::round(value * scale + origin + UpwardBiasInPixels) - origin) / scale;
    };
    return {snap(position.x, m_grid.origin.x), snap(position.y, m_grid.origin.y)};
}

/// Rebuilds all meshes of the canvas if its scale has changed, or its position relative to the screen's
/// pixels.
void CanvasDrawing::UpdateScreenDensity() {
    // The outermost canvas covers the screen and has its origin in the middle.
    Canvas& root = m_canvas.Root();
    const float scale = root.ScaleFactor();
    PixelGrid grid{.scale = scale, .origin = root.Rectangle().Size() * (scale / 2)};

    const bool isNested = &root != &m_canvas;
    if (isNested) {
        Matrix toRoot;
        Combine(root.Drawing().WorldToCanvas(), m_canvas.Rectangle().WorldMatrix(), toRoot);
        const Vector3 positionOnRoot = toRoot.Position();
        grid.origin += Vector2{positionOnRoot.x, positionOnRoot.y} * scale;
        grid.scale *= HorizontalScale(toRoot);
    }

    // If the canvas has moved by whole pixels, its meshes still fit.
    const auto differByWholePixels = [](float a, float b) {
        return std::abs(a - b - std::round(a - b)) < 0.02f;
    };
    const bool isUnchanged = std::abs(grid.scale - m_grid.scale) <= m_grid.scale * 1e-4f &&
                             differByWholePixels(grid.origin.x, m_grid.origin.x) &&
                             differByWholePixels(grid.origin.y, m_grid.origin.y);
    if (isUnchanged) return;
    m_grid = grid;
    InvalidateAll();
}

/// Adjusts the resolution of a World canvas's widgets when the camera comes nearer or moves away.
void CanvasDrawing::UpdateWorldDensity() {
    // If the canvas was on the screen before, its meshes are still aligned to the screen's pixels.
    if (HasPixelGrid()) InvalidateAll();
    m_grid = {};

    const Camera* camera = m_canvas.EventCamera();
    if (!camera) return;
    const RectangleTransform& own = m_canvas.Rectangle();
    const engine::Transform& eye = camera->Transform();
    // Read the matrices in each call, even if they aren't needed below. After a parent has moved, Version()
    // doesn't notice its next move until the matrix was read.
    const Matrix& toWorld = own.WorldMatrix();
    const Matrix& view = eye.WorldMatrix();
    const bool hasMoved = own.Version() != m_ownVersion || eye.Version() != m_eyeVersion;
    if (!hasMoved) return;
    m_ownVersion = own.Version();
    m_eyeVersion = eye.Version();

    const float viewHeightAtOneMetre = 2 * std::tan(camera->fieldOfView * DegreesToRadians / 2);
    m_eye = {.position = view.Position(),
             .forward = Vector3{view.m[8], view.m[9], view.m[10]}.Normalised(),
             .nearPlane = camera->nearPlane,
             .pixelsAtOneMetre = static_cast<float>(camera->PixelHeight()) / viewHeightAtOneMetre};

    const bool hasNewDensity = UpdateCornerDensities(toWorld);
    if (!hasNewDensity) return;
    for (const std::unique_ptr<CanvasChunk>& chunk : m_chunks) {
        for (CanvasRenderer* renderer : chunk->renderers) UpdateRendererDensity(*renderer);
    }
}

/// Measures how large a World canvas appears at the corners of the rectangle that contains all widgets.
/// Returns whether that has changed noticeably at any corner. If not, no widget needs another resolution.
bool CanvasDrawing::UpdateCornerDensities(const Matrix& toWorld) {
    Rectangle bounds;
    for (const std::unique_ptr<CanvasChunk>& chunk : m_chunks) Extend(bounds, chunk->bounds);

    constexpr float NoticeableShare = 0.02f;
    bool hasChanged = false;
    for (int i = 0; i < 4; ++i) {
        const Vector3 corner{i % 2 ? bounds.Right() : bounds.x, i / 2 ? bounds.Top() : bounds.y, 0};
        const float pixels = m_eye.PixelsPerMetre(toWorld.TransformPoint(corner)) * HorizontalScale(toWorld);
        const bool isSimilar =
            std::abs(pixels - m_cornerDensities[i]) <= NoticeableShare * m_cornerDensities[i];
        if (isSimilar) continue;
        m_cornerDensities[i] = pixels;
        hasChanged = true;
    }
    return hasChanged;
}

/// Returns how many pixels one metre covers at `point`; 0 if `point` isn't beyond the near plane, or if the
/// canvas hasn't had a camera yet.
float CanvasDrawing::Eye::PixelsPerMetre(Vector3 point) const {
    const float depth = Dot(point - position, forward);
    return depth > nearPlane ? pixelsAtOneMetre / depth : 0;
}

/// Returns how many pixels of the screen one unit of the renderer covers; 0 if it's behind the camera.
float CanvasDrawing::PixelsPerUnit(const CanvasRenderer& renderer) const {
    const Matrix& toWorld = renderer.Rectangle().WorldMatrix();
    // On the screen, `m_grid.scale` is for a unit of the canvas. The renderer can have another scale than the
    // canvas.
    if (HasPixelGrid())
        return m_grid.scale * HorizontalScale(toWorld) / HorizontalScale(m_canvas.Rectangle().WorldMatrix());
    return m_eye.PixelsPerMetre(toWorld.Position()) * HorizontalScale(toWorld);
}

float CanvasDrawing::DensityFor(const CanvasRenderer& renderer) const {
    const bool isOnScreen = HasPixelGrid();
    // On World canvases, glyphs don't lie exactly on the screen's pixels, so they need a higher resolution to
    // look sharp.
    constexpr float WorldOversampling = 1.4f;
    const float needed = PixelsPerUnit(renderer) * (isOnScreen ? 1 : WorldOversampling);
    const float current = renderer.m_density;
    const float canvasDensity = m_canvas.ScaleFactor();

    // A widget behind the camera keeps its resolution.
    if (needed <= 0) return current > 0 ? current : canvasDensity;

    // On the screen, most widgets have the scale of their canvas.
    const bool hasCanvasScale = isOnScreen && std::abs(needed / canvasDensity - 1) < 0.01f;
    if (hasCanvasScale) return canvasDensity;

    // Change the resolution only in steps, otherwise growing text would fill the atlas with glyphs of every
    // size. Keep the current one if at least 60 % of it is needed, and if it's at most 2 % too coarse.
    const bool isCurrentSuitable = current > 0 && needed / current > 0.6f && needed / current < 1.02f;
    if (isCurrentSuitable) return current;

    // Round up to one of the steps 1, 1.4, 2, 2.8, 4 and so on: each is the square root of 2 times the one
    // before.
    constexpr float Lowest = 0.05f;
    const float density = std::exp2(std::ceil(std::log2(std::max(needed, Lowest)) * 2) / 2);
    return isOnScreen ? density : std::min(density, renderer.MaxPixelDensity());
}

/// Makes the renderer rasterise its images again if it needs another resolution now.
void CanvasDrawing::UpdateRendererDensity(CanvasRenderer& renderer) {
    // Only renderers with rasterised images snap to pixels, such as texts and shapes. The others look the
    // same at any resolution.
    if (!renderer.m_snapsToPixels) return;
    const float density = DensityFor(renderer);
    if (density == renderer.m_density) return;
    renderer.m_density = density;
    renderer.RebuildMesh();
}

}  // namespace engine::ui
