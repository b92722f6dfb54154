#include <algorithm>
#include <cmath>

#include "engine/render/Renderer.h"
#include "engine/render/SheetStack.h"
#include "engine/render/frame/BlendedMesh.h"
#include "engine/render/frame/DrawList.h"
#include "engine/render/frame/FullScreen.h"

namespace engine {

namespace {

/// Returns the largest scale of the matrix's axes.
float LargestScale(const Matrix& place) {
    float squared = 1e-12f;
    for (const float* axis = place.m; axis < place.m + 12; axis += 4)
        squared = std::max(squared, Vector3{axis[0], axis[1], axis[2]}.SquaredLength());
    return std::sqrt(squared);
}

/// Returns the camera's frustum, extended towards the sun to contain all objects that may cast shadows into
/// the camera's view. `away` points away from the sun; its length is that of the longest possible shadow.
Frustum ShadowCasterFrustum(const Frustum& picture, Vector3 away) {
    constexpr float Beside = 0.25f;
    Frustum reach = picture;
    // `Beside` adds a margin, because shaders also sample the shadow map around each point.
    for (Plane& plane : reach) plane.distance += std::max(0.0f, Dot(plane.normal, away)) + Beside;
    // Disable the far plane. It isn't needed, because shadows end before it.
    reach.back() = {{}, 1};
    return reach;
}

}  // namespace

/// Data that all sub-meshes of a renderer share.
struct VisibleSet::SharedData {
    SharedData(const DrawWorld::Drawable& from, const GpuMesh& mesh, uint32_t place, uint32_t seenBy,
               float away)
        : drawable(from),
          gpu(mesh),
          vertexArray(mesh.vertexArray),
          instance(place),
          views(seenBy),
          distance(away) {}

    const DrawWorld::Drawable& drawable;
    const GpuMesh& gpu;
    uint32_t vertexArray, instance, bones = FrameData::None, views;
    float distance;
    /// Largest error that a level of detail may have without being visible, in the mesh's units; see
    /// CoarseLevel::error.
    float maxError = 0;

