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

/// Returns whether the part is a renderer or a canvas. Only these have a place in the drawing order of a
/// canvas above them.
bool IsDrawable(const CanvasPart& part) {
    return part.GetRole() == Role::Renderer || part.GetRole() == Role::Canvas;
}
/// Returns whether the part is a CanvasGroup or a Clip. These change how everything below is drawn.
bool AffectsObjectsBelow(const CanvasPart& part) {
    return part.GetRole() == Role::Group || part.GetRole() == Role::Clip;
}

const std::vector<CanvasPart*>& PartsOf(const SceneObject& object) {
    static const std::vector<CanvasPart*> none;
    const RectangleTransform* rectangle = RectangleTransform::Of(object);
    return rectangle ? rectangle->Parts() : none;
}

/// Returns the first of these parts that `canvas` draws; null if there is none.
template <typename Iterator>
CanvasPart* FindDrawnBy(const Canvas& canvas, Iterator begin, Iterator end) {
    const auto found =
        std::find_if(begin, end, [&](const CanvasPart* part) { return part->DrawnBy() == &canvas; });
    return found == end ? nullptr : *found;
}

/// What the callback of EachPart() returns.
constexpr bool GoOn = true, SkipBranch = false;

/// Calls `visit` for each CanvasPart on an object and below it, parents first. Where `visit` returns
/// SkipBranch, leaves out the rest of that object and everything below it.
template <typename Visit>
void EachPart(const SceneObject& object, const Visit& visit) {
    if (!object.ActiveInHierarchy()) return;
    if (const RectangleTransform* rectangle = RectangleTransform::Of(object)) {
        for (CanvasPart* part : rectangle->Parts()) {
            if (visit(*part) == SkipBranch) return;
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
        const size_t index = object.SiblingIndex();
        if (index == 0) return &parent;

        // The last object on or below the previous sibling.
        const SceneObject* previous = &parent.Child(index - 1);
        while (EntersChildren(*previous)) previous = &previous->Child(previous->ChildCount() - 1);
        return previous;
    }
    /// Returns the object that is drawn right after this one; null if this is the last.
    const SceneObject* Next(const SceneObject& object) const {
        if (EntersChildren(object)) return &object.Child(0);

        // The next sibling, either of this object or of the nearest one above that has a next sibling.
        for (const SceneObject* above = &object; above != &m_root; above = above->Parent()) {
            const SceneObject& parent = *above->Parent();
            const size_t index = above->SiblingIndex() + 1;
            if (index < parent.ChildCount()) return &parent.Child(index);
        }
        return nullptr;
    }

private:
    /// Returns whether the objects below this one have places of their own in the drawing order.
    bool EntersChildren(const SceneObject& object) const {
        if (object.ChildCount() == 0 || !object.ActiveInHierarchy()) return false;
        const bool hasNestedCanvas = &object != &m_root && Canvas::FindOn(object);
        return !hasNestedCanvas;
    }

    const SceneObject& m_root;
};

/// Returns whether the chunk draws renderers with this texture and this material.
bool DrawsWith(const CanvasChunk& chunk, const Asset<Texture>& texture, const Asset<Material>& material) {
    return !chunk.nestedCanvas && chunk.texture == texture && chunk.material == material;
}
bool CanDraw(const CanvasChunk& chunk, const CanvasRenderer& renderer) {
    return DrawsWith(chunk, renderer.ShownTexture(), renderer.Material());
}

}  // namespace

// --- Changes in the hierarchy

void CanvasDrawing::OnPartEnabled(CanvasPart& part) {
    if (IsDrawable(part)) Reinsert(part);
    if (AffectsObjectsBelow(part)) InvalidateBelow(part.Owner());
    if (part.m_role != Role::Canvas) return;

    // From now on, the new canvas draws the widgets below it, and no longer the outer canvas. Widgets below
    // yet another canvas stay with that one.
    EachPart(part.Owner(), [&](CanvasPart& below) {
        if (&below == &part) return GoOn;
        if (IsDrawable(below)) Reinsert(below);
        const bool isOtherCanvas = below.m_role == Role::Canvas;
        return isOtherCanvas ? SkipBranch : GoOn;
    });
}

