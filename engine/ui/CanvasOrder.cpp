#include <algorithm>

#include "engine/render/Material.h"
#include "engine/render/SheetStack.h"
#include "engine/render/Texture.h"
#include "engine/ui/Canvas.h"
#include "engine/ui/CanvasDrawing.h"

// Which part is drawn where: the half of CanvasDrawing that follows the hierarchy.

namespace engine::ui {

namespace {

using Role = CanvasPart::Role;

/// Visits the parts of an object and of all below it, parents first. Where `visit` answers false, the rest of
/// that object's branch is left out.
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

/// Walks through a canvas's objects in drawing order. A branch that isn't shown, or that has a canvas of its
/// own, counts as one object.
class OrderWalk {
public:
    explicit OrderWalk(const SceneObject& root) : m_root(root) {}

    /// None at the end.
    const SceneObject* Before(const SceneObject& object) const {
        if (&object == &m_root) return nullptr;
        const SceneObject& parent = *object.Parent();
        const size_t place = object.SiblingIndex();
        if (place == 0) return &parent;
        const SceneObject* before = &parent.Child(place - 1);
        while (HasMore(*before)) before = &before->Child(before->ChildCount() - 1);
        return before;
    }
    const SceneObject* After(const SceneObject& object) const {
        if (HasMore(object)) return &object.Child(0);
        for (const SceneObject* above = &object; above != &m_root; above = above->Parent()) {
            const SceneObject& parent = *above->Parent();
            const size_t place = above->SiblingIndex() + 1;
            if (place < parent.ChildCount()) return &parent.Child(place);
        }
        return nullptr;
    }

private:
    bool HasMore(const SceneObject& object) const {
        return object.ChildCount() > 0 && object.ActiveInHierarchy() &&
               (&object == &m_root || !Canvas::On(object));
    }

