#include "engine/render/frame/DrawList.h"

#include <algorithm>
#include <bit>
#include <utility>

#include "engine/render/gpu/Functions.h"
#include "engine/render/gpu/GpuMesh.h"

namespace engine {

namespace {

/// Draws items one after the other and says only what differs from the one before.
class Drawer {
public:
    explicit Drawer(const FrameData& data) : m_data(data), m_instances(data.InstanceBuffer()) {}

    [[gnu::always_inline]] void Draw(const DrawItem& item, MaterialDraw::Use* use, bool mirrored) {
        if (use != m_use || item.block != m_block) GiveMaterial(item, use);
        if (mirrored != m_state.mirrored) {
            m_state.mirrored = mirrored;
            gpuState.Set(m_state);
        }
        gpuState.BindVertexArray(item.vertexArray);
        if (item.bones != m_bones) GiveBones(item.bones);
        gl.BindVertexBuffer(InstanceBinding, m_instances, static_cast<GLintptr>(item.instance * sizeof(InstanceData)),
                            sizeof(InstanceData));
        gl.DrawElements(item.mode, static_cast<GLsizei>(item.count), item.indexType,
                        reinterpret_cast<const void*>(static_cast<uintptr_t>(item.first)));
    }

private:
    void GiveMaterial(const DrawItem& item, MaterialDraw::Use* use) {
        const bool sameProgram = m_use && m_use->program == use->program;
        const bool sameValues = sameProgram && (m_use == use || use->program->uniforms.empty());
        if (!sameValues || m_block) GiveValues(*use, item.block);
        else if (item.block) GiveBlock(*use, *item.block);
        m_use = use;
        m_block = item.block;
        const bool mirrored = m_state.mirrored;
        m_state = use->state;
        m_state.mirrored = mirrored;
        gpuState.Set(m_state);
    }
    void GiveBones(uint32_t bones) {
        m_bones = bones;
        if (bones != FrameData::None)
            gl.BindBufferRange(GL_UNIFORM_BUFFER, BonesBlockPlace, m_data.BoneBuffer(), bones,
                               FrameData::MostBones * 3 * sizeof(Vector4));
    }

    const FrameData& m_data;
    const uint32_t m_instances;
    const MaterialDraw::Use* m_use = nullptr;
    const ShaderValues* m_block = nullptr;
    uint32_t m_bones = FrameData::None;
    RenderState m_state;
};

}  // namespace

void DrawList::AddForPicture(uint32_t item, int queue, float distance, uint32_t material, uint32_t mesh) {
    const uint32_t bits = std::bit_cast<uint32_t>(std::max(distance, 0.5f));
    uint64_t key = static_cast<uint64_t>(std::clamp(queue, 0, 8191)) << QueueShift;
    if (queue > LastOpaqueQueue) {
        key |= static_cast<uint64_t>(~bits & 0x7fffffff) << ItemBits;
    } else {
        // By the distance's power of two, so that within a step like materials can stand together.
        const uint64_t step = std::min<uint32_t>((bits >> 23) - 126, 15);
        key |= step << 47 | static_cast<uint64_t>(material & 0x7fff) << 32 |
               static_cast<uint64_t>(mesh & 0xfff) << ItemBits;
    }
    m_order.push_back(key | item);
}

void DrawList::AddForShadow(uint32_t item, uint32_t program, uint32_t mesh) {
    m_order.push_back(static_cast<uint64_t>(program & 0xffff) << 32 | static_cast<uint64_t>(mesh & 0xfff) << ItemBits | item);
}

/// Some bits at a time from the lowest, skipping those that are equal everywhere: quicker than comparing.
void DrawList::Sort() {
    if (m_order.empty()) return;
    m_spare.resize(m_order.size());
    uint64_t differing = 0;
    for (const uint64_t order : m_order) differing |= order ^ m_order.front();
    constexpr int DigitBits = 9;
    constexpr uint64_t Digit = (1 << DigitBits) - 1;
    for (int shift = ItemBits; shift < 64 && differing >> shift != 0; shift += DigitBits) {
        shift += std::countr_zero(differing >> shift);
        uint32_t places[Digit + 1] = {};
        for (const uint64_t order : m_order) ++places[order >> shift & Digit];
        uint32_t place = 0;
        for (uint32_t& each : places) place += std::exchange(each, place);
        for (const uint64_t order : m_order) m_spare[places[order >> shift & Digit]++] = order;
        std::swap(m_order, m_spare);
    }
}

void DrawList::DrawPicture(std::span<const DrawItem> items, int lowest, int highest, const FrameData& data,
                           bool upsideDown) const {
    Drawer drawer(data);
    const auto first = std::ranges::lower_bound(m_order, static_cast<uint64_t>(lowest) << QueueShift);
    for (auto order = first; order != m_order.end() && static_cast<int>(*order >> QueueShift) <= highest; ++order) {
        const DrawItem& item = items[*order & ((1u << ItemBits) - 1)];
        drawer.Draw(item, item.use, item.mirrored != upsideDown);
    }
}

void DrawList::DrawShadow(std::span<const DrawItem> items, const FrameData& data) const {
    Drawer drawer(data);
    for (const uint64_t order : m_order) {
        const DrawItem& item = items[order & ((1u << ItemBits) - 1)];
        drawer.Draw(item, item.shadow, item.mirrored);
    }
}

}  // namespace engine
