#include <algorithm>
#include <cmath>

#include "engine/render/Renderer.h"
#include "engine/render/SheetStack.h"
#include "engine/render/frame/BlendedMesh.h"
#include "engine/render/frame/DrawList.h"
#include "engine/render/frame/FullScreen.h"

namespace engine {

namespace {

bool IsInView(const Bounds& bounds, const Frustum& frustum) {
    return std::ranges::all_of(frustum, [&](const Plane& plane) {
        const Vector3 n = plane.normal, size = bounds.extents;
        return plane.DistanceTo(bounds.centre) + std::abs(n.x) * size.x + std::abs(n.y) * size.y +
                   std::abs(n.z) * size.z >=
               0;
    });
}

/// How much longer something becomes at the most.
float LargestScale(const Matrix& place) {
    float squared = 1e-12f;
    for (const float* axis = place.m; axis < place.m + 12; axis += 4)
        squared = std::max(squared, Vector3{axis[0], axis[1], axis[2]}.SquaredLength());
    return std::sqrt(squared);
}

}  // namespace

/// What all parts of a renderer have in common.
struct Visible::Part {
    const GpuMesh& gpu;
    size_t vertexCount;
    const ShaderValues* block;
    uint32_t vertexArray, instance, bones, views;
    float distance;
    bool mirrored;
    /// What is too small to be seen, in the mesh's units.
    float unseen;