    const SceneObject& m_root;
};

bool ShowsAs(const CanvasChunk& chunk, const Asset<Texture>& texture, const Asset<Material>& material) {
    return !chunk.inner && chunk.texture == texture && chunk.material == material;
}
bool Fits(const CanvasChunk& chunk, const CanvasRenderer& renderer) {
    return ShowsAs(chunk, renderer.ShownTexture(), renderer.Material());
}

}  // namespace

// --- Changes in the hierarchy

void CanvasDrawing::Joined(CanvasPart& part) {
    const Role role = part.GetRole();
    if (role == Role::Renderer || role == Role::Canvas) Settle(part);
    if (role == Role::Group || role == Role::Clip) MarkBelow(part.Owner());
    if (role != Role::Canvas) return;
    // It takes over what the canvas above has drawn until now.
    EachPart(part.Owner(), [&](CanvasPart& below) {
        if (&below == &part) return true;
        if (below.m_role == Role::Renderer || below.m_role == Role::Canvas) Settle(below);
        return below.m_role != Role::Canvas;
    });
}

void CanvasDrawing::Left(CanvasPart& part) {
    if (part.m_canvas) part.m_canvas->Drawing().Take(part);
    if (part.m_role == Role::Group || part.m_role == Role::Clip) MarkBelow(part.Owner());
    if (part.m_role != Role::Canvas) return;
    // The canvas above takes over what stays.
    const auto chunks = std::move(static_cast<Canvas&>(part).Drawing().m_chunks);
    static_cast<Canvas&>(part).Drawing().m_chunks.clear();
    const auto release = [](CanvasPart& drawn) {
        drawn.m_canvas = nullptr;
        drawn.m_chunk = nullptr;
        if (drawn.Owner().ActiveInHierarchy()) Settle(drawn);
    };
    for (const std::unique_ptr<CanvasChunk>& chunk : chunks) {
        for (CanvasRenderer* renderer : chunk->renderers) release(*renderer);
        if (chunk->inner) release(*chunk->inner);
    }
}

void CanvasDrawing::Placed(const SceneObject& branch) {
    // All leave before the first one comes back, since places are found by those of others.
    EachPart(branch, [](CanvasPart& part) {
        if (part.m_canvas) part.m_canvas->Drawing().Take(part);
        return part.m_role != Role::Canvas;
    });
    EachPart(branch, [](CanvasPart& part) {
        if (part.m_role == Role::Renderer || part.m_role == Role::Canvas) Settle(part);
        return part.m_role != Role::Canvas;
    });
}

void CanvasDrawing::Settle(CanvasPart& part) {
    if (part.m_canvas) part.m_canvas->Drawing().Take(part);
    if (part.m_role == Role::Renderer) {
        part.m_aboveKnown = false;
        if (Canvas* canvas = part.GetCanvas()) canvas->Drawing().Place(part);
        return;
    }
    auto& canvas = static_cast<Canvas&>(part);
    if (Canvas* outer = canvas.FindOuter()) outer->Drawing().Place(part);
    if (part.m_canvas) canvas.Sheets().Hide();
    canvas.Drawing().m_stale = true;
    Canvas::NoteOrder();
    // What it shows stays as it is, unless something else cuts or fades it now.
    const std::pair above(part.m_clip, part.m_group);
    LookAbove(part);
    if (above != std::pair(part.m_clip, part.m_group)) MarkBelow(part.Owner());
}

void CanvasDrawing::MarkBelow(const SceneObject& object) {
    EachPart(object, [](CanvasPart& part) {
        part.m_aboveKnown = false;
        if (part.m_role == Role::Renderer) Mark(part);
        // Settle() compares with what it has now.
        if (part.m_role == Role::Canvas) LookAbove(part);
        return true;
    });
}

void CanvasDrawing::NoteChange(CanvasRenderer& renderer) {
    if (renderer.m_chunk && !Fits(*renderer.m_chunk, renderer))
        Settle(renderer);
    else
        Mark(renderer);
}

void CanvasDrawing::Mark(CanvasPart& part) {
    if (part.m_chunk) part.m_canvas->Drawing().m_stale = part.m_chunk->stale = true;
}

void CanvasDrawing::FollowMoves() {
    std::vector<Ref<RectangleTransform>>& moved = RectangleTransform::Shifted();
    for (const Ref<RectangleTransform>& rectangle : moved) {
        if (!rectangle) continue;
        rectangle->notes.moved = false;
        EachPart(rectangle->Owner(), [](CanvasPart& part) {
            if (part.m_role == Role::Canvas) {
                // It moves as a whole. Only a clip above cuts it at another place now.
                if (!ClipAbove(part)) return false;
                static_cast<Canvas&>(part).Drawing().MarkAll();
            } else if (part.m_canvas && &part.m_canvas->Owner() != &part.Owner()) {
                Mark(part);
            }
            return true;
        });
    }
    moved.clear();
}

// --- Clips and groups

void CanvasDrawing::LookAbove(CanvasPart& part) {
    part.m_aboveKnown = true;
    part.m_clip = nullptr;
    part.m_group = nullptr;
    // A canvas that stands for itself isn't cut by what is around it.
    bool cut = part.m_role != Role::Canvas || part.m_canvas;
    for (const engine::Transform* above = &part.Rectangle(); above; above = above->Parent()) {
        const RectangleTransform* rectangle = RectangleTransform::Of(above->Owner());
        if (!rectangle) continue;
        const bool own = above == &part.Rectangle();
        bool ends = false;
        for (CanvasPart* other : rectangle->Parts()) {
            if (other->m_role == Role::Canvas) ends |= !other->m_canvas;
            // A clip cuts what is below its object, a group counts for the object itself too.
            if (other->m_role == Role::Clip && cut && !own && !part.m_clip)
                part.m_clip = static_cast<Clip*>(other);
            if (other->m_role == Role::Group && !part.m_group && !(own && part.m_role == Role::Group))
                part.m_group = static_cast<CanvasGroup*>(other);
        }
        cut &= !ends;
    }
}

Clip* CanvasDrawing::ClipAbove(CanvasPart& part) {
    if (!part.m_aboveKnown) LookAbove(part);
    return part.m_clip;
}

CanvasGroup* CanvasDrawing::GroupAbove(CanvasPart& part) {
    if (!part.m_aboveKnown) LookAbove(part);
    return part.m_group;
}

// --- The list

/// Looks both ways at once, so that a list may be filled from either end.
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
    // A canvas stands for its whole object.
    if (part.m_role == Role::Renderer) {
        const auto place = std::find(own.begin(), own.end(), &part);
        if (CanvasPart* below = first(std::make_reverse_iterator(place), own.rend())) return {below, false};
        if (CanvasPart* above = first(place, own.end())) return {above, true};
    }
    const OrderWalk walk(m_canvas.Owner());
    const SceneObject *below = &object, *above = &object;
    while (below || above) {
        if (below) below = walk.Before(*below);
        if (below) {
            const auto& parts = partsOf(*below);
            if (CanvasPart* found = first(parts.rbegin(), parts.rend())) return {found, false};
        }
        if (above) above = walk.After(*above);
        if (above) {
            const auto& parts = partsOf(*above);
            if (CanvasPart* found = first(parts.begin(), parts.end())) return {found, true};
        }
    }
    return {};
}