void CanvasDrawing::OnPartDisabled(CanvasPart& part) {
    if (part.m_drawnBy) part.m_drawnBy->Drawing().Remove(part);
    if (AffectsObjectsBelow(part)) InvalidateBelow(part.Owner());
    if (part.m_role != Role::Canvas) return;

    // From now on, the outer canvas draws the widgets of the disabled one.
    CanvasDrawing& disabled = static_cast<Canvas&>(part).Drawing();
    const std::vector<std::unique_ptr<CanvasChunk>> chunks = std::move(disabled.m_chunks);
    disabled.m_chunks.clear();
    const auto handOver = [](CanvasPart& drawn) {
        drawn.m_drawnBy = nullptr;
        drawn.m_chunk = nullptr;
        if (drawn.Owner().ActiveInHierarchy()) Reinsert(drawn);
    };
    for (const std::unique_ptr<CanvasChunk>& chunk : chunks) {
        for (CanvasRenderer* renderer : chunk->renderers) handOver(*renderer);
        if (chunk->nestedCanvas) handOver(*chunk->nestedCanvas);
    }
}

void CanvasDrawing::OnReordered(const SceneObject& branch) {
    // Remove all parts before adding the first one again: each is inserted beside its nearest neighbour,
    // which must not be at its old place any more. Widgets on a nested canvas keep their order there.
    EachPart(branch, [](CanvasPart& part) {
        if (part.m_drawnBy) part.m_drawnBy->Drawing().Remove(part);
        const bool isNestedCanvas = part.m_role == Role::Canvas;
        return isNestedCanvas ? SkipBranch : GoOn;
    });
    EachPart(branch, [](CanvasPart& part) {
        if (IsDrawable(part)) Reinsert(part);
        const bool isNestedCanvas = part.m_role == Role::Canvas;
        return isNestedCanvas ? SkipBranch : GoOn;
    });
}

void CanvasDrawing::Reinsert(CanvasPart& part) {
    if (part.m_drawnBy) part.m_drawnBy->Drawing().Remove(part);
    if (part.m_role == Role::Renderer) {
        part.m_clipAndGroupKnown = false;
        if (Canvas* canvas = part.GetCanvas()) canvas->Drawing().Insert(part);
        return;
    }

    // The part is a canvas. If it's nested, the outer canvas draws its meshes, so hide its own sheets.
    auto& canvas = static_cast<Canvas&>(part);
    if (Canvas* outer = canvas.FindOuter()) outer->Drawing().Insert(part);
    const bool isNested = part.m_drawnBy != nullptr;
    if (isNested) canvas.Sheets().Hide();
    // With `m_stale`, the next Update() tells the canvas that is the outermost one now to upload these
    // meshes.
    canvas.Drawing().m_stale = true;
    Canvas::InvalidateRoots();

    // The meshes of the canvas are still valid, unless another Clip or CanvasGroup applies to it now.
    const Clip* formerClip = part.m_clip;
    const CanvasGroup* formerGroup = part.m_group;
    FindClipAndGroup(part);
    const bool isUnchanged = part.m_clip == formerClip && part.m_group == formerGroup;
    if (!isUnchanged) InvalidateBelow(part.Owner());
}

void CanvasDrawing::InvalidateBelow(const SceneObject& object) {
    EachPart(object, [](CanvasPart& part) {
        part.m_clipAndGroupKnown = false;
        if (part.m_role == Role::Renderer) Invalidate(part);
        // Renderers look for their Clip and CanvasGroup when they're drawn. A canvas needs them now: the next
        // Reinsert() compares them with the new ones to notice a change.
        if (part.m_role == Role::Canvas) FindClipAndGroup(part);
        return GoOn;
    });
}

void CanvasDrawing::OnRendererChanged(CanvasRenderer& renderer) {
    // All renderers of a chunk have the same texture and material. After a change of these, the renderer
    // needs another chunk.
    const bool needsOtherChunk = renderer.m_chunk && !CanDraw(*renderer.m_chunk, renderer);
    if (needsOtherChunk)
        Reinsert(renderer);
    else
        Invalidate(renderer);
}

/// Marks the part's chunk for a rebuild. Does nothing if the part isn't drawn.
void CanvasDrawing::Invalidate(CanvasPart& part) {
    if (!part.m_chunk) return;
    part.m_chunk->stale = true;
    part.m_drawnBy->Drawing().m_stale = true;
}

