#include <algorithm>
#include <cmath>

#include "engine/render/Renderer.h"
#include "engine/render/SheetStack.h"
#include "engine/render/frame/BlendedMesh.h"
#include "engine/render/frame/DrawList.h"
#include "engine/render/frame/FullScreen.h"

namespace engine {

namespace {

/// How much longer something becomes at the most.
float LargestScale(const Matrix& place) {
    float squared = 1e-12f;
    for (const float* axis = place.m; axis < place.m + 12; axis += 4)
        squared = std::max(squared, Vector3{axis[0], axis[1], axis[2]}.SquaredLength());
    return std::sqrt(squared);
}

/// Where things stand whose shadows may fall into the picture. `away` is the way that light takes, as long as
/// shadows are.
Frustum ShadowReach(const Frustum& picture, Vector3 away) {
    constexpr float Beside = 0.25f;
    Frustum reach = picture;
    // What is beside a place decides on its light, too.
    for (Plane& plane : reach) plane.distance += std::max(0.0f, Dot(plane.normal, away)) + Beside;
    // The far end is no border: shadows end before it.
    reach.back() = {{}, 1};
    return reach;
}

}  // namespace

/// What all parts of a renderer have in common.
struct Visible::Part {
    Part(const DrawWorld::Shown& from, const GpuMesh& mesh, uint32_t place, uint32_t seenBy, float away)
        : shown(from),
          gpu(mesh),
          vertexArray(mesh.vertexArray),
          instance(place),
          views(seenBy),
          distance(away) {}

    const DrawWorld::Shown& shown;
    const GpuMesh& gpu;
    uint32_t vertexArray, instance, bones = FrameData::None, views;
    float distance;
    /// What is too small to be seen, in the mesh's units.
    float unseen = 0;