void CanvasDrawing::Place(CanvasPart& part) {
    const Neighbour neighbour = FindNeighbour(part);
    size_t chunk = 0, at = 0;
    if (neighbour.part) {
        const CanvasChunk& there = *neighbour.part->m_chunk;
        chunk = IndexOf(there);
        const auto found = std::find(there.renderers.begin(), there.renderers.end(), neighbour.part);
        at = there.inner ? 0 : static_cast<size_t>(found - there.renderers.begin());
        if (!neighbour.above) ++at;
    }
    auto* renderer = part.m_role == Role::Renderer ? static_cast<CanvasRenderer*>(&part) : nullptr;
    const auto fits = [&](size_t i) {
        return renderer && i < m_chunks.size() && Fits(*m_chunks[i], *renderer);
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
        taken.inner = static_cast<Canvas*>(&part);
    taken.stale = m_stale = m_uneven = true;
    part.m_canvas = &m_canvas;
    part.m_chunk = &taken;
    if (taken.renderers.size() > MostRenderers) Split(chunk, MostRenderers / 2);
}

void CanvasDrawing::Take(CanvasPart& part) {
    CanvasChunk& chunk = *part.m_chunk;
    if (chunk.inner)
        chunk.inner = nullptr;
    else
        std::erase(chunk.renderers, &part);
    chunk.stale = m_stale = m_uneven = true;
    part.m_canvas = nullptr;
    part.m_chunk = nullptr;
}

size_t CanvasDrawing::IndexOf(const CanvasChunk& chunk) const {
    // Most is added at the end.
    size_t index = m_chunks.size() - 1;
    while (m_chunks[index].get() != &chunk) --index;
    return index;
}

/// The renderers from `at` on go to a chunk of their own.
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

/// An empty text is likely to be filled.
size_t CanvasDrawing::WeightOf(const CanvasChunk& chunk) {
    size_t weight = 0;
    for (const CanvasRenderer* renderer : chunk.renderers)
        weight += std::max(renderer->m_mesh.vertices.size(), MostVertices / MostRenderers);
    return weight;
}

/// Drops what is empty, joins neighbours that have become small and cuts what has grown large.
void CanvasDrawing::Deal() {
    m_uneven = false;
    size_t kept = 0;
    for (std::unique_ptr<CanvasChunk>& chunk : m_chunks) {
        if (chunk->Count() == 0) continue;
        CanvasChunk* below = kept > 0 ? m_chunks[kept - 1].get() : nullptr;
        const bool joins = below && (below->stale || chunk->stale) && !below->inner &&
                           ShowsAs(*chunk, below->texture, below->material) &&
                           WeightOf(*below) + WeightOf(*chunk) <= MostVertices / 2;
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
        while (chunk.stale && chunk.renderers.size() > 1 && WeightOf(chunk) > MostVertices) {
            Split(i, chunk.renderers.size() / 2);
        }
    }
}

}  // namespace engine::ui