void CanvasDrawing::InvalidateMoved() {
    std::vector<Ref<RectangleTransform>>& moved = RectangleTransform::MovedList();
    for (const Ref<RectangleTransform>& rectangle : moved) {
        if (!rectangle) continue;
        rectangle->notes.isInMovedList = false;
        EachPart(rectangle->Owner(), [](CanvasPart& part) {
            if (part.m_role == Role::Canvas) {
                // The meshes of a nested canvas are still right after it has moved as a whole. But if there
                // is a Clip above, it may cut off another part of them now, so rebuild them.
                if (!ClipAbove(part)) return SkipBranch;
                static_cast<Canvas&>(part).Drawing().InvalidateAll();
                return GoOn;
            }
            // Widgets on the canvas's own object haven't moved relative to the canvas, so they stay as they
            // are.
            const bool isOnCanvasObject = part.m_drawnBy && &part.m_drawnBy->Owner() == &part.Owner();
            if (!isOnCanvasObject) Invalidate(part);
            return GoOn;
        });
    }
    moved.clear();
}

// --- Clips and groups

/// Sets `m_clip` and `m_group` of a part to the nearest ones that apply to it.
void CanvasDrawing::FindClipAndGroup(CanvasPart& part) {
    part.m_clipAndGroupKnown = true;
    part.m_clip = nullptr;
    part.m_group = nullptr;

    // Search upwards for the nearest ones. A Clip above the outermost canvas has no effect on that canvas or
    // on anything in it.
    const bool isOutermostCanvas = part.m_role == Role::Canvas && !part.m_drawnBy;
    bool clipsApply = !isOutermostCanvas;
    for (const engine::Transform* above = &part.Rectangle(); above; above = above->Parent()) {
        const RectangleTransform* rectangle = RectangleTransform::Of(above->Owner());
        if (!rectangle) continue;

        const bool isOwnObject = above == &part.Rectangle();
        bool hasOutermostCanvas = false;
        for (CanvasPart* other : rectangle->Parts()) {
            if (other->m_role == Role::Canvas && !other->m_drawnBy) hasOutermostCanvas = true;

            // A Clip applies to everything below its object.
            const bool isClipAbove = other->m_role == Role::Clip && !isOwnObject;
            if (isClipAbove && clipsApply && !part.m_clip) part.m_clip = static_cast<Clip*>(other);

            // A CanvasGroup also applies to the other parts of its own object.
            const bool isGroupAbove =
                other->m_role == Role::Group && !(isOwnObject && part.m_role == Role::Group);
            if (isGroupAbove && !part.m_group) part.m_group = static_cast<CanvasGroup*>(other);
        }
        if (hasOutermostCanvas) clipsApply = false;
    }
}

Clip* CanvasDrawing::ClipAbove(CanvasPart& part) {
    if (!part.m_clipAndGroupKnown) FindClipAndGroup(part);
    return part.m_clip;
}

CanvasGroup* CanvasDrawing::GroupAbove(CanvasPart& part) {
    if (!part.m_clipAndGroupKnown) FindClipAndGroup(part);
    return part.m_group;
}

// --- Order and chunks

/// Finds the part that is nearest to `part` in drawing order, among those that this canvas already draws.
/// Searches in both directions at once, so that it's quick to fill a canvas from either end.
CanvasDrawing::Neighbour CanvasDrawing::FindNeighbour(const CanvasPart& part) const {
    // For a renderer, first search the other parts on the same object. A nested canvas takes the place of its
    // whole object, so it has no neighbours there.
    const SceneObject& object = part.Owner();
    if (part.m_role == Role::Renderer) {
        const std::vector<CanvasPart*>& parts = PartsOf(object);
        const auto own = std::find(parts.begin(), parts.end(), &part);
        CanvasPart* below = FindDrawnBy(m_canvas, std::make_reverse_iterator(own), parts.rend());
        if (below) return {.part = below, .above = false};
        CanvasPart* above = FindDrawnBy(m_canvas, own, parts.end());
        if (above) return {.part = above, .above = true};
    }

    // Then go through the other objects: one step down, one step up, and so on.
    const OrderWalk walk(m_canvas.Owner());
    const SceneObject *previous = &object, *next = &object;
    while (previous || next) {
        if (previous) previous = walk.Previous(*previous);
        if (previous) {
            const std::vector<CanvasPart*>& parts = PartsOf(*previous);
            CanvasPart* below = FindDrawnBy(m_canvas, parts.rbegin(), parts.rend());
            if (below) return {.part = below, .above = false};
        }
        if (next) next = walk.Next(*next);
        if (next) {
            const std::vector<CanvasPart*>& parts = PartsOf(*next);
            CanvasPart* above = FindDrawnBy(m_canvas, parts.begin(), parts.end());
            if (above) return {.part = above, .above = true};
        }
    }
    return {};
}