    bool Skinned() const { return bones != FrameData::None; }
};

[[gnu::always_inline]] inline void Visible::AddPart(const Part& common, const GpuMesh::Part& part,
                                                    MaterialDraw& draw) {
    if (part.all.count == 0 || part.highest >= common.shown.mesh->VertexCount()) return;
    const MaterialDraw::Ready& ready = draw.ready[common.Skinned() ? 1 : 0];
    if (ready.frame != m_frame) MakeReady(draw, common.Skinned());
    if (!ready.picture) return;
    const auto number = static_cast<uint32_t>(m_items.size());
    // Member by member: a whole one would be put together elsewhere and copied.
    DrawItem& item = m_items.emplace_back();
    item.use = ready.picture;
    item.shadow = ready.shadow;
    item.block = common.shown.block;
    item.surface = ready.surface && (!item.block || MayWaitForLight(*item.block)) ? ready.surface : nullptr;
    item.vertexArray = common.vertexArray;
    item.instance = common.instance;
    item.instances = 1;
    item.row = FrameData::None;
    item.gathered = false;
    item.bones = common.bones;
    item.range = part.For(common.unseen);
    item.mode = static_cast<uint8_t>(part.mode);
    item.wideIndices = common.gpu.wideIndices;
    item.mirrored = common.shown.mirrored;
    if (common.views & 1) {
        m_lists[0].Add(
            DrawList::PicturePlace(number, ready.pictureOrder, common.distance, common.vertexArray));
        if (ready.depth) AddDepth(common, ready);
    }
    if (!ready.shadow) return;
    const uint64_t place = DrawList::ShadowPlace(number, ready.shadowOrder, common.vertexArray);
    if (common.views & 2) m_lists[1].Add(place);
    if (common.views & 4) m_lists[2].Add(place);
}

/// A little further back, so that all meshes of a figure come before the picture of the first.
void Visible::AddDepth(const Part& common, const MaterialDraw::Ready& ready) {
    constexpr float Behind = 0.3f;
    const auto number = static_cast<uint32_t>(m_items.size());
    m_items.push_back(m_items.back());
    m_items.back().use = ready.depth;
    // The picture stands no nearer than that, also when the camera is past a thing's middle.
    const float distance = std::max(common.distance, DrawList::Nearest) + Behind;
    m_lists[0].Add(DrawList::PicturePlace(number, ready.pictureOrder, distance, common.vertexArray));
}

void Visible::Find(std::span<const View* const> views, const Lighting& lighting, FrameData& data,
                   std::span<const Ref<Renderer>> only) {
    m_frame = NextFrameNumber();
    m_items.clear();
    m_shadows.clear();
    for (DrawList& list : m_lists) list.Clear();
    const DrawWorld& world = DrawWorld::Get();
    Frustum frustums[MostViews + 1];
    for (size_t i = 0; i < views.size(); ++i) {
        frustums[i] = PlanesOf(views[i]->projection * views[i]->view);
        m_pixelSizes[i] = 2 / (views[i]->projection.m[5] * static_cast<float>(views[i]->height));
    }
    const View& own = *views[0];
    const Vector3 forward{own.view.m[2], own.view.m[6], own.view.m[10]};
    const Plane front{forward, -Dot(own.position, forward)};
    m_axes[0] = front;
    for (size_t i = 0; i < 2; ++i) {
        // Scaled so that the picture's edge is as far away as it is deep there.
        const float scale = own.projection.m[i * 5] / (1 + std::abs(own.projection.m[8 + i]));
        const Vector3 side = Vector3{own.view.m[i], own.view.m[4 + i], own.view.m[8 + i]} * scale;
        m_axes[i + 1] = {side, -Dot(own.position, side)};
    }
    // The near one of the sun's views is drawn for this picture alone.
    const uint32_t reach = views.size() > 1 ? 1u << views.size() : 0;
    if (reach != 0) {
        const View& sun = *views[1];
        const Vector3 away{sun.view.m[2], sun.view.m[6], sun.view.m[10]};
        frustums[views.size()] = ShadowReach(frustums[0], away * (2 / sun.projection.m[10]));
    }
    const std::span<DrawWorld::Seen> seen =
        world.FindVisible({frustums, views.size() + (reach != 0 ? 1 : 0)}, front, m_room);
    for (DrawWorld::Seen& one : seen) {
        one.views &= one.views & reach ? ~reach : ~2u;
        if (!only.empty() &&
            std::ranges::find(only, &world.RendererAt(one.place), &Ref<Renderer>::Get) == only.end())
            one.views = 0;
    }
    if (world.showsRenderers) AddSeen(world, seen, own, lighting, data);
    if (only.empty()) {
        for (const SheetStack* stack : world.stacks)
            AddStack(*stack, own.layers, frustums[0], front, lighting, data);
    }
    for (DrawList& list : m_lists) {
        list.Sort();
        list.Join(m_items, &list == m_lists ? &DrawItem::use : &DrawItem::shadow, data);
    }
}

/// Equal distances keep the order in which things were added. Stacks in front count as nearer than all else, and
/// among themselves by their true distances.
void Visible::AddStack(const SheetStack& stack, uint32_t layers, const Frustum& frustum, const Plane& front,
                       const Lighting& lighting, FrameData& data) {
    if (!stack.Place()) return;
    const float away = front.DistanceTo(stack.Place()->Position());
    const float distance = stack.inFront ? DrawList::Nearest + away * 1e-4f : away;
    for (const SheetStack::Sheet& sheet : stack.sheets) {
        if (!sheet.place || !(layers >> sheet.place->Owner().Layer() & 1)) continue;
        const Matrix& place = sheet.place->WorldMatrix();
        const Bounds bounds = sheet.mesh->GetBounds().Moved(place);
        if (!bounds.Reaches(frustum)) continue;
        InstanceData instance{.unshaded = 1};
        WriteRows(place, instance.world);
        const GpuMesh& gpu = GpuMesh::Use(*sheet.mesh);
        const DrawWorld::Shown shown{.mesh = sheet.mesh.Get()};
        const Part common(shown, gpu, data.AddInstance(instance, lighting.Reaching(bounds)), 1, distance);
        AddPart(common, gpu.parts.front(), *MaterialDraw::Of(*sheet.material));
    }
}

/// One that has no equal before it, or is of a rarer kind.
[[gnu::always_inline]] inline void Visible::AddFirst(const DrawWorld& world, DrawWorld::Seen seen,
                                                     uint32_t likeness, uint32_t lamps, FrameData& data) {
    const DrawWorld::Shown& shown = world.ShownAt(seen.place);
    const GpuMesh& gpu = GpuMesh::Use(*shown.mesh);
    const uint32_t instance = data.AddInstance(world.InstanceAt(seen.place), lamps);
    if (shown.skinned || !shown.material || gpu.parts.size() != 1 || gpu.hasCoarser)
        return AddOther(world, seen, instance, data);
    const auto item = static_cast<uint32_t>(m_items.size());
    AddPart(Part(shown, gpu, instance, seen.views, seen.distance), gpu.parts[0], *shown.material);
    // What is seen through keeps its own place in the order.
    if (DrawList::joins && !shown.block && m_items.size() > item && shown.material->queue <= LastOpaqueQueue)
        shown.material->ready[0].last[likeness >> 8 & 1] = {shown.mesh, likeness, item};
}

/// Goes through thousands, most of which have an equal one before them.
void Visible::AddSeen(const DrawWorld& world, std::span<const DrawWorld::Seen> all, const View& own,
                      const Lighting& lighting, FrameData& data) {
    for (const DrawWorld::Seen& seen : all) {
        const DrawWorld::Shown& shown = world.ShownAt(seen.place);
        const uint32_t layer =
            shown.skinned ? 1u << (world.RendererAt(seen.place).Owner().Layer() & 31) : shown.layerBit;
        uint32_t views = own.layers & layer ? seen.views & 1 : 0;
        if (shown.castsShadows && own.casters & layer) views |= seen.views & ~1u;
        if (!shown.mesh || views == 0) continue;
        const uint32_t lamps = lighting.lampCount == 0 ? 0 : lighting.Reaching(world.BoundsAt(seen.place));
        const uint32_t step = DrawList::StepOf(seen.distance);
        const uint32_t likeness = step << 8 | views << 1 | (shown.mirrored ? 1 : 0);
        MaterialDraw::Ready* ready = shown.material && !shown.skinned ? &shown.material->ready[0] : nullptr;
        MaterialDraw::Ready::Last* last = ready ? &ready->last[step & 1] : nullptr;
        if (last && last->mesh == shown.mesh && last->likeness == likeness && ready->frame == m_frame &&
            !shown.block) {
            const uint32_t end = data.AddToRow(seen.place, lamps, last->end);
            if (last->end == FrameData::None) m_items[last->item].row = end;
            last->end = end;
        } else {
            AddFirst(world, {seen.place, views, seen.distance}, likeness, lamps, data);
        }
    }
}

/// What moves with bones, has several materials or can do with fewer triangles.
[[gnu::noinline]] void Visible::AddOther(const DrawWorld& world, DrawWorld::Seen seen, uint32_t instance,
                                         FrameData& data) {
    const DrawWorld::Shown& shown = world.ShownAt(seen.place);
    Renderer& renderer = world.RendererAt(seen.place);
    Part common(shown, GpuMesh::Use(*shown.mesh), instance, seen.views, seen.distance);
    if (SkinnedMeshRenderer* skinned = renderer.AsSkinned()) {
        common.vertexArray = BlendedMesh::Use(*skinned, common.gpu);
        if (common.gpu.skinned && !skinned->Mesh()->bindPoses.empty())
            common.bones = data.AddBones(*skinned);
        else
            WriteRows(skinned->Transform().WorldMatrix(), data.Instance(common.instance).world);
    }
    if (common.gpu.parts.size() == 1 && !common.gpu.hasCoarser)
        AddParts(common, renderer);
    else
        AddByView(common, renderer, NearestInPicture(world.BoundsAt(seen.place)));
}

/// How far from the camera the picture begins to show the box: what reaches in from the side does so only
/// behind there.
float Visible::NearestInPicture(const Bounds& bounds) const {
    float nearest = 0;
    for (const Plane& axis : m_axes) {
        const Vector3 n = axis.normal, e = bounds.extents;
        const float reach = std::abs(n.x) * e.x + std::abs(n.y) * e.y + std::abs(n.z) * e.z;
        nearest = std::max(nearest, std::abs(axis.DistanceTo(bounds.centre)) - reach);
    }
    return nearest;
}

/// Each view gets as many triangles as it can show: the picture as the renderer says, the shadow, whose edges
/// are soft, to two pixels. Nearby to one, or thin bars would throw none; but people are round.
void Visible::AddByView(const Part& common, const Renderer& renderer, float nearest) {
    const float size = LargestScale(renderer.Anchor().WorldMatrix());
    MaterialDraw* shadow = common.views > 1 ? CommonShadow(common, renderer) : nullptr;
    const float tolerances[] = {renderer.tolerance, common.Skinned() ? 2 : 1.2f, 2};
    for (size_t i = 0; i < MostViews; ++i) {
        Part part = common;
        part.views = common.views & 1u << i;
        if (part.views == 0) continue;
        part.unseen = m_pixelSizes[i] * tolerances[i] * (i == 0 ? std::max(nearest, 0.0f) : 1) / size;
        if (i > 0 && shadow)
            AddPart(part, *common.gpu.whole, *shadow);
        else
            AddParts(part, renderer);
    }
}

void Visible::AddParts(const Part& common, const Renderer& renderer) {
    const std::vector<Asset<Material>>& materials = renderer.SharedMaterials();
    const size_t parts = std::min(common.gpu.parts.size(), materials.size());
    for (size_t i = 0; i < parts; ++i) {
        if (materials[i]) AddPart(common, common.gpu.parts[i], *MaterialDraw::Of(*materials[i]));
    }
}

/// A material that throws the same shadow as those of all parts; none when they differ.
MaterialDraw* Visible::CommonShadow(const Part& common, const Renderer& renderer) {
    const std::vector<Asset<Material>>& materials = renderer.SharedMaterials();
    if (!common.gpu.whole || materials.size() < common.gpu.parts.size()) return nullptr;
    MaterialDraw* first = nullptr;
    const size_t kind = common.Skinned() ? 1 : 0;
    for (size_t i = 0; i < common.gpu.parts.size(); ++i) {
        if (!materials[i]) return nullptr;
        MaterialDraw& draw = *MaterialDraw::Of(*materials[i]);
        if (draw.ready[kind].frame != m_frame) MakeReady(draw, common.Skinned());
        if (!first) first = &draw;
        if (!draw.ready[kind].shadow || draw.ready[kind].shadow != first->ready[kind].shadow) return nullptr;
    }
    return first;
}

void Visible::MakeReady(MaterialDraw& draw, bool skinned) {
    MaterialDraw::Ready& ready = draw.ready[skinned ? 1 : 0];
    ready = {.frame = m_frame};
    if (!draw.material) return;
    MaterialDraw::Prepare(*draw.material, m_frame);
    ready.pictureOrder = DrawList::OrderOf(draw.queue, draw.number);
    ready.picture = PreparePass(draw, 0, skinned);
    if (!ready.picture)
        ready.picture = PreparePass(MaterialDraw::Prepare(*Material::Missing(), m_frame), 0, skinned);
    else if (draw.queue <= LastOpaqueQueue)
        ready.shadow = ShadowOf(draw, skinned);
    if (draw.waitsForLight && draw.queue <= LastOpaqueQueue)
        ready.surface = PreparePass(draw, static_cast<size_t>(draw.surfacePass), skinned);
    ready.depth = PreparePass(draw, static_cast<size_t>(draw.depthPass), skinned);
    if (ready.shadow) ready.shadowOrder = DrawList::OrderOf(ready.shadow->program->name);
}

/// Most materials throw the same kind of shadow: those share one record, so that nothing changes between
/// them.
MaterialDraw::Use* Visible::ShadowOf(MaterialDraw& draw, bool skinned) {
    if (draw.shadowPass < 0) return nullptr;
    MaterialDraw::Use* own = PreparePass(draw, static_cast<size_t>(draw.shadowPass), skinned);
    if (!own || !own->program->uniforms.empty()) return own;
    for (MaterialDraw::Use* other : m_shadows) {
        if (other->program == own->program && other->state == own->state) return other;
    }
    m_shadows.push_back(own);
    return own;
}

}  // namespace engine
