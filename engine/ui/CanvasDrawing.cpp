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

/// One without width holds nothing yet.
void Extend(Rectangle& whole, const Rectangle& part) {
    if (whole.width <= 0) {
        whole = part;
        return;
    }
    const float x = std::min(whole.x, part.x), y = std::min(whole.y, part.y);
    whole = {x, y, std::max(whole.Right(), part.Right()) - x, std::max(whole.Top(), part.Top()) - y};
}

/// The upright rectangle around a moved one.
Rectangle Around(const Rectangle& rect, const Matrix& place) {
    const Vector3 centre = place.Point({rect.x + rect.width / 2, rect.y + rect.height / 2, 0});
    const float halfWidth = (std::abs(place.m[0]) * rect.width + std::abs(place.m[4]) * rect.height) / 2;
    const float halfHeight = (std::abs(place.m[1]) * rect.width + std::abs(place.m[5]) * rect.height) / 2;
    return {centre.x - halfWidth, centre.y - halfHeight, 2 * halfWidth, 2 * halfHeight};
}

VertexBuilder& Scratch() {
    static VertexBuilder& builder = *new VertexBuilder;
    return builder;
}

/// How long a unit along x becomes.
float Stretch(const Matrix& place) { return Vector3{place.m[0], place.m[1], place.m[2]}.Length(); }

uint32_t Multiply(uint32_t colour, Colour tint) {
    const Colour c = UnpackColour(colour);
    return PackColour(c * tint);
}

}  // namespace

uint64_t CanvasDrawing::BuildCount() { return g_buildCount; }

void CanvasDrawing::MarkAll() {
    m_stale = true;
    for (const std::unique_ptr<CanvasChunk>& chunk : m_chunks) chunk->stale = true;
}

void CanvasDrawing::Refill() {
    for (const std::unique_ptr<CanvasChunk>& chunk : m_chunks) {
        for (CanvasRenderer* renderer : chunk->renderers) renderer->Refill();
    }
}

// --- Meshes

void CanvasDrawing::Update() {
    // Texture coordinates count in parts of the atlas, which may just have grown.
    const float atlas = Atlas::Shared().Size();
    if (m_atlasSize != atlas) MarkAll();
    m_atlasSize = atlas;
    if (!m_stale) return;
    m_stale = false;
    if (m_uneven) Deal();
    for (const std::unique_ptr<CanvasChunk>& chunk : m_chunks) {
        if (chunk->stale) Build(*chunk);
    }
    m_canvas.Surface().Drawing().m_changed = true;
}

void CanvasDrawing::Build(CanvasChunk& chunk) {
    chunk.stale = false;
    if (chunk.inner) return;
    ++g_buildCount;
    ++chunk.version;
    chunk.bounds = chunk.touched = {};
    // Neighbours mostly lie in the same clip.
    Clip* clip = nullptr;
    Rectangle inside = Everything;
    for (CanvasRenderer* renderer : chunk.renderers) {
        if (Clip* above = ClipAbove(*renderer); above != clip) inside = Inside(clip = above);
        Append(chunk, *renderer, inside);
    }
    // Put together where all chunks are, so that each takes just the memory that it needs.
    m_uneven |= chunk.renderers.size() > 1 && Scratch().VertexCount() > 2 * MostVertices;
    Scratch().FillMesh(chunk.mesh);
    Scratch().Clear();
}

