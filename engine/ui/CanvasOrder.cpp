#include <algorithm>

#include "engine/render/Material.h"
#include "engine/render/SheetStack.h"
#include "engine/render/Texture.h"
#include "engine/ui/Canvas.h"
#include "engine/ui/CanvasDrawing.h"

// This file contains the half of CanvasDrawing that decides in which order parts are drawn, and in which
// chunk. The order follows from the hierarchy.

namespace engine::ui {

namespace {

using Role = CanvasPart::Role;

/// Calls `visit` for all parts on an object and below it, parents first. If `visit` returns false, the rest
/// of that object's branch is skipped.
template <typename Visit>
void EachPart(const SceneObject& object, const Visit& visit) {
    if (!object.ActiveInHierarchy()) return;
    if (const RectangleTransform* rectangle = RectangleTransform::Of(object)) {
        for (CanvasPart* part : rectangle->Parts()) {
            if (!visit(*part)) return;
        }
    }
    for (size_t i = 0; i < object.ChildCount(); ++i) EachPart(object.Child(i), visit);
}

/// Goes through a canvas's objects in drawing order, forwards and backwards. An inactive object, or one with
/// a nested canvas, counts as a single object together with everything below it.
class OrderWalk {
public:
    explicit OrderWalk(const SceneObject& root) : m_root(root) {}

    /// Returns the object that is drawn right before this one; null if this is the first.
    const SceneObject* Previous(const SceneObject& object) const {
        if (&object == &m_root) return nullptr;
        const SceneObject& parent = *object.Parent();
        const size_t place = object.SiblingIndex();
        if (place == 0) return &parent;
        const SceneObject* before = &parent.Child(place - 1);
        while (VisitsChildren(*before)) before = &before->Child(before->ChildCount() - 1);
        return before;
    }
    /// Returns the object that is drawn right after this one; null if this is the last.
    const SceneObject* Next(const SceneObject& object) const {
        if (VisitsChildren(object)) return &object.Child(0);
        for (const SceneObject* above = &object; above != &m_root; above = above->Parent()) {
            const SceneObject& parent = *above->Parent();
            const size_t place = above->SiblingIndex() + 1;
            if (place < parent.ChildCount()) return &parent.Child(place);
        }
        return nullptr;
    }

private:
    bool VisitsChildren(const SceneObject& object) const {
        return object.ChildCount() > 0 && object.ActiveInHierarchy() &&
               (&object == &m_root || !Canvas::FindOn(object));
    }

