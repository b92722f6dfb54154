#include <algorithm>

#include "engine/render/Renderer.h"
#include "engine/render/frame/BlendedMesh.h"
#include "engine/render/frame/DrawList.h"
#include "engine/render/frame/FullScreen.h"
#include "engine/render/gpu/GpuMesh.h"

namespace engine {

/// What all parts of a renderer have in common.
struct Visible::Part {
    const GpuMesh& gpu;
    const ShaderValues* block;
    uint32_t vertexArray, instance, bones, views;
    float distance;
    bool skinned, mirrored;
};

void Visible::Find(const View& view, std::span<const Frustum> frustums, const Lighting& lighting, FrameData& data) {
    m_frame = NextFrameNumber();
    m_items.clear();
    m_shadows.clear();
    for (DrawList& list : m_lists) list.Clear();
    const DrawWorld& world = DrawWorld::Get();
    world.FindVisible(frustums, m_seen);
    constexpr size_t Ahead = 6;
    for (size_t i = 0; i < m_seen.size(); ++i) {
        if (i + Ahead < m_seen.size()) {
            // Renderers and objects lie all over the memory: ask for those that come soon.
            const DrawWorld::Entry& soon = world.At(m_seen[i + Ahead].place);
            __builtin_prefetch(&soon.renderer->sharedMaterials);
            __builtin_prefetch(soon.owner);
        }
        Add(world, m_seen[i], view, lighting, data);
    }
    for (DrawList& list : m_lists) list.Sort();
}

void Visible::Add(const DrawWorld& world, DrawWorld::Seen seen, const View& view, const Lighting& lighting,
                  FrameData& data) {
    const DrawWorld::Entry& entry = world.At(seen.place);
    const Renderer& renderer = *entry.renderer;
    if (!renderer.castShadows) seen.views &= 1;
    if (!entry.mesh || seen.views == 0 || !(view.layers >> entry.owner->Layer() & 1u)) return;
    const GpuMesh& gpu = UseMesh(*entry.mesh);
    const bool bones = entry.skinned && gpu.skinned && !entry.mesh->bindPoses.empty();
    const Bounds bounds = world.BoundsAt(seen.place);
    const float distance = Dot(bounds.centre - view.position, {view.view.m[2], view.view.m[6], view.view.m[10]});
    const Part common{.gpu = gpu,
                      .block = renderer.m_block && !renderer.m_block->Empty() ? renderer.m_block.get() : nullptr,
                      .vertexArray = entry.skinned ? BlendedMesh::Use(*entry.skinned, gpu) : gpu.vertexArray,
                      .instance = data.AddInstance(world.InstanceAt(seen.place), lighting.Reaching(bounds)),
                      .bones = bones ? data.AddBones(*entry.skinned) : FrameData::None,
                      .views = seen.views,
                      .distance = distance,
                      .skinned = bones,
                      .mirrored = entry.mirrored};
    const size_t parts = std::min(gpu.parts.size(), renderer.sharedMaterials.size());
    for (size_t i = 0; i < parts; ++i) {
        const Material* material = renderer.sharedMaterials[i].Get();
        if (material && gpu.parts[i].count > 0 && gpu.parts[i].highest < entry.mesh->VertexCount())
            AddPart(common, gpu.parts[i], *material);
    }
}

void Visible::AddPart(const Part& common, const GpuMesh::Part& part, const Material& material) {
    MaterialDraw* draw = &Prepare(material, m_frame);
    MaterialDraw::Use* use = PreparePass(*draw, 0, common.skinned);
    MaterialDraw::Use* shadow = draw->queue > LastOpaqueQueue ? nullptr : ShadowOf(*draw, common.skinned);
    if (!use) {
        draw = &Prepare(*Material::Missing(), m_frame);
        use = PreparePass(*draw, 0, common.skinned);
        shadow = nullptr;
        if (!use) return;
    }
    const auto number = static_cast<uint32_t>(m_items.size());
    m_items.push_back({.use = use,
                       .shadow = shadow,
                       .block = common.block,
                       .vertexArray = common.vertexArray,
                       .instance = common.instance,
                       .bones = common.bones,
                       .first = part.first,
                       .count = part.count,
                       .mode = static_cast<uint16_t>(part.mode),
                       .indexType = static_cast<uint16_t>(common.gpu.indexType),
                       .mirrored = common.mirrored});
    if (common.views & 1)
        m_lists[0].AddForPicture(number, draw->queue, common.distance, draw->number, common.vertexArray);
    if (!shadow) return;
    for (size_t view = 1; view < MostViews; ++view) {
        if (common.views >> view & 1) m_lists[view].AddForShadow(number, shadow->program->name, common.vertexArray);
    }
}

/// Most materials throw the same kind of shadow: those share one record, so that nothing changes between them.
MaterialDraw::Use* Visible::ShadowOf(MaterialDraw& draw, bool skinned) {
    MaterialDraw::Shadow& known = draw.shadows[skinned ? 1 : 0];
    if (known.frame == m_frame) return known.use;
    known.frame = m_frame;
    known.use = draw.shadowPass < 0 ? nullptr : PreparePass(draw, static_cast<size_t>(draw.shadowPass), skinned);
    if (!known.use || !known.use->program->uniforms.empty()) return known.use;
    for (MaterialDraw::Use* other : m_shadows) {
        if (other->program == known.use->program && other->state == known.use->state) return known.use = other;
    }
    m_shadows.push_back(known.use);
    return known.use;
}

}  // namespace engine