void CanvasDrawing::Append(CanvasChunk& chunk, CanvasRenderer& renderer, const Rectangle& clip) {
    const RectangleTransform& rectangle = renderer.Rectangle();
    Matrix place;
    Combine(ToCanvas(), rectangle.WorldMatrix(), place);
    Extend(chunk.touched, Around(rectangle.Rect(), place));
    // One that leaves the canvas's plane is seen elsewhere than over its place.
    if (std::abs(place.m[2]) + std::abs(place.m[6]) + std::abs(place.m[14]) > 1e-3f)
        chunk.touched = Everything;
    // What a tiny window had no room for comes back.
    if (renderer.m_mesh.Empty()) return CheckScale(renderer);
    if (renderer.m_snaps) {
        const Vector2 position = Snapped({place.m[12], place.m[13]});
        place.m[12] = position.x;
        place.m[13] = position.y;
    }
    const Rectangle bounds = Around(renderer.m_bounds, place);
    Extend(chunk.bounds, bounds);
    const bool outside = bounds.x >= clip.Right() || bounds.y >= clip.Top() || bounds.Right() <= clip.x ||
                         bounds.Top() <= clip.y;
    Colour tint = renderer.m_tint;
    for (CanvasGroup* group = GroupAbove(renderer); group; group = GroupAbove(*group))
        tint.a *= group->Alpha();
    // Some are there only for pointers.
    const auto isClear = [](const CanvasVertex& vertex) { return vertex.colour >> 24 == 0; };
    if (outside || tint.a <= 0 || std::ranges::all_of(renderer.m_mesh.vertices, isClear)) return;
    CheckScale(renderer);
    CanvasMesh& mesh = Scratch().Mesh();
    const auto first = static_cast<uint32_t>(mesh.vertices.size());
    const bool plain = !renderer.m_atlas && !renderer.m_texture;
    const Vector2 white = Atlas::Shared().WhiteTexel();
    const float texel = renderer.m_atlas ? 1 / Atlas::Shared().Size() : 1;
    const bool tinted = !(tint == Colour::White());
    for (CanvasVertex vertex : renderer.m_mesh.vertices) {
        vertex.position = place.Point(vertex.position);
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

const Matrix& CanvasDrawing::ToCanvas() {
    const RectangleTransform& own = m_canvas.Rectangle();
    const Matrix& place = own.WorldMatrix();
    if (m_toCanvasVersion != own.Version()) m_toCanvas = place.Inverse();
    m_toCanvasVersion = own.Version();
    return m_toCanvas;
}

Rectangle CanvasDrawing::ClipOf(CanvasRenderer& renderer) { return Inside(ClipAbove(renderer)); }

Rectangle CanvasDrawing::Inside(Clip* clip) {
    Rectangle cut = Everything;
    for (; clip; clip = ClipAbove(*clip)) {
        Matrix place;
        Combine(ToCanvas(), clip->Rectangle().WorldMatrix(), place);
        cut = Intersection(cut, Around(clip->Rectangle().Rect(), place));
    }
    return cut;
}

bool CanvasDrawing::BlocksPointers(CanvasRenderer& renderer) {
    for (CanvasGroup* group = GroupAbove(renderer); group; group = GroupAbove(*group)) {
        if (!group->blocksPointers) return false;
    }
    return true;
}

// --- Pixels

void CanvasDrawing::Watch() {
    if (m_canvas.Mode() == CanvasMode::World)
        WatchEye();
    else
        WatchScreen();
}

/// The next place on the canvas that is a whole pixel of the screen.
Vector2 CanvasDrawing::Snapped(Vector2 position) const {
    const float scale = m_grid.scale;
    if (scale <= 0) return position;
    const auto snap = [&](float value, float origin) {
        // Many things lie just between two pixels: those mustn't jump to and fro.
        constexpr float Up = 0.01f;
        return (std::round(value * scale + origin + Up) - origin) / scale;
    };
    return {snap(position.x, m_grid.origin.x), snap(position.y, m_grid.origin.y)};
}

/// What was fitted to the screen's pixels is drawn anew when they lie differently.
void CanvasDrawing::WatchScreen() {
    Canvas& surface = m_canvas.Surface();
    const float scale = surface.ScaleFactor();
    PixelGrid grid{scale, surface.Rectangle().Size() * (scale / 2)};
    if (&surface != &m_canvas) {
        Matrix place;
        Combine(surface.Drawing().ToCanvas(), m_canvas.Rectangle().WorldMatrix(), place);
        grid.origin += Vector2{place.m[12], place.m[13]} * scale;
        grid.scale *= Stretch(place);
    }
    const auto same = [](float a, float b) { return std::abs(a - b - std::round(a - b)) < 0.02f; };
    if (std::abs(grid.scale - m_grid.scale) <= m_grid.scale * 1e-4f && same(grid.origin.x, m_grid.origin.x) &&
        same(grid.origin.y, m_grid.origin.y))
        return;
    m_grid = grid;
    MarkAll();
}

/// Text in the world grows with every step towards it. Its sharpness is looked after when that has changed at
/// one of the canvas's corners, since all else lies between them.
void CanvasDrawing::WatchEye() {
    if (m_grid.scale > 0) MarkAll();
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
        const float pixels = m_eye.PixelsAt(place.Point(corner)) * Stretch(place);
        if (std::abs(pixels - m_corners[i]) <= 0.02f * m_corners[i]) continue;
        m_corners[i] = pixels;
        same = false;
    }
    if (same) return;
    for (const std::unique_ptr<CanvasChunk>& chunk : m_chunks) {
        for (CanvasRenderer* renderer : chunk->renderers) CheckScale(*renderer);
    }
}

/// 0 for what lies behind.
float CanvasDrawing::Eye::PixelsAt(Vector3 point) const {
    const float depth = Dot(point - position, forward);
    return depth >= nearest ? perMetre / depth : 0;
}

/// Pixels that a unit of the renderer's rectangle covers on the screen; 0 when nobody sees it.
float CanvasDrawing::PixelsOf(const CanvasRenderer& renderer) const {
    const Matrix& place = renderer.Rectangle().WorldMatrix();
    if (m_grid.scale > 0) return m_grid.scale * Stretch(place) / Stretch(m_canvas.Rectangle().WorldMatrix());
    return m_eye.PixelsAt(place.Position()) * Stretch(place);
}

float CanvasDrawing::DensityFor(const CanvasRenderer& renderer) const {
    // In the world nothing lies on the screen's pixels, so each of those takes several samples.
    constexpr float Finer = 1.4f;
    const float pixels = PixelsOf(renderer) * (m_grid.scale > 0 ? 1 : Finer);
    const float current = renderer.m_density, plain = m_canvas.ScaleFactor();
    if (pixels <= 0) return current > 0 ? current : plain;
    if (m_grid.scale > 0 && std::abs(pixels / plain - 1) < 0.01f) return plain;
    // Rather a little too fine than too coarse, and in steps: growing text would fill the atlas with every
    // size.
    if (current > 0 && pixels / current > 0.6f && pixels / current < 1.02f) return current;
    const float step = std::exp2(std::ceil(std::log2(std::max(pixels, 0.05f)) * 2) / 2);
    return m_grid.scale > 0 ? step : std::min(step, renderer.FinestDensity());
}

void CanvasDrawing::CheckScale(CanvasRenderer& renderer) {
    if (!renderer.m_snaps) return;
    const float density = DensityFor(renderer);
    if (density == renderer.m_density) return;
    renderer.m_density = density;
    renderer.Refill();
}

}  // namespace engine::ui