    const SceneObject& m_root;
};

bool DrawsWith(const CanvasChunk& chunk, const Asset<Texture>& texture, const Asset<Material>& material) {
    return !chunk.nestedCanvas && chunk.texture == texture && chunk.material == material;
}
bool CanDraw(const CanvasChunk& chunk, const CanvasRenderer& renderer) {
    return DrawsWith(chunk, renderer.ShownTexture(), renderer.Material());
}

}  // namespace

// --- Changes in the hierarchy

void CanvasDrawing::OnPartEnabled(CanvasPart& part) {
    const Role role = part.GetRole();
    if (role == Role::Renderer || role == Role::Canvas) Reinsert(part);
    if (role == Role::Group || role == Role::Clip) InvalidateBelow(part.Owner());
    if (role != Role::Canvas) return;
    // The new canvas takes over all widgets below it, which the outer canvas has drawn until now.
    EachPart(part.Owner(), [&](CanvasPart& below) {
        if (&below == &part) return true;
        if (below.m_role == Role::Renderer || below.m_role == Role::Canvas) Reinsert(below);
        return below.m_role != Role::Canvas;
    });
}

void CanvasDrawing::OnPartDisabled(CanvasPart& part) {
    if (part.m_canvas) part.m_canvas->Drawing().Remove(part);
    if (part.m_role == Role::Group || part.m_role == Role::Clip) InvalidateBelow(part.Owner());
    if (part.m_role != Role::Canvas) return;
    // The outer canvas takes over the widgets that the removed canvas has drawn.
    const auto chunks = std::move(static_cast<Canvas&>(part).Drawing().m_chunks);
    static_cast<Canvas&>(part).Drawing().m_chunks.clear();
    const auto release = [](CanvasPart& drawn) {
        drawn.m_canvas = nullptr;
        drawn.m_chunk = nullptr;
        if (drawn.Owner().ActiveInHierarchy()) Reinsert(drawn);
    };
    for (const std::unique_ptr<CanvasChunk>& chunk : chunks) {
        for (CanvasRenderer* renderer : chunk->renderers) release(*renderer);
        if (chunk->nestedCanvas) release(*chunk->nestedCanvas);
    }
}

void CanvasDrawing::OnReordered(const SceneObject& branch) {
    // Remove all parts before adding the first one again: the place of a part depends on its neighbours, so
    // none of them may be left at its old place.
    EachPart(branch, [](CanvasPart& part) {
        if (part.m_canvas) part.m_canvas->Drawing().Remove(part);
        return part.m_role != Role::Canvas;
    });
    EachPart(branch, [](CanvasPart& part) {
        if (part.m_role == Role::Renderer || part.m_role == Role::Canvas) Reinsert(part);
        return part.m_role != Role::Canvas;
    });
}

void CanvasDrawing::Reinsert(CanvasPart& part) {
    if (part.m_canvas) part.m_canvas->Drawing().Remove(part);
    if (part.m_role == Role::Renderer) {
        part.m_aboveKnown = false;
        if (Canvas* canvas = part.GetCanvas()) canvas->Drawing().Insert(part);
        return;
    }
    auto& canvas = static_cast<Canvas&>(part);
    if (Canvas* outer = canvas.FindOuter()) outer->Drawing().Insert(part);
    if (part.m_canvas) canvas.Sheets().Hide();
    canvas.Drawing().m_stale = true;
    Canvas::InvalidateOrder();
    // `part` is a canvas here. Its meshes are still valid, unless another Clip or CanvasGroup applies to it
    // now.
    const std::pair above(part.m_clip, part.m_group);
    FindClipAndGroup(part);
    if (above != std::pair(part.m_clip, part.m_group)) InvalidateBelow(part.Owner());
}

void CanvasDrawing::InvalidateBelow(const SceneObject& object) {
    EachPart(object, [](CanvasPart& part) {
        part.m_aboveKnown = false;
        if (part.m_role == Role::Renderer) Invalidate(part);
        // Store the canvas's Clip and CanvasGroup now, because Reinsert() later compares them with the new
        // ones to notice a change.
        if (part.m_role == Role::Canvas) FindClipAndGroup(part);
        return true;
    });
}

void CanvasDrawing::OnRendererChanged(CanvasRenderer& renderer) {
    if (renderer.m_chunk && !CanDraw(*renderer.m_chunk, renderer))
        Reinsert(renderer);
    else
        Invalidate(renderer);
}

void CanvasDrawing::Invalidate(CanvasPart& part) {
    if (part.m_chunk) part.m_canvas->Drawing().m_stale = part.m_chunk->stale = true;
}

void CanvasDrawing::InvalidateMoved() {
    std::vector<Ref<RectangleTransform>>& moved = RectangleTransform::MovedList();
    for (const Ref<RectangleTransform>& rectangle : moved) {
        if (!rectangle) continue;
        rectangle->notes.moved = false;
        EachPart(rectangle->Owner(), [](CanvasPart& part) {
            if (part.m_role == Role::Canvas) {
                // A nested canvas moves as a whole and keeps its meshes. But a Clip above it may now cut off
                // another part of them, so rebuild them in that case.
                if (!ClipAbove(part)) return false;
                static_cast<Canvas&>(part).Drawing().InvalidateAll();
            } else if (part.m_canvas && &part.m_canvas->Owner() != &part.Owner()) {
                Invalidate(part);
            }
            return true;
        });
    }
    moved.clear();
}

// --- Clips and groups

void CanvasDrawing::FindClipAndGroup(CanvasPart& part) {
    part.m_aboveKnown = true;
    part.m_clip = nullptr;
    part.m_group = nullptr;
    // The clips above don't apply to a canvas that isn't nested.
    bool cut = part.m_role != Role::Canvas || part.m_canvas;
    for (const engine::Transform* above = &part.Rectangle(); above; above = above->Parent()) {
        const RectangleTransform* rectangle = RectangleTransform::Of(above->Owner());
        if (!rectangle) continue;
        const bool own = above == &part.Rectangle();
        bool ends = false;
        for (CanvasPart* other : rectangle->Parts()) {
            if (other->m_role == Role::Canvas) ends |= !other->m_canvas;
            // A Clip applies to everything below its object, a CanvasGroup also to the object itself.
            if (other->m_role == Role::Clip && cut && !own && !part.m_clip)
                part.m_clip = static_cast<Clip*>(other);
            if (other->m_role == Role::Group && !part.m_group && !(own && part.m_role == Role::Group))
                part.m_group = static_cast<CanvasGroup*>(other);
        }
        cut &= !ends;
    }
}

Clip* CanvasDrawing::ClipAbove(CanvasPart& part) {
    if (!part.m_aboveKnown) FindClipAndGroup(part);
    return part.m_clip;
}

CanvasGroup* CanvasDrawing::GroupAbove(CanvasPart& part) {
    if (!part.m_aboveKnown) FindClipAndGroup(part);
    return part.m_group;
}

// --- Order and chunks

/// Finds the part that is nearest to `part` in drawing order, among those that this canvas already draws.
/// Searches in both directions at once, so that it's quick to fill a canvas from either end.
CanvasDrawing::Neighbour CanvasDrawing::FindNeighbour(const CanvasPart& part) const {
    const auto first = [&](auto from, auto to) {
        const auto found =
            std::find_if(from, to, [&](const CanvasPart* other) { return other->m_canvas == &m_canvas; });
        return found == to ? nullptr : *found;
    };
    const auto partsOf = [](const SceneObject& object) -> const std::vector<CanvasPart*>& {
        static const std::vector<CanvasPart*> none;
        const RectangleTransform* rectangle = RectangleTransform::Of(object);
        return rectangle ? rectangle->Parts() : none;
    };
    const SceneObject& object = part.Owner();
    const auto& own = partsOf(object);
    // For a renderer, first search the other parts on the same object. A nested canvas takes the place of its
    // whole object, so it has no neighbours there.
    if (part.m_role == Role::Renderer) {
        const auto place = std::find(own.begin(), own.end(), &part);
        if (CanvasPart* below = first(std::make_reverse_iterator(place), own.rend())) return {below, false};
        if (CanvasPart* above = first(place, own.end())) return {above, true};
    }
    const OrderWalk walk(m_canvas.Owner());
    const SceneObject *below = &object, *above = &object;
    while (below || above) {
        if (below) below = walk.Previous(*below);
        if (below) {
            const auto& parts = partsOf(*below);
            if (CanvasPart* found = first(parts.rbegin(), parts.rend())) return {found, false};
        }
        if (above) above = walk.Next(*above);
        if (above) {
            const auto& parts = partsOf(*above);
            if (CanvasPart* found = first(parts.begin(), parts.end())) return {found, true};
        }
    }
    return {};
}

void CanvasDrawing::Insert(CanvasPart& part) {
    const Neighbour neighbour = FindNeighbour(part);
    size_t chunk = 0, at = 0;
    if (neighbour.part) {
        const CanvasChunk& there = *neighbour.part->m_chunk;
        chunk = IndexOf(there);
        const auto found = std::find(there.renderers.begin(), there.renderers.end(), neighbour.part);
        at = there.nestedCanvas ? 0 : static_cast<size_t>(found - there.renderers.begin());
        if (!neighbour.above) ++at;
    }
    auto* renderer = part.m_role == Role::Renderer ? static_cast<CanvasRenderer*>(&part) : nullptr;
    const auto fits = [&](size_t i) {
        return renderer && i < m_chunks.size() && CanDraw(*m_chunks[i], *renderer);
    };
    if (!fits(chunk)) {
        const size_t count = chunk < m_chunks.size() ? m_chunks[chunk]->Count() : 0;
        if (at == 0 && chunk > 0 && fits(chunk - 1)) {
            at = m_chunks[--chunk]->Count();
        } else if (at == count && fits(chunk + 1)) {
            ++chunk;
            at = 0;
        } else {
            if (at > 0 && at < count) Split(chunk, at);
            if (at > 0) ++chunk;
            at = 0;
            auto made = std::make_unique<CanvasChunk>();
            if (renderer) made->texture = renderer->ShownTexture();
            if (renderer) made->material = renderer->Material();
            m_chunks.insert(m_chunks.begin() + static_cast<ptrdiff_t>(chunk), std::move(made));
        }
    }
    CanvasChunk& taken = *m_chunks[chunk];
    if (renderer)
        taken.renderers.insert(taken.renderers.begin() + static_cast<ptrdiff_t>(at), renderer);
    else
        taken.nestedCanvas = static_cast<Canvas*>(&part);
    taken.stale = m_stale = m_uneven = true;
    part.m_canvas = &m_canvas;
    part.m_chunk = &taken;
    if (taken.renderers.size() > MostRenderers) Split(chunk, MostRenderers / 2);
}

void CanvasDrawing::Remove(CanvasPart& part) {
    CanvasChunk& chunk = *part.m_chunk;
    if (chunk.nestedCanvas)
        chunk.nestedCanvas = nullptr;
    else
        std::erase(chunk.renderers, &part);
    chunk.stale = m_stale = m_uneven = true;
    part.m_canvas = nullptr;
    part.m_chunk = nullptr;
}

size_t CanvasDrawing::IndexOf(const CanvasChunk& chunk) const {
    // Search backwards, since most parts are added at the end.
    size_t index = m_chunks.size() - 1;
    while (m_chunks[index].get() != &chunk) --index;
    return index;
}

/// Splits a chunk in two: moves its renderers, beginning with the one at index `at`, to a new chunk right
/// after it.
void CanvasDrawing::Split(size_t index, size_t at) {
    CanvasChunk& chunk = *m_chunks[index];
    auto rest = std::make_unique<CanvasChunk>();
    rest->texture = chunk.texture;
    rest->material = chunk.material;
    rest->renderers.assign(chunk.renderers.begin() + static_cast<ptrdiff_t>(at), chunk.renderers.end());
    for (CanvasRenderer* renderer : rest->renderers) renderer->m_chunk = rest.get();
    chunk.renderers.resize(at);
    chunk.stale = true;
    m_chunks.insert(m_chunks.begin() + static_cast<ptrdiff_t>(index) + 1, std::move(rest));
}

/// Returns the number of vertices in the chunk. Each renderer counts as a few vertices even if it has none:
/// an empty text will probably be filled later.
size_t CanvasDrawing::CountVertices(const CanvasChunk& chunk) {
    size_t weight = 0;
    for (const CanvasRenderer* renderer : chunk.renderers)
        weight += std::max(renderer->m_mesh.vertices.size(), MostVertices / MostRenderers);
    return weight;
}

/// Removes empty chunks, merges small neighbours and splits large chunks.
void CanvasDrawing::Rebalance() {
    m_uneven = false;
    size_t kept = 0;
    for (std::unique_ptr<CanvasChunk>& chunk : m_chunks) {
        if (chunk->Count() == 0) continue;
        CanvasChunk* below = kept > 0 ? m_chunks[kept - 1].get() : nullptr;
        const bool joins = below && (below->stale || chunk->stale) && !below->nestedCanvas &&
                           DrawsWith(*chunk, below->texture, below->material) &&
                           CountVertices(*below) + CountVertices(*chunk) <= MostVertices / 2;
        if (joins) {
            for (CanvasRenderer* renderer : chunk->renderers) renderer->m_chunk = below;
            below->renderers.insert(below->renderers.end(), chunk->renderers.begin(), chunk->renderers.end());
            below->stale = true;
        } else {
            std::swap(m_chunks[kept++], chunk);
        }
    }
    m_chunks.resize(kept);
    for (size_t i = 0; i < m_chunks.size(); ++i) {
        const CanvasChunk& chunk = *m_chunks[i];
        while (chunk.stale && chunk.renderers.size() > 1 && CountVertices(chunk) > MostVertices) {
            Split(i, chunk.renderers.size() / 2);
        }
    }
}

}  // namespace engine::ui