/// Returns the slot right above or below the neighbour. Returns the first slot if there is no neighbour.
CanvasDrawing::Slot CanvasDrawing::SlotBeside(const Neighbour& neighbour) const {
    if (!neighbour.part) return {};
    const CanvasChunk& chunk = *neighbour.part->m_chunk;
    size_t index = 0;  // a nested canvas is alone in its chunk
    if (!chunk.nestedCanvas) {
        const auto found = std::find(chunk.renderers.begin(), chunk.renderers.end(), neighbour.part);
        index = static_cast<size_t>(found - chunk.renderers.begin());
    }
    if (!neighbour.above) ++index;
    return {.chunk = IndexOf(chunk), .index = index};
}

/// Returns where to insert a part that belongs at `slot`. If the chunk there can't draw the part, that's the
/// end of the chunk before, the start of the one after, or a new chunk. `renderer` is null for a nested
/// canvas, which always gets a new chunk.
CanvasDrawing::Slot CanvasDrawing::MakeRoom(Slot slot, const CanvasRenderer* renderer) {
    const auto fits = [&](size_t chunk) {
        return renderer && chunk < m_chunks.size() && CanDraw(*m_chunks[chunk], *renderer);
    };
    if (fits(slot.chunk)) return slot;

    const size_t count = slot.chunk < m_chunks.size() ? m_chunks[slot.chunk]->Count() : 0;
    const bool isAtStart = slot.index == 0;
    const bool isAtEnd = slot.index == count;
    if (isAtStart && slot.chunk > 0 && fits(slot.chunk - 1))
        return {.chunk = slot.chunk - 1, .index = m_chunks[slot.chunk - 1]->Count()};
    if (isAtEnd && fits(slot.chunk + 1)) return {.chunk = slot.chunk + 1, .index = 0};

    // Insert the new chunk before or after the one at `slot`, or between its two halves.
    if (!isAtStart && !isAtEnd) Split(slot.chunk, slot.index);
    const size_t newIndex = isAtStart ? slot.chunk : slot.chunk + 1;
    auto newChunk = std::make_unique<CanvasChunk>();
    if (renderer) {
        newChunk->texture = renderer->ShownTexture();
        newChunk->material = renderer->Material();
    }
    m_chunks.insert(m_chunks.begin() + static_cast<ptrdiff_t>(newIndex), std::move(newChunk));
    return {.chunk = newIndex, .index = 0};
}

/// Adds a renderer or a nested canvas at its place in the drawing order.
void CanvasDrawing::Insert(CanvasPart& part) {
    auto* renderer = part.m_role == Role::Renderer ? static_cast<CanvasRenderer*>(&part) : nullptr;
    const Neighbour neighbour = FindNeighbour(part);
    const Slot slot = MakeRoom(SlotBeside(neighbour), renderer);

    CanvasChunk& chunk = *m_chunks[slot.chunk];
    if (renderer)
        chunk.renderers.insert(chunk.renderers.begin() + static_cast<ptrdiff_t>(slot.index), renderer);
    else
        chunk.nestedCanvas = static_cast<Canvas*>(&part);
    chunk.stale = m_stale = m_needsRebalance = true;
    part.m_drawnBy = &m_canvas;
    part.m_chunk = &chunk;

    if (chunk.renderers.size() > MostRenderers) Split(slot.chunk, MostRenderers / 2);
}

