#include "engine/ui/CanvasDrawing.h"

#include <algorithm>
#include <cmath>

#include "engine/render/Camera.h"
#include "engine/ui/Atlas.h"
#include "engine/ui/Canvas.h"
#include "engine/ui/ClipMesh.h"

namespace engine::ui {

namespace {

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

/// Returns the axis-aligned rectangle around `rect` after `place` has transformed it.
Rectangle TransformedBounds(const Rectangle& rect, const Matrix& place) {
    const Vector3 centre = place.TransformPoint({rect.x + rect.width / 2, rect.y + rect.height / 2, 0});
    const float halfWidth = (std::abs(place.m[0]) * rect.width + std::abs(place.m[4]) * rect.height) / 2;
    const float halfHeight = (std::abs(place.m[1]) * rect.width + std::abs(place.m[5]) * rect.height) / 2;
    return {centre.x - halfWidth, centre.y - halfHeight, 2 * halfWidth, 2 * halfHeight};
}

VertexBuilder& Scratch() {
    static VertexBuilder& builder = *new VertexBuilder;
    return builder;
}

/// Returns how much the matrix scales lengths along the x axis.
float HorizontalScale(const Matrix& place) { return Vector3{place.m[0], place.m[1], place.m[2]}.Length(); }

uint32_t Multiply(uint32_t colour, Colour tint) {
    const Colour c = UnpackColour(colour);
    return PackColour(c * tint);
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
    const float atlas = Atlas::Shared().Size();
    if (m_atlasSize != atlas) InvalidateAll();
    m_atlasSize = atlas;
    if (!m_stale) return;
    m_stale = false;
    if (m_uneven) Rebalance();
    for (const std::unique_ptr<CanvasChunk>& chunk : m_chunks) {
        if (chunk->stale) Build(*chunk);
    }
    m_canvas.Root().Drawing().m_changed = true;
}

void CanvasDrawing::Build(CanvasChunk& chunk) {
    chunk.stale = false;
    if (chunk.nestedCanvas) return;
    ++g_buildCount;
    ++chunk.version;
    chunk.bounds = chunk.hitBounds = {};
    // Calculate the clip rectangle only when the clip changes: neighbouring widgets mostly share one.
    Clip* clip = nullptr;
    Rectangle inside = Everything;
    for (CanvasRenderer* renderer : chunk.renderers) {
        if (Clip* above = ClipAbove(*renderer); above != clip) inside = ClipRectangle(clip = above);
        Append(chunk, *renderer, inside);
    }
    // The chunk was built in Scratch(), a buffer that all chunks share. Copy the result, so that the chunk's
    // own mesh takes only as much memory as it needs.
    m_uneven |= chunk.renderers.size() > 1 && Scratch().VertexCount() > 2 * MostVertices;
    Scratch().FillMesh(chunk.mesh);
    Scratch().Clear();
}

void CanvasDrawing::Append(CanvasChunk& chunk, CanvasRenderer& renderer, const Rectangle& clip) {
    const RectangleTransform& rectangle = renderer.Rectangle();
    Matrix place;
    Combine(WorldToCanvas(), rectangle.WorldMatrix(), place);
    Extend(chunk.hitBounds, TransformedBounds(rectangle.Rect(), place));
    // A widget that sticks out of the canvas's plane can appear over any part of the canvas, depending on the
    // camera's position. So pointers must always test this chunk.
    if (std::abs(place.m[2]) + std::abs(place.m[6]) + std::abs(place.m[14]) > 1e-3f)
        chunk.hitBounds = Everything;
    // Perhaps the mesh is empty just because the widget was too small on the screen to show anything. If the
    // widget is larger now, UpdateRendererDensity() makes it build its mesh again.
    if (renderer.m_mesh.Empty()) return UpdateRendererDensity(renderer);
    if (renderer.m_snaps) {
        const Vector2 position = SnapToPixel({place.m[12], place.m[13]});
        place.m[12] = position.x;
        place.m[13] = position.y;
    }
    const Rectangle bounds = TransformedBounds(renderer.m_bounds, place);
    Extend(chunk.bounds, bounds);
    const bool outside = bounds.x >= clip.Right() || bounds.y >= clip.Top() || bounds.Right() <= clip.x ||
                         bounds.Top() <= clip.y;
    Colour tint = renderer.m_tint;
    for (CanvasGroup* group = GroupAbove(renderer); group; group = GroupAbove(*group))
        tint.a *= group->Alpha();
    // Don't draw widgets that are clipped away or completely transparent. Some are only there to catch
    // pointers.
    const auto isClear = [](const CanvasVertex& vertex) { return vertex.colour >> 24 == 0; };
    if (outside || tint.a <= 0 || std::ranges::all_of(renderer.m_mesh.vertices, isClear)) return;
    UpdateRendererDensity(renderer);
    CanvasMesh& mesh = Scratch().Mesh();
    const auto first = static_cast<uint32_t>(mesh.vertices.size());
    const bool plain = !renderer.m_atlas && !renderer.m_texture;
    const Vector2 white = Atlas::Shared().WhiteTexel();
    const float texel = renderer.m_atlas ? 1 / Atlas::Shared().Size() : 1;
    const bool tinted = !(tint == Colour::White());
    for (CanvasVertex vertex : renderer.m_mesh.vertices) {
        vertex.position = place.TransformPoint(vertex.position);
        if (tinted) vertex.colour = Multiply(vertex.colour, tint);
        vertex.uv = plain ? white : vertex.uv * texel;
        mesh.vertices.push_back(vertex);
    }
    const bool whole = bounds.x >= clip.x && bounds.y >= clip.y && bounds.Right() <= clip.Right() &&
                       bounds.Top() <= clip.Top();
    if (whole) {
        for (const uint32_t index : renderer.m_mesh.indices) mesh.indices.push_back(first + index);
    } else {
        ClipTriangles(mesh, first, renderer.m_mesh.indices, clip);
    }
}

const Matrix& CanvasDrawing::WorldToCanvas() {
    const RectangleTransform& own = m_canvas.Rectangle();
    const Matrix& place = own.WorldMatrix();
    if (m_toCanvasVersion != own.Version()) m_toCanvas = place.Inverse();
    m_toCanvasVersion = own.Version();
    return m_toCanvas;
}

Rectangle CanvasDrawing::ClipOf(CanvasRenderer& renderer) { return ClipRectangle(ClipAbove(renderer)); }

Rectangle CanvasDrawing::ClipRectangle(Clip* clip) {
    Rectangle cut = Everything;
    for (; clip; clip = ClipAbove(*clip)) {
        Matrix place;
        Combine(WorldToCanvas(), clip->Rectangle().WorldMatrix(), place);
        cut = Intersection(cut, TransformedBounds(clip->Rectangle().Rect(), place));
    }
    return cut;
}

bool CanvasDrawing::BlocksPointers(CanvasRenderer& renderer) {
    for (CanvasGroup* group = GroupAbove(renderer); group; group = GroupAbove(*group)) {
        if (!group->blocksPointers) return false;
    }
    return true;
}

// --- Resolution and pixel grid

void CanvasDrawing::CheckDensity() {
    if (m_canvas.Mode() == CanvasMode::World)
        CheckWorldDensity();
    else
        CheckScreenDensity();
}

/// Returns the nearest position on the canvas that lies on a whole pixel of the screen.
Vector2 CanvasDrawing::SnapToPixel(Vector2 position) const {
    const float scale = m_grid.scale;
    if (scale <= 0) return position;
    const auto snap = [&](float value, float origin) {
        // Many positions are exactly halfway between two pixels. Always round them up: otherwise, tiny
        // differences would make them jump to and fro.
        constexpr float Up = 0.01f;
        return (std::round(value * scale + origin + Up) - origin) / scale;
    };
    return {snap(position.x, m_grid.origin.x), snap(position.y, m_grid.origin.y)};
}

/// Rebuilds all meshes of the canvas if its scale has changed, or its position relative to the screen's
/// pixels.
void CanvasDrawing::CheckScreenDensity() {
    Canvas& surface = m_canvas.Root();
    const float scale = surface.ScaleFactor();
    PixelGrid grid{scale, surface.Rectangle().Size() * (scale / 2)};
    if (&surface != &m_canvas) {
        Matrix place;
        Combine(surface.Drawing().WorldToCanvas(), m_canvas.Rectangle().WorldMatrix(), place);
        grid.origin += Vector2{place.m[12], place.m[13]} * scale;
        grid.scale *= HorizontalScale(place);
    }
    const auto same = [](float a, float b) { return std::abs(a - b - std::round(a - b)) < 0.02f; };
    if (std::abs(grid.scale - m_grid.scale) <= m_grid.scale * 1e-4f && same(grid.origin.x, m_grid.origin.x) &&
        same(grid.origin.y, m_grid.origin.y))
        return;
    m_grid = grid;
    InvalidateAll();
}

/// Adjusts the resolution of a World canvas's widgets when the camera comes nearer or moves away. To notice
/// that, it's enough to compare the scale at the corners of the rectangle that contains all widgets.
void CanvasDrawing::CheckWorldDensity() {
    if (m_grid.scale > 0) InvalidateAll();
    m_grid = {};
    const Camera* camera = m_canvas.EventCamera();
    if (!camera) return;
    const RectangleTransform& own = m_canvas.Rectangle();
    const engine::Transform& eye = camera->Transform();
    const Matrix &place = own.WorldMatrix(), &view = eye.WorldMatrix();
    if (own.Version() == m_ownVersion && eye.Version() == m_eyeVersion) return;
    m_ownVersion = own.Version();
    m_eyeVersion = eye.Version();
    m_eye = {view.Position(), Vector3{view.m[8], view.m[9], view.m[10]}.Normalised(), camera->nearPlane,
             static_cast<float>(camera->PixelHeight()) /
                 (2 * std::tan(camera->fieldOfView * DegreesToRadians / 2))};

    Rectangle bounds;
    for (const std::unique_ptr<CanvasChunk>& chunk : m_chunks) Extend(bounds, chunk->bounds);
    bool same = true;
    for (int i = 0; i < 4; ++i) {
        const Vector3 corner{i % 2 ? bounds.Right() : bounds.x, i / 2 ? bounds.Top() : bounds.y, 0};
        const float pixels = m_eye.PixelsPerMetre(place.TransformPoint(corner)) * HorizontalScale(place);
        if (std::abs(pixels - m_corners[i]) <= 0.02f * m_corners[i]) continue;
        m_corners[i] = pixels;
        same = false;
    }
    if (same) return;
    for (const std::unique_ptr<CanvasChunk>& chunk : m_chunks) {
        for (CanvasRenderer* renderer : chunk->renderers) UpdateRendererDensity(*renderer);
    }
}

/// Returns how many pixels one metre covers at `point`; 0 if `point` isn't beyond the near plane, or if the
/// canvas hasn't had a camera yet.
float CanvasDrawing::Eye::PixelsPerMetre(Vector3 point) const {
    const float depth = Dot(point - position, forward);
    return depth > nearest ? perMetre / depth : 0;
}

/// Returns how many pixels of the screen one unit of the renderer covers; 0 if it's behind the camera.
float CanvasDrawing::PixelsPerUnit(const CanvasRenderer& renderer) const {
    const Matrix& place = renderer.Rectangle().WorldMatrix();
    if (m_grid.scale > 0)
        return m_grid.scale * HorizontalScale(place) / HorizontalScale(m_canvas.Rectangle().WorldMatrix());
    return m_eye.PixelsPerMetre(place.Position()) * HorizontalScale(place);
}

float CanvasDrawing::DensityFor(const CanvasRenderer& renderer) const {
    // On World canvases, glyphs don't lie exactly on the screen's pixels, so they need a higher resolution to
    // look sharp.
    constexpr float Finer = 1.4f;
    const float pixels = PixelsPerUnit(renderer) * (m_grid.scale > 0 ? 1 : Finer);
    const float current = renderer.m_density, plain = m_canvas.ScaleFactor();
    if (pixels <= 0) return current > 0 ? current : plain;
    if (m_grid.scale > 0 && std::abs(pixels / plain - 1) < 0.01f) return plain;
    // Change the resolution only in steps, otherwise growing text would fill the atlas with glyphs of every
    // size. `current` may be finer than necessary, but hardly coarser.
    if (current > 0 && pixels / current > 0.6f && pixels / current < 1.02f) return current;
    const float step = std::exp2(std::ceil(std::log2(std::max(pixels, 0.05f)) * 2) / 2);
    return m_grid.scale > 0 ? step : std::min(step, renderer.MaxPixelDensity());
}

void CanvasDrawing::UpdateRendererDensity(CanvasRenderer& renderer) {
    if (!renderer.m_snaps) return;
    const float density = DensityFor(renderer);
    if (density == renderer.m_density) return;
    renderer.m_density = density;
    renderer.RebuildMesh();
}

}  // namespace engine::ui
