#include "engine/ui/CanvasDrawing.h"

#include <algorithm>
#include <cmath>

#include "engine/render/Camera.h"
#include "engine/ui/Atlas.h"
#include "engine/ui/Canvas.h"
#include "engine/ui/ClipMesh.h"

namespace engine::ui {

namespace {

/// Large enough that a window takes a few draws, small enough that a blinking caret costs next to nothing.
constexpr size_t ChunkVertices = 2048;
constexpr Rectangle Everything{-1e9f, -1e9f, 2e9f, 2e9f};

uint64_t g_buildCount = 0;

Rectangle Intersection(const Rectangle& a, const Rectangle& b) {
    const float x = std::max(a.x, b.x), y = std::max(a.y, b.y);
    return {x, y, std::max(0.0f, std::min(a.Right(), b.Right()) - x),
            std::max(0.0f, std::min(a.Top(), b.Top()) - y)};
}

/// The upright rectangle around a moved one.
Rectangle Around(const Rectangle& rect, const Matrix& place) {
    const Vector3 centre = place.Point({rect.x + rect.width / 2, rect.y + rect.height / 2, 0});
    const float halfWidth = (std::abs(place.m[0]) * rect.width + std::abs(place.m[4]) * rect.height) / 2;
    const float halfHeight = (std::abs(place.m[1]) * rect.width + std::abs(place.m[5]) * rect.height) / 2;
    return {centre.x - halfWidth, centre.y - halfHeight, 2 * halfWidth, 2 * halfHeight};
}

uint32_t Multiply(uint32_t colour, Colour tint) {
    const Colour c = UnpackColour(colour);
    return PackColour(c * tint);
}

}  // namespace

uint64_t CanvasDrawing::BuildCount() { return g_buildCount; }

// --- Changes

void CanvasDrawing::MarkChunk(uint32_t chunk) {
    m_anyStale = true;
    if (chunk < m_chunks.size()) m_chunks[chunk].stale = true;
}

void CanvasDrawing::MarkAll() {
    m_anyStale = true;
    for (CanvasChunk& chunk : m_chunks) chunk.stale = true;
}

void CanvasDrawing::Forget(uint32_t entry) {
    m_entries[entry].renderer = nullptr;
    m_orderStale = true;
}

void CanvasDrawing::Release() {
    for (const Entry& entry : m_entries) {
        if (entry.renderer) entry.renderer->m_canvas = nullptr;
    }
    m_entries.clear();
    m_chunks.clear();
    m_orderStale = true;
}

// --- Order

const std::vector<CanvasDrawing::Entry>& CanvasDrawing::Entries() {
    if (m_orderStale) {
        for (const Entry& entry : m_entries) {
            if (entry.renderer) entry.renderer->m_canvas = nullptr;
        }
        m_entries.clear();
        m_clips.clear();
        m_groups.clear();
        if (m_canvas.ActiveAndEnabled()) Gather(m_canvas.Owner(), -1, -1);
        Deal();
        m_orderStale = false;
    }
    LookAbove();
    return m_entries;
}

/// Works out what clips and groups come to together with those above them.
void CanvasDrawing::LookAbove() {
    const RectangleTransform& root = m_canvas.Rectangle();
    m_toCanvas = root.WorldMatrix().Inverse();
    m_halfScreen = root.Size() * (m_canvas.ScaleFactor() / 2);
    for (Above& clip : m_clips) {
        const RectangleTransform& rectangle = clip.part->Rectangle();
        Matrix place;
        Combine(m_toCanvas, rectangle.WorldMatrix(), place);
        clip.rect = Around(rectangle.Rect(), place);
        if (clip.parent >= 0)
            clip.rect = Intersection(clip.rect, m_clips[static_cast<size_t>(clip.parent)].rect);
    }
    for (Above& above : m_groups) {
        const auto& group = *static_cast<const CanvasGroup*>(above.part);
        above.alpha = group.Alpha();
        above.blocks = group.blocksPointers;
        if (above.parent < 0) continue;
        const Above& outer = m_groups[static_cast<size_t>(above.parent)];
        above.alpha *= outer.alpha;
        above.blocks &= outer.blocks;
    }
}

void CanvasDrawing::Gather(const SceneObject& object, int32_t clip, int32_t group) {
    if (const RectangleTransform* rectangle = RectangleTransform::Of(object)) {
        const int32_t clipAbove = clip;
        for (CanvasPart* part : rectangle->Parts()) {
            if (part->GetRole() == CanvasPart::Role::Group) {
                m_groups.push_back({part, group});
                group = static_cast<int32_t>(m_groups.size()) - 1;
            } else if (part->GetRole() == CanvasPart::Role::Clip) {
                m_clips.push_back({part, clip});
                clip = static_cast<int32_t>(m_clips.size()) - 1;
            }
        }
        for (CanvasPart* part : rectangle->Parts()) {
            if (part->GetRole() != CanvasPart::Role::Renderer) continue;
            auto* renderer = static_cast<CanvasRenderer*>(part);
            if (renderer->m_canvas && renderer->m_canvas != &m_canvas) {
                renderer->m_canvas->Drawing().Forget(renderer->m_entry);
            }
            renderer->m_canvas = &m_canvas;
            renderer->m_entry = static_cast<uint32_t>(m_entries.size());
            // A clip cuts what is below its object, not the object itself.
            m_entries.push_back({renderer, clipAbove, group});
        }
    }
    for (size_t i = 0; i < object.ChildCount(); ++i) {
        if (object.Child(i).ActiveInHierarchy()) Gather(object.Child(i), clip, group);
    }
}

/// Cuts the list into chunks of one texture and material each.
void CanvasDrawing::Deal() {
    size_t used = 0, vertices = 0;
    for (uint32_t i = 0; i < m_entries.size(); ++i) {
        CanvasRenderer& renderer = *m_entries[i].renderer;
        const Asset<Texture> texture = renderer.m_atlas ? Asset<Texture>() : renderer.m_texture;
        const bool fits = used > 0 && vertices < ChunkVertices && m_chunks[used - 1].texture == texture &&
                          m_chunks[used - 1].material == renderer.m_material;
        if (!fits) {
            if (used == m_chunks.size()) m_chunks.emplace_back();
            CanvasChunk& chunk = m_chunks[used++];
            chunk.texture = texture;
            chunk.material = renderer.m_material;
            chunk.firstEntry = i;
            chunk.entryCount = 0;
            vertices = 0;
        }
        // An empty text is likely to be filled.
        vertices += std::max<size_t>(renderer.m_mesh.vertices.size(), 16);
        renderer.m_chunk = static_cast<uint32_t>(used - 1);
        ++m_chunks[used - 1].entryCount;
    }
    m_chunks.resize(used);
    MarkAll();
}

// --- Meshes

bool CanvasDrawing::Update() {
    Entries();
    WatchScale();
    if (!m_anyStale) return false;
    m_anyStale = false;
    for (CanvasChunk& chunk : m_chunks) {
        if (chunk.stale) Build(chunk);
    }
    return true;
}

void CanvasDrawing::Build(CanvasChunk& chunk) {
    ++g_buildCount;
    ++chunk.version;
    chunk.stale = false;
    chunk.mesh.Clear();
    for (uint32_t i = 0; i < chunk.entryCount; ++i) Append(chunk.mesh, m_entries[chunk.firstEntry + i]);
}

void CanvasDrawing::Append(CanvasMesh& mesh, const Entry& entry) {
    CanvasRenderer& renderer = *entry.renderer;
    // Reading the matrix also asks to be told of the next move.
    Matrix place;
    Combine(m_toCanvas, renderer.Rectangle().WorldMatrix(), place);
    if (renderer.m_mesh.Empty()) return;
    const Rectangle bounds = Around(renderer.m_bounds, place), clip = ClipOf(entry);
    // A snapped one may still move by half a pixel.
    const bool outside = bounds.x - 1 > clip.Right() || bounds.y - 1 > clip.Top() ||
                         bounds.Right() + 1 < clip.x || bounds.Top() + 1 < clip.y;
    const float alpha = entry.group < 0 ? 1 : m_groups[static_cast<size_t>(entry.group)].alpha;
    const Colour tint = renderer.m_tint * Colour{1, 1, 1, alpha};
    if (outside || tint.a <= 0) return;
    if (renderer.m_snaps) {
        CheckScale(renderer, place);
        const Vector2 position = Snapped({place.m[12], place.m[13]});
        place.m[12] = position.x;
        place.m[13] = position.y;
    }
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
    const bool whole = bounds.x - 1 >= clip.x && bounds.y - 1 >= clip.y &&
                       bounds.Right() + 1 <= clip.Right() && bounds.Top() + 1 <= clip.Top();
    if (whole) {
        for (const uint32_t index : renderer.m_mesh.indices) mesh.indices.push_back(first + index);
    } else {
        ClipTriangles(mesh, first, renderer.m_mesh.indices, clip);
    }
}

Rectangle CanvasDrawing::ClipOf(const Entry& entry) const {
    return entry.clip < 0 ? Everything : m_clips[static_cast<size_t>(entry.clip)].rect;
}

bool CanvasDrawing::BlocksPointers(const Entry& entry) const {
    return entry.group < 0 || m_groups[static_cast<size_t>(entry.group)].blocks;
}

// --- Pixels

/// The next place on the canvas that is a whole pixel of the screen.
Vector2 CanvasDrawing::Snapped(Vector2 position) const {
    if (m_canvas.Mode() == CanvasMode::World) return position;
    const float scale = m_canvas.ScaleFactor();
    const Vector2 half = m_halfScreen;
    return {(std::round(position.x * scale + half.x) - half.x) / scale,
            (std::round(position.y * scale + half.y) - half.y) / scale};
}

/// Text in the world grows with every step of the camera, so its sharpness is looked after when the camera
/// moves.
void CanvasDrawing::WatchScale() {
    if (m_canvas.Mode() != CanvasMode::World) return;
    const Camera* eye = m_canvas.EventCamera();
    if (!eye || eye->Transform().Version() == m_eyeVersion) return;
    m_eyeVersion = eye->Transform().Version();
    eye->Transform().WorldMatrix();
    for (const Entry& entry : m_entries) {
        if (!entry.renderer->m_snaps || entry.renderer->m_mesh.Empty()) continue;
        CheckScale(*entry.renderer, m_toCanvas * entry.renderer->Rectangle().WorldMatrix());
    }
}

void CanvasDrawing::CheckScale(CanvasRenderer& renderer, const Matrix& local) {
    float pixels = std::sqrt(local.m[0] * local.m[0] + local.m[1] * local.m[1] + local.m[2] * local.m[2]);
    if (m_canvas.Mode() == CanvasMode::World) {
        const Camera* eye = m_canvas.EventCamera();
        if (!eye) return;
        const Transform& place = renderer.Rectangle();
        const float depth = eye->Transform().PointToLocal(place.Position()).z;
        if (depth < eye->nearPlane) return;
        pixels *= m_canvas.Rectangle().WorldScale().x * static_cast<float>(eye->PixelHeight()) /
                  (2 * depth * std::tan(eye->fieldOfView * DegreesToRadians / 2));
    } else {
        pixels *= m_canvas.ScaleFactor();
    }
    const float current = renderer.PixelDensity();
    const float unscaled = m_canvas.ScaleFactor();
    if (m_canvas.Mode() != CanvasMode::World && std::abs(pixels / unscaled - 1) < 0.01f) {
        pixels = unscaled;
    } else {
        // Rather a little too fine than too coarse, and in steps: growing text would fill the atlas with
        // every size.
        if (pixels / current > 0.6f && pixels / current < 1.02f) return;
        pixels = std::exp2(std::ceil(std::log2(std::clamp(pixels, 0.05f, 64.0f)) * 2) / 2);
    }
    if (pixels == current) return;
    renderer.m_density = pixels;
    renderer.Refill();
}

}  // namespace engine::ui