/// Removes a part that this canvas draws. A chunk that is left empty stays until the next Rebalance().
void CanvasDrawing::Remove(CanvasPart& part) {
    CanvasChunk& chunk = *part.m_chunk;
    // A nested canvas is alone in its chunk, so it's the removed part.
    if (chunk.nestedCanvas)
        chunk.nestedCanvas = nullptr;
    else
        std::erase(chunk.renderers, &part);
    chunk.stale = m_stale = m_needsRebalance = true;
    part.m_drawnBy = nullptr;
    part.m_chunk = nullptr;
}

size_t CanvasDrawing::IndexOf(const CanvasChunk& chunk) const {
    // Search backwards, since most parts are added at the end.
    size_t index = m_chunks.size() - 1;
    while (m_chunks[index].get() != &chunk) --index;
    return index;
}

/// Splits a chunk in two: moves its renderers, beginning with the one at index `firstMoved`, to a new chunk
/// right after it.
void CanvasDrawing::Split(size_t chunkIndex, size_t firstMoved) {
    CanvasChunk& chunk = *m_chunks[chunkIndex];
    auto rest = std::make_unique<CanvasChunk>();
    rest->texture = chunk.texture;
    rest->material = chunk.material;
    rest->renderers.assign(chunk.renderers.begin() + static_cast<ptrdiff_t>(firstMoved),
                           chunk.renderers.end());
    for (CanvasRenderer* renderer : rest->renderers) renderer->m_chunk = rest.get();
    chunk.renderers.resize(firstMoved);
    chunk.stale = true;
    m_chunks.insert(m_chunks.begin() + static_cast<ptrdiff_t>(chunkIndex) + 1, std::move(rest));
}

/// Returns the number of vertices in the chunk. Each renderer counts as a few vertices even if it has none:
/// an empty text will probably be filled later.
size_t CanvasDrawing::CountVertices(const CanvasChunk& chunk) {
    constexpr size_t LeastPerRenderer = MostVertices / MostRenderers;
    size_t count = 0;
    for (const CanvasRenderer* renderer : chunk.renderers)
        count += std::max(renderer->m_mesh.vertices.size(), LeastPerRenderer);
    return count;
}

/// Keeps the chunks at a useful size, after renderers were added, removed or changed.
void CanvasDrawing::Rebalance() {
    m_needsRebalance = false;
    MergeSmallChunks();
    SplitLargeChunks();
}

/// Returns whether `chunk` can be merged into `below`, the one before it in drawing order. The result is at
/// most half full, so that it isn't soon split again.
bool CanvasDrawing::CanMerge(const CanvasChunk& below, const CanvasChunk& chunk) {
    // If neither of them has changed, leave them alone, so that nothing is rebuilt.
    if (!below.stale && !chunk.stale) return false;
    return !below.nestedCanvas && DrawsWith(chunk, below.texture, below.material) &&
           CountVertices(below) + CountVertices(chunk) <= MostVertices / 2;
}

/// Merges small neighbouring chunks, so that there are fewer draw calls. Removes empty chunks.
void CanvasDrawing::MergeSmallChunks() {
    // Chunks that stay are moved to the front of the list. `kept` counts them.
    size_t kept = 0;
    for (std::unique_ptr<CanvasChunk>& chunk : m_chunks) {
        if (chunk->Count() == 0) continue;
        CanvasChunk* below = kept > 0 ? m_chunks[kept - 1].get() : nullptr;
        if (below && CanMerge(*below, *chunk)) {
            for (CanvasRenderer* renderer : chunk->renderers) renderer->m_chunk = below;
            below->renderers.insert(below->renderers.end(), chunk->renderers.begin(), chunk->renderers.end());
            below->stale = true;
        } else {
            std::swap(m_chunks[kept], chunk);
            ++kept;
        }
    }
    m_chunks.resize(kept);
}

/// Splits chunks with too many vertices, because one changed widget makes its whole chunk be rebuilt. Leaves
/// chunks alone that need no rebuild now.
void CanvasDrawing::SplitLargeChunks() {
    for (size_t i = 0; i < m_chunks.size(); ++i) {
        const CanvasChunk& chunk = *m_chunks[i];
        // `chunk` keeps the first half of its renderers. The loop comes to the second half next.
        while (chunk.stale && chunk.renderers.size() > 1 && CountVertices(chunk) > MostVertices) {
            Split(i, chunk.renderers.size() / 2);
        }
    }
}

}  // namespace engine::ui
