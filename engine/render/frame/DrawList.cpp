#include "engine/render/frame/DrawList.h"

#include <algorithm>
#include <bit>
#include <cmath>

#include "engine/render/Renderer.h"
#include "engine/render/frame/BlendedMesh.h"
#include "engine/render/frame/DrawWorld.h"
#include "engine/render/gpu/Functions.h"

namespace engine {

namespace {

constexpr int LastOpaqueQueue = 2500;

bool InView(const Bounds& bounds, const std::array<Plane, 6>& planes) {
    for (const Plane& plane : planes) {
        const Vector3 n = plane.normal;
        const float reach = std::abs(n.x) * bounds.extents.x + std::abs(n.y) * bounds.extents.y +
                            std::abs(n.z) * bounds.extents.z;
        if (plane.DistanceTo(bounds.centre) < -reach) return false;
    }
    return true;
}

/// Sorts by queue first. Near things come before far ones in steps of half an octave, so that within a step
/// like materials and meshes can stand together.
uint64_t KeyOf(int queue, float distance, uint32_t material, uint32_t mesh) {
    const uint32_t bits = std::bit_cast<uint32_t>(std::max(distance, 0.25f));
    const uint64_t high = static_cast<uint64_t>(std::clamp(queue, 0, 8191)) << 51;
    if (queue > LastOpaqueQueue) return high | static_cast<uint64_t>(~bits) << 16;
    const uint64_t step = std::min<uint32_t>((bits >> 22) - (125u << 1), 31);
    return high | step << 46 | static_cast<uint64_t>(material & 0xffff) << 30 |
           static_cast<uint64_t>(mesh & 0x3fff) << 16 | (bits >> 15 & 0xffff);
}

}  // namespace

void DrawList::Collect(const View& view, const std::array<Plane, 6>& planes, const Lighting& lighting,
                       Purpose purpose, FrameData& data) {
    m_items.clear();
    m_order.clear();
    const DrawWorld& world = DrawWorld::Get();
    for (size_t place = 0; place < world.Count(); ++place) {
        if (InView(world.BoundsAt(place), planes)) AddRenderer(place, view, lighting, purpose, data);
    }
    Sort();
}

void DrawList::AddRenderer(size_t place, const View& view, const Lighting& lighting, Purpose purpose,
                           FrameData& data) {
    const DrawWorld& world = DrawWorld::Get();
    Renderer& renderer = world.At(place);
    const Mesh* mesh = renderer.Mesh().Get();
    const bool shadow = purpose == Purpose::Shadow;
    if (!mesh || !(view.layers >> renderer.Owner().Layer() & 1u) || (shadow && !renderer.castShadows)) return;
    const GpuMesh& gpu = UseMesh(*mesh);
    SkinnedMeshRenderer* skinned = renderer.AsSkinned();
    const bool bones = skinned && gpu.skinned && !mesh->bindPoses.empty();
    const size_t parts = std::min(gpu.parts.size(), renderer.sharedMaterials.size());
    for (size_t part = 0; part < parts; ++part) {
        const Material* material = renderer.sharedMaterials[part].Get();
        if (!material || gpu.parts[part].count == 0 || gpu.parts[part].highest >= mesh->VertexCount())
            continue;
        MaterialDraw* draw = &Prepare(*material, data.Frame());
        if (shadow && (draw->shadowPass < 0 || draw->queue > LastOpaqueQueue)) continue;
        MaterialDraw::Use* use =
            PreparePass(*draw, static_cast<size_t>(shadow ? draw->shadowPass : 0), bones);
        if (!use) {
            if (shadow) continue;
            material = Material::Missing().Get();
            draw = &Prepare(*material, data.Frame());
            use = PreparePass(*draw, 0, bones);
            if (!use) continue;
        }
        const FrameData::Placed placed =
            data.Add(renderer, bones, shadow ? 0 : lighting.Reaching(world.BoundsAt(place)));
        const uint32_t array = skinned ? BlendedMesh::Use(*skinned, gpu) : gpu.vertexArray;
        const float distance = Dot(world.BoundsAt(place).centre - view.position,
                                   {view.view.m[2], view.view.m[6], view.view.m[10]});
        m_order.push_back(
            {KeyOf(draw->queue, distance, draw->number, array), static_cast<uint32_t>(m_items.size())});
        const PropertyBlock& block = renderer.GetPropertyBlock();
        m_items.push_back({material, draw, use, block.Empty() ? nullptr : &block, array, gpu.indexType,
                           gpu.parts[part], placed, world.MirroredAt(place)});
    }
}

/// By key, byte by byte from the lowest: quicker than comparing, and equal keys keep their order.
void DrawList::Sort() {
    if (m_order.empty()) return;
    m_spare.resize(m_order.size());
    uint32_t counts[8][256] = {};
    for (const Order& order : m_order) {
        for (int byte = 0; byte < 8; ++byte) ++counts[byte][order.key >> (8 * byte) & 255];
    }
    for (int byte = 0; byte < 8; ++byte) {
        uint32_t* count = counts[byte];
        if (count[m_order.front().key >> (8 * byte) & 255] == m_order.size()) continue;
        uint32_t place = 0;
        for (int value = 0; value < 256; ++value) place += std::exchange(count[value], place);
        for (const Order& order : m_order) m_spare[count[order.key >> (8 * byte) & 255]++] = order;
        std::swap(m_order, m_spare);
    }
}

void DrawList::Draw(int lowest, int highest, const FrameData& data, bool upsideDown) {
    const MaterialDraw::Use* lastUse = nullptr;
    const Material* lastMaterial = nullptr;
    const ShaderValues* lastBlock = nullptr;
    uint32_t lastBones = FrameData::None;
    const auto first =
        std::ranges::lower_bound(m_order, static_cast<uint64_t>(std::max(lowest, 0)) << 51, {}, &Order::key);
    for (auto order = first; order != m_order.end() && static_cast<int>(order->key >> 51) <= highest;
         ++order) {
        const Item& item = m_items[order->item];
        const bool sameProgram = lastUse && lastUse->program == item.use->program;
        const bool sameValues =
            sameProgram && (lastMaterial == item.material || item.use->program->uniforms.empty());
        if (!sameValues || lastBlock != item.block) {
            if (sameValues && !lastBlock)
                GiveBlock(*item.use, *item.block);
            else
                GiveValues(*item.material, *item.draw, *item.use, item.block);
            lastBlock = item.block;
            lastMaterial = item.material;
        }
        lastUse = item.use;
        RenderState state = item.use->state;
        state.mirrored = item.mirrored != upsideDown;
        gpuState.Set(state);
        gpuState.BindVertexArray(item.vertexArray);
        if (item.placed.bones != FrameData::None && item.placed.bones != lastBones) {
            lastBones = item.placed.bones;
            gl.BindBufferRange(GL_UNIFORM_BUFFER, BonesBlockPlace, data.BoneBuffer(), item.placed.bones,
                               FrameData::MostBones * 3 * sizeof(Vector4));
        }
        gl.BindVertexBuffer(InstanceBinding, data.InstanceBuffer(),
                            static_cast<GLintptr>(item.placed.instance * sizeof(InstanceData)),
                            sizeof(InstanceData));
        gl.DrawElements(item.part.mode, static_cast<GLsizei>(item.part.count), item.indexType,
                        reinterpret_cast<const void*>(static_cast<uintptr_t>(item.part.first)));
    }
}

}  // namespace engine