    bool Skinned() const { return bones != FrameData::None; }
};

[[gnu::always_inline]] inline void VisibleSet::AddPart(const SharedData& shared, const GpuMesh::Part& part,
                                                       PreparedMaterial& prepared) {
    if (part.all.count == 0 || part.highest >= shared.drawable.mesh->VertexCount()) return;
    const PreparedMaterial::FramePasses& passes = prepared.framePasses[shared.Skinned() ? 1 : 0];
    if (passes.frame != m_frame) PreparePasses(prepared, shared.Skinned());
    if (!passes.picture) return;
    const auto number = static_cast<uint32_t>(m_items.size());
    // Set the members one by one: a whole DrawItem would be built elsewhere and then copied.
    DrawItem& item = m_items.emplace_back();
    item.pass = passes.picture;
    item.shadow = passes.shadow;
    item.block = shared.drawable.block;
    item.surface = passes.surface && (!item.block || CanBeDeferred(*item.block)) ? passes.surface : nullptr;
    item.vertexArray = shared.vertexArray;
    item.instance = shared.instance;
    item.instances = 1;
    item.row = FrameData::None;
    item.gathered = false;
    item.bones = shared.bones;
    item.range = part.RangeFor(shared.maxError);
    item.mode = static_cast<uint8_t>(part.mode);
    item.wideIndices = shared.gpu.wideIndices;
    item.mirrored = shared.drawable.mirrored;
    if (shared.views & 1) {
        m_lists[0].Add(
            DrawList::PictureKey(number, passes.pictureOrder, shared.distance, shared.vertexArray));
        if (passes.depth) AddDepthPrepass(shared, passes);
    }
    if (!passes.shadow) return;
    const uint64_t place = DrawList::ShadowKey(number, passes.shadowOrder, shared.vertexArray);
    if (shared.views & 2) m_lists[1].Add(place);
    if (shared.views & 4) m_lists[2].Add(place);
}

/// Copies the last item, and makes the copy use the material's depth pass. The copy is sorted as if it were a
/// little farther away, so it's drawn earlier: all meshes of a character write their depth before the first
/// of them is drawn.
void VisibleSet::AddDepthPrepass(const SharedData& shared, const PreparedMaterial::FramePasses& passes) {
    constexpr float Behind = 0.3f;
    const auto number = static_cast<uint32_t>(m_items.size());
    m_items.push_back(m_items.back());
    m_items.back().pass = passes.depth;
    // PictureKey() sorts the item itself at a distance of at least `Nearest`, even if its centre is behind
    // the camera. Add `Behind` to that distance.
    const float distance = std::max(shared.distance, DrawList::Nearest) + Behind;
    m_lists[0].Add(DrawList::PictureKey(number, passes.pictureOrder, distance, shared.vertexArray));
}

void VisibleSet::Find(std::span<const View* const> views, const Lighting& lighting, FrameData& data,
                      std::span<const Ref<Renderer>> only) {
    m_frame = NextFrameNumber();
    m_items.clear();
    m_shadows.clear();
    for (DrawList& list : m_lists) list.Clear();
    const DrawWorld& world = DrawWorld::Get();
    Frustum frustums[MostViews + 1];
    for (size_t i = 0; i < views.size(); ++i) {
        frustums[i] = ExtractFrustum(views[i]->projection * views[i]->view);
        m_pixelSizes[i] = 2 / (views[i]->projection.m[5] * static_cast<float>(views[i]->height));
    }
    const View& own = *views[0];
    const Vector3 forward{own.view.m[2], own.view.m[6], own.view.m[10]};
    const Plane front{forward, -Dot(own.position, forward)};
    m_axes[0] = front;
    for (size_t i = 0; i < 2; ++i) {
        // Scale the plane's normal so that, for a point at the edge of the view, DistanceTo() returns the
        // same as for `front`.
        const float scale = own.projection.m[i * 5] / (1 + std::abs(own.projection.m[8 + i]));
        const Vector3 side = Vector3{own.view.m[i], own.view.m[4 + i], own.view.m[8 + i]} * scale;
        m_axes[i + 1] = {side, -Dot(own.position, side)};
    }
    // The near part of the shadow map is drawn anew in every frame, so it only needs objects that may cast
    // shadows into this frame. Find them with an additional frustum.
    const uint32_t reach = views.size() > 1 ? 1u << views.size() : 0;
    if (reach != 0) {
        const View& sun = *views[1];
        const Vector3 away{sun.view.m[2], sun.view.m[6], sun.view.m[10]};
        frustums[views.size()] = ShadowCasterFrustum(frustums[0], away * (2 / sun.projection.m[10]));
    }
    const std::span<DrawWorld::VisibleRenderer> visible =
        world.FindVisible({frustums, views.size() + (reach != 0 ? 1 : 0)}, front, m_storage);
    for (DrawWorld::VisibleRenderer& one : visible) {
        one.views &= one.views & reach ? ~reach : ~2u;
        if (!only.empty() &&
            std::ranges::find(only, &world.RendererAt(one.place), &Ref<Renderer>::Get) == only.end())
            one.views = 0;
    }
    if (world.showsRenderers) AddRenderers(world, visible, own, lighting, data);
    if (only.empty()) {
        for (const SheetStack* stack : world.stacks)
            AddStack(*stack, own.layers, frustums[0], front, lighting, data);
    }
    for (DrawList& list : m_lists) {
        list.Sort();
        list.BatchItems(m_items, &list == m_lists ? &DrawItem::pass : &DrawItem::shadow, data);
    }
}

/// Adds the sheets of a stack. They all get the same distance, which keeps their order. Stacks with `inFront`
/// count as nearer than everything else, and are sorted by distance among themselves.
void VisibleSet::AddStack(const SheetStack& stack, uint32_t layers, const Frustum& frustum,
                          const Plane& front, const Lighting& lighting, FrameData& data) {
    if (!stack.Anchor()) return;
    const float away = front.DistanceTo(stack.Anchor()->Position());
    const float distance = stack.inFront ? DrawList::Nearest + away * 1e-4f : away;
    for (const SheetStack::Sheet& sheet : stack.sheets) {
        if (!sheet.place || !(layers >> sheet.place->Owner().Layer() & 1)) continue;
        const Matrix& place = sheet.place->WorldMatrix();
        const Bounds bounds = sheet.mesh->GetBounds().Transformed(place);
        if (!bounds.Intersects(frustum)) continue;
        InstanceData instance{.unshaded = 1};
        WriteRows(place, instance.world);
        const GpuMesh& gpu = GpuMesh::Prepare(*sheet.mesh);
        const DrawWorld::Drawable drawable{.mesh = sheet.mesh.Get()};
        const SharedData shared(drawable, gpu, data.AddInstance(instance, lighting.LampsReaching(bounds)), 1,
                                distance);
        AddPart(shared, gpu.parts.front(), *PreparedMaterial::GetOrCreate(*sheet.material));
    }
}

/// Adds a renderer as a new item, because it can't join the item of an equal renderer.
[[gnu::always_inline]] inline void VisibleSet::AddNewItem(const DrawWorld& world,
                                                          DrawWorld::VisibleRenderer visible,
                                                          uint32_t likeness, uint32_t lamps,
                                                          FrameData& data) {
    const DrawWorld::Drawable& drawable = world.DrawableAt(visible.place);
    const GpuMesh& gpu = GpuMesh::Prepare(*drawable.mesh);
    const uint32_t instance = data.AddInstance(world.InstanceAt(visible.place), lamps);
    if (drawable.skinned || !drawable.material || gpu.parts.size() != 1 || gpu.hasCoarser)
        return AddComplexRenderer(world, visible, instance, data);
    const auto item = static_cast<uint32_t>(m_items.size());
    AddPart(SharedData(drawable, gpu, instance, visible.views, visible.distance), gpu.parts[0],
            *drawable.material);
    // Let equal renderers join this item only if it's opaque: transparent items have to be sorted one by one.
    if (DrawList::instancing && !drawable.block && m_items.size() > item &&
        drawable.material->queue <= LastOpaqueQueue)
        drawable.material->framePasses[0].last[likeness >> 8 & 1] = {drawable.mesh, likeness, item};
}

/// Adds the visible renderers. There may be thousands, but most of them just join the item of an equal
/// renderer, which is quick.
void VisibleSet::AddRenderers(const DrawWorld& world, std::span<const DrawWorld::VisibleRenderer> all,
                              const View& own, const Lighting& lighting, FrameData& data) {
    for (const DrawWorld::VisibleRenderer& visible : all) {
        const DrawWorld::Drawable& drawable = world.DrawableAt(visible.place);
        const uint32_t layer = drawable.skinned ? 1u << (world.RendererAt(visible.place).Owner().Layer() & 31)
                                                : drawable.layerBit;
        uint32_t views = own.layers & layer ? visible.views & 1 : 0;
        if (drawable.castsShadows && own.casters & layer) views |= visible.views & ~1u;
        if (!drawable.mesh || views == 0) continue;
        const uint32_t lamps =
            lighting.lampCount == 0 ? 0 : lighting.LampsReaching(world.BoundsAt(visible.place));
        const uint32_t step = DrawList::DistanceStep(visible.distance);
        const uint32_t likeness = step << 8 | views << 1 | (drawable.mirrored ? 1 : 0);
        PreparedMaterial::FramePasses* passes =
            drawable.material && !drawable.skinned ? &drawable.material->framePasses[0] : nullptr;
        PreparedMaterial::FramePasses::Last* last = passes ? &passes->last[step & 1] : nullptr;
        if (last && last->mesh == drawable.mesh && last->likeness == likeness && passes->frame == m_frame &&
            !drawable.block) {
            const uint32_t end = data.AddToRow(visible.place, lamps, last->end);
            if (last->end == FrameData::None) m_items[last->item].row = end;
            last->end = end;
        } else {
            AddNewItem(world, {visible.place, views, visible.distance}, likeness, lamps, data);
        }
    }
}

/// Adds a renderer with bones, several materials or levels of detail.
[[gnu::noinline]] void VisibleSet::AddComplexRenderer(const DrawWorld& world,
                                                      DrawWorld::VisibleRenderer visible, uint32_t instance,
                                                      FrameData& data) {
    const DrawWorld::Drawable& drawable = world.DrawableAt(visible.place);
    Renderer& renderer = world.RendererAt(visible.place);
    SharedData shared(drawable, GpuMesh::Prepare(*drawable.mesh), instance, visible.views, visible.distance);
    if (SkinnedMeshRenderer* skinned = renderer.AsSkinned()) {
        shared.vertexArray = BlendedMesh::VertexArrayFor(*skinned, shared.gpu);
        if (shared.gpu.skinned && !skinned->Mesh()->bindPoses.empty())
            shared.bones = data.AddBones(*skinned);
        else
            WriteRows(skinned->Transform().WorldMatrix(), data.Instance(shared.instance).world);
    }
    if (shared.gpu.parts.size() == 1 && !shared.gpu.hasCoarser)
        AddParts(shared, renderer);
    else
        AddByView(shared, renderer, NearestDistance(world.BoundsAt(visible.place)));
}

/// Returns the distance from the camera to the nearest visible part of the box. If the box reaches into the
/// view from the side, this part is farther away than the nearest corner of the box.
float VisibleSet::NearestDistance(const Bounds& bounds) const {
    float nearest = 0;
    for (const Plane& axis : m_axes) {
        const Vector3 n = axis.normal, e = bounds.extents;
        const float reach = std::abs(n.x) * e.x + std::abs(n.y) * e.y + std::abs(n.z) * e.z;
        nearest = std::max(nearest, std::abs(axis.DistanceTo(bounds.centre)) - reach);
    }
    return nearest;
}

/// Adds the renderer to each view that sees it, with the coarsest level of detail whose error isn't visible
/// there. In the camera's view, errors may be as large as Renderer::tolerance. In the shadow map, they may be
/// as large as two pixels, because shadows have soft edges. In the near part of the shadow map, meshes
/// without bones are limited to 1.2 pixels, or thin bars would lose their shadows.
void VisibleSet::AddByView(const SharedData& shared, const Renderer& renderer, float nearest) {
    const float size = LargestScale(renderer.Anchor().WorldMatrix());
    PreparedMaterial* shadow = shared.views > 1 ? SharedShadowMaterial(shared, renderer) : nullptr;
    const float tolerances[] = {renderer.tolerance, shared.Skinned() ? 2 : 1.2f, 2};
    for (size_t i = 0; i < MostViews; ++i) {
        SharedData part = shared;
        part.views = shared.views & 1u << i;
        if (part.views == 0) continue;
        part.maxError = m_pixelSizes[i] * tolerances[i] * (i == 0 ? std::max(nearest, 0.0f) : 1) / size;
        if (i > 0 && shadow)
            AddPart(part, *shared.gpu.combined, *shadow);
        else
            AddParts(part, renderer);
    }
}

void VisibleSet::AddParts(const SharedData& shared, const Renderer& renderer) {
    const std::vector<Asset<Material>>& materials = renderer.SharedMaterials();
    const size_t parts = std::min(shared.gpu.parts.size(), materials.size());
    for (size_t i = 0; i < parts; ++i) {
        if (materials[i]) AddPart(shared, shared.gpu.parts[i], *PreparedMaterial::GetOrCreate(*materials[i]));
    }
}

/// Returns a material whose shadow pass can draw all sub-meshes at once, or null if their shadow passes
/// differ.
PreparedMaterial* VisibleSet::SharedShadowMaterial(const SharedData& shared, const Renderer& renderer) {
    const std::vector<Asset<Material>>& materials = renderer.SharedMaterials();
    if (!shared.gpu.combined || materials.size() < shared.gpu.parts.size()) return nullptr;
    PreparedMaterial* first = nullptr;
    const size_t kind = shared.Skinned() ? 1 : 0;
    for (size_t i = 0; i < shared.gpu.parts.size(); ++i) {
        if (!materials[i]) return nullptr;
        PreparedMaterial& prepared = *PreparedMaterial::GetOrCreate(*materials[i]);
        if (prepared.framePasses[kind].frame != m_frame) PreparePasses(prepared, shared.Skinned());
        if (!first) first = &prepared;
        if (!prepared.framePasses[kind].shadow ||
            prepared.framePasses[kind].shadow != first->framePasses[kind].shadow)
            return nullptr;
    }
    return first;
}

void VisibleSet::PreparePasses(PreparedMaterial& prepared, bool skinned) {
    PreparedMaterial::FramePasses& passes = prepared.framePasses[skinned ? 1 : 0];
    passes = {.frame = m_frame};
    if (!prepared.material) return;
    PreparedMaterial::Prepare(*prepared.material, m_frame);
    passes.pictureOrder = DrawList::SortKeyPart(prepared.queue, prepared.number);
    passes.picture = PreparePass(prepared, 0, skinned);
    if (!passes.picture)
        passes.picture = PreparePass(PreparedMaterial::Prepare(*Material::Fallback(), m_frame), 0, skinned);
    else if (prepared.queue <= LastOpaqueQueue)
        passes.shadow = FindShadowPass(prepared, skinned);
    if (prepared.isDeferred && prepared.queue <= LastOpaqueQueue)
        passes.surface = PreparePass(prepared, static_cast<size_t>(prepared.surfacePass), skinned);
    passes.depth = PreparePass(prepared, static_cast<size_t>(prepared.depthPass), skinned);
    if (passes.shadow) passes.shadowOrder = DrawList::SortKeyPart(passes.shadow->program->name);
}

/// Returns the material's shadow pass. For materials with equal shadow passes, returns the same object, so
/// that no state has to change between their items.
PreparedMaterial::Pass* VisibleSet::FindShadowPass(PreparedMaterial& prepared, bool skinned) {
    if (prepared.shadowPass < 0) return nullptr;
    PreparedMaterial::Pass* own = PreparePass(prepared, static_cast<size_t>(prepared.shadowPass), skinned);
    if (!own || !own->program->uniforms.empty()) return own;
    for (PreparedMaterial::Pass* other : m_shadows) {
        if (other->program == own->program && other->state == own->state) return other;
    }
    m_shadows.push_back(own);
    return own;
}

}  // namespace engine
