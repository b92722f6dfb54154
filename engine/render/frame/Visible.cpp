#include <algorithm>

#include "engine/render/Renderer.h"
#include "engine/render/frame/BlendedMesh.h"
#include "engine/render/frame/DrawList.h"
#include "engine/render/frame/FullScreen.h"

namespace engine {

/// What all parts of a renderer have in common.
struct Visible::Part {
    const GpuMesh& gpu;
    size_t vertexCount;
    const ShaderValues* block;
    uint32_t vertexArray, instance, bones, views;
    float distance;
    bool mirrored;

    bool Skinned() const { return bones != FrameData::None; }
};

[[gnu::always_inline]] inline void Visible::AddPart(const Part& common, const GpuMesh::Part& part,
                                                    MaterialDraw& draw) {
    if (part.count == 0 || part.highest >= common.vertexCount) return;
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
    item.first = part.first;
    item.count = part.count;
    item.mode = static_cast<uint8_t>(part.mode);
    item.wideIndices = common.gpu.wideIndices;
    item.mirrored = common.mirrored;
    if (common.views & 1)
        m_lists[0].AddForPicture(number, ready.pictureOrder, common.distance, common.vertexArray);
    if (!ready.shadow) return;
    if (common.views & 2) m_lists[1].AddForShadow(number, ready.shadowOrder, common.vertexArray);
    if (common.views & 4) m_lists[2].AddForShadow(number, ready.shadowOrder, common.vertexArray);
}

void Visible::Find(const View& view, std::span<const Frustum> frustums, const Lighting& lighting,
                   FrameData& data) {
    m_frame = NextFrameNumber();
    m_items.clear();
    m_shadows.clear();
    for (DrawList& list : m_lists) list.Clear();
    const DrawWorld& world = DrawWorld::Get();
    world.FindVisible(frustums, m_seen);
    for (const DrawWorld::Seen seen : m_seen) Add(world, seen, view, lighting, data);
    for (DrawList& list : m_lists) list.Sort();
}

void Visible::Add(const DrawWorld& world, DrawWorld::Seen seen, const View& view, const Lighting& lighting,
                  FrameData& data) {
    const DrawWorld::Shown& shown = world.ShownAt(seen.place);
    SkinnedMeshRenderer* skinned = shown.skinned ? world.RendererAt(seen.place).AsSkinned() : nullptr;
    const uint32_t layer = skinned ? 1u << (skinned->Owner().Layer() & 31) : shown.layerBit;
    if (!shown.castsShadows) seen.views &= 1;
    if (!shown.mesh || seen.views == 0 || !(view.layers & layer)) return;
    const GpuMesh& gpu = UseMesh(*shown.mesh);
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
    if (shown.material && gpu.parts.size() == 1)
        AddPart(common, gpu.parts[0], *shown.material);
    else
        AddParts(common, world.RendererAt(seen.place));
}

void Visible::AddParts(const Part& common, const Renderer& renderer) {
    const std::vector<Asset<Material>>& materials = renderer.SharedMaterials();
    const size_t parts = std::min(common.gpu.parts.size(), materials.size());
    for (size_t i = 0; i < parts; ++i) {
        if (materials[i]) AddPart(common, common.gpu.parts[i], *Remember(*materials[i]));
    }
}

void Visible::MakeReady(MaterialDraw& draw, bool skinned) {
    MaterialDraw::Ready& ready = draw.ready[skinned ? 1 : 0];
    ready = {.frame = m_frame};
    if (!draw.material) return;
    Prepare(*draw.material, m_frame);
    ready.pictureOrder = DrawList::OrderOf(draw.queue, draw.number);
    ready.picture = PreparePass(draw, 0, skinned);
    if (!ready.picture)
        ready.picture = PreparePass(Prepare(*Material::Missing(), m_frame), 0, skinned);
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