    bool Skinned() const { return bones != FrameData::None; }
};

[[gnu::always_inline]] inline void Visible::AddPart(const Part& common, const GpuMesh::Part& part,
                                                    MaterialDraw& draw) {
    if (part.all.count == 0 || part.highest >= common.vertexCount) return;
    const MaterialDraw::Ready& ready = draw.ready[common.Skinned() ? 1 : 0];
    if (ready.frame != m_frame) MakeReady(draw, common.Skinned());
    if (!ready.picture) return;
    const auto number = static_cast<uint32_t>(m_items.size());
    // Member by member: a whole one would be put together elsewhere and copied.
    DrawItem& item = m_items.emplace_back();
    item.use = ready.picture;
    item.shadow = ready.shadow;
    item.block = common.block;
    item.vertexArray = common.vertexArray;
    item.instance = common.instance;
    item.bones = common.bones;
    item.range = part.For(common.unseen);
    item.mode = static_cast<uint8_t>(part.mode);
    item.wideIndices = common.gpu.wideIndices;
    item.mirrored = common.mirrored;
    if (common.views & 1)
        m_lists[0].AddForPicture(number, ready.pictureOrder, common.distance, common.vertexArray);
    if (!ready.shadow) return;
    if (common.views & 2) m_lists[1].AddForShadow(number, ready.shadowOrder, common.vertexArray);
    if (common.views & 4) m_lists[2].AddForShadow(number, ready.shadowOrder, common.vertexArray);
}

void Visible::Find(std::span<const View* const> views, const Lighting& lighting, FrameData& data) {
    m_frame = NextFrameNumber();
    m_items.clear();
    m_shadows.clear();
    for (DrawList& list : m_lists) list.Clear();
    const DrawWorld& world = DrawWorld::Get();
    Frustum frustums[MostViews];
    for (size_t i = 0; i < views.size(); ++i) {
        frustums[i] = PlanesOf(views[i]->projection * views[i]->view);
        m_pixelSizes[i] = 2 / (views[i]->projection.m[5] * static_cast<float>(views[i]->height));
    }
    world.FindVisible({frustums, views.size()}, m_seen);
    for (const DrawWorld::Seen seen : m_seen) Add(world, seen, *views[0], lighting, data);
    for (const SheetStack* stack : world.stacks) AddStack(*stack, *views[0], frustums[0], lighting, data);
    for (DrawList& list : m_lists) list.Sort();
}

/// Equal distances keep the order in which things were added.
void Visible::AddStack(const SheetStack& stack, const View& view, const Frustum& frustum,
                       const Lighting& lighting, FrameData& data) {
    if (!stack.Place()) return;
    const Vector3 forward{view.view.m[2], view.view.m[6], view.view.m[10]};
    const float distance = Dot(stack.Place()->Position() - view.position, forward);
    for (const SheetStack::Sheet& sheet : stack.sheets) {
        if (!sheet.place || !(view.layers >> sheet.place->Owner().Layer() & 1)) continue;
        const Matrix& place = sheet.place->WorldMatrix();
        const Bounds bounds = sheet.mesh->GetBounds().Moved(place);
        if (!IsInView(bounds, frustum)) continue;
        InstanceData instance{.unshaded = 1};
        WriteRows(place, instance.world);
        const GpuMesh& gpu = GpuMesh::Use(*sheet.mesh);
        const Part common{.gpu = gpu,
                          .vertexCount = sheet.mesh->VertexCount(),
                          .vertexArray = gpu.vertexArray,
                          .instance = data.AddInstance(instance, lighting.Reaching(bounds)),
                          .bones = FrameData::None,
                          .views = 1,
                          .distance = distance};
        AddPart(common, gpu.parts.front(), *MaterialDraw::Of(*sheet.material));
    }
}

/// Runs for each of thousands: what it calls stands in line, but for the rarer kinds.
[[gnu::flatten]] void Visible::Add(const DrawWorld& world, DrawWorld::Seen seen, const View& view,
                                   const Lighting& lighting, FrameData& data) {
    const DrawWorld::Shown& shown = world.ShownAt(seen.place);
    SkinnedMeshRenderer* skinned = shown.skinned ? world.RendererAt(seen.place).AsSkinned() : nullptr;
    const uint32_t layer = skinned ? 1u << (skinned->Owner().Layer() & 31) : shown.layerBit;
    if (!shown.castsShadows) seen.views &= 1;
    if (!shown.mesh || seen.views == 0 || !(view.layers & layer)) return;
    const GpuMesh& gpu = GpuMesh::Use(*shown.mesh);
    const Bounds bounds = world.BoundsAt(seen.place);
    Part common{
        .gpu = gpu,
        .vertexCount = shown.mesh->VertexCount(),
        .block = shown.block,
        .vertexArray = gpu.vertexArray,
        .instance = data.AddInstance(world.InstanceAt(seen.place), lighting.Reaching(bounds)),
        .bones = FrameData::None,
        .views = seen.views,
        .distance = Dot(bounds.centre - view.position, {view.view.m[2], view.view.m[6], view.view.m[10]}),
        .mirrored = shown.mirrored};
    if (skinned) {
        common.vertexArray = BlendedMesh::Use(*skinned, gpu);
        if (gpu.skinned && !shown.mesh->bindPoses.empty())
            common.bones = data.AddBones(*skinned);
        else
            WriteRows(skinned->Transform().WorldMatrix(), data.Instance(common.instance).world);
    }
    if (shown.material && gpu.parts.size() == 1 && !gpu.hasCoarser)
        AddPart(common, gpu.parts[0], *shown.material);
    else
        AddByView(common, world.RendererAt(seen.place), common.distance - bounds.extents.Length());
}

/// Each view gets as many triangles as it can show: what is left out is a small part of a pixel, since eyes
/// and window frames have to stay, and in the shadow a whole one.
[[gnu::noinline]] void Visible::AddByView(const Part& common, const Renderer& renderer, float nearest) {
    constexpr float PartOfPixel = 0.25f;
    const float size = LargestScale(renderer.Anchor().WorldMatrix());
    MaterialDraw* shadow = common.views > 1 ? CommonShadow(common, renderer) : nullptr;
    for (size_t i = 0; i < MostViews; ++i) {
        Part part = common;
        part.views = common.views & 1u << i;
        if (part.views == 0) continue;
        part.unseen = i == 0 ? m_pixelSizes[0] * std::max(nearest, 0.0f) * PartOfPixel : m_pixelSizes[i];
        part.unseen /= size;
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
