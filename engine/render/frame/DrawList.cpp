#include "engine/render/frame/DrawList.h"

#include <algorithm>
#include <bit>
#include <iterator>
#include <utility>

#include "engine/render/Drawing.h"
#include "engine/render/Pipeline.h"
#include "engine/render/gpu/Context.h"
#include "engine/render/gpu/Functions.h"
#include "engine/render/gpu/GpuMesh.h"

namespace engine {

namespace {

/// Draws items one after the other, and only sets the state that differs from the previous item.
class Drawer {
public:
    explicit Drawer(const FrameData& data) : m_data(data), m_instances(data.InstanceBuffer()) {}

    [[gnu::always_inline]] void Draw(const DrawItem& item, PreparedMaterial::Pass* preparedPass,
                                     bool mirrored, uint32_t instance, uint32_t count) {
        if (preparedPass != m_pass || item.block != m_block) BindMaterial(item, preparedPass);
        if (mirrored != m_state.mirrored) {
            m_state.mirrored = mirrored;
            gpuState.Set(m_state);
        }
        if (item.bones != m_bones) BindBones(item.bones);
        // Successive items are often sub-meshes of one object, which share the vertex array and the instance:
        // don't bind them again.
        if (item.vertexArray != m_vertexArray || instance != m_instance)
            BindInstance(item.vertexArray, instance);
        const auto indices = static_cast<GLsizei>(item.range.count);
        const GLenum kind = item.wideIndices ? GL_UNSIGNED_INT : GL_UNSIGNED_SHORT;
        const auto* first = reinterpret_cast<const void*>(static_cast<uintptr_t>(item.range.first));
        if (count == 1)
            gl.DrawElements(item.mode, indices, kind, first);
        else
            gl.DrawElementsInstanced(item.mode, indices, kind, first, static_cast<GLsizei>(count));
        m_waiting += item.range.count / 3 * count;
        if (Limits().trianglesPerFlush > 0 && m_waiting >= Limits().trianglesPerFlush) {
            m_waiting = 0;
            gl.Flush();
        }
    }

private:
    void BindMaterial(const DrawItem& item, PreparedMaterial::Pass* preparedPass) {
        const bool sameProgram = m_pass && m_pass->program == preparedPass->program;
        const bool sameValues =
            sameProgram && (m_pass == preparedPass || preparedPass->program->uniforms.empty());
        if (!sameValues || m_block)
            UploadValues(*preparedPass, item.block, sameProgram && !m_block ? m_pass : nullptr);
        else if (item.block)
            UploadBlock(*preparedPass, *item.block);
        m_pass = preparedPass;
        m_block = item.block;
        const bool mirrored = m_state.mirrored;
        m_state = preparedPass->state;
        m_state.mirrored = mirrored;
        gpuState.Set(m_state);
    }
    void BindInstance(uint32_t vertexArray, uint32_t instance) {
        m_vertexArray = vertexArray;
        m_instance = instance;
        gpuState.BindVertexArray(vertexArray);
        gl.BindVertexBuffer(InstanceBinding, m_instances,
                            static_cast<GLintptr>(instance * sizeof(InstanceData)), sizeof(InstanceData));
    }
    void BindBones(uint32_t bones) {
        m_bones = bones;
        if (bones != FrameData::None)
            gl.BindBufferRange(GL_UNIFORM_BUFFER, BonesBlockPlace, m_data.BoneBuffer(), bones,
                               FrameData::MostBones * 3 * sizeof(Vector4));
    }

    const FrameData& m_data;
    const uint32_t m_instances;
    const PreparedMaterial::Pass* m_pass = nullptr;
    const ShaderValues* m_block = nullptr;
    uint32_t m_bones = FrameData::None, m_vertexArray = 0, m_instance = 0;
    RenderState m_state;
    /// Number of triangles since the last flush. The driver may not have begun to draw them; see
    /// GpuLimits::trianglesPerFlush.
    uint32_t m_waiting = 0;
};

}  // namespace

namespace {

/// A digit for a radix sort: up to three ranges of a number's bits, packed side by side.
struct Digit {
    static constexpr int MostBits = 11;

    int from[3] = {}, to[3] = {};
    uint64_t mask[3] = {};

    /// Creates a digit from the lowest bits that are set in `wanted`, as many as fit. Clears these bits in
    /// `wanted`, so that the next digit can be created from the rest.
    explicit Digit(uint64_t& wanted) {
        int bits = 0;
        for (int i = 0; i < 3 && wanted != 0 && bits < MostBits; ++i) {
            from[i] = std::countr_zero(wanted);
            const int length = std::min(std::countr_one(wanted >> from[i]), MostBits - bits);
            mask[i] = (1ull << length) - 1;
            to[i] = bits;
            bits += length;
            wanted &= ~(mask[i] << from[i]);
        }
        size = 1u << bits;
    }
    uint32_t Extract(uint64_t number) const {
        return static_cast<uint32_t>((number >> from[0] & mask[0]) | (number >> from[1] & mask[1]) << to[1] |
                                     (number >> from[2] & mask[2]) << to[2]);
    }
    uint32_t size;
};

}  // namespace

/// Sorts the keys with a radix sort. Its digits contain only bits in which the keys differ, so a single digit
/// is mostly enough.
void DrawList::Sort() {
    if (m_added == m_sorted) return;
    m_order = m_added;
    std::swap(m_added, m_sorted);
    if (m_order.empty()) return;
    m_spare.resize(m_order.size());
    uint64_t differing = 0;
    for (const uint64_t first = m_order.front(); const uint64_t order : m_order) differing |= order ^ first;
    differing &= ~((1ull << ItemBits) - 1);
    while (differing != 0) {
        const Digit digit(differing);
        uint32_t places[1 << Digit::MostBits];
        std::fill_n(places, digit.size, 0);
        for (const uint64_t order : m_order) ++places[digit.Extract(order)];
        uint32_t place = 0;
        for (uint32_t i = 0; i < digit.size; ++i) place += std::exchange(places[i], place);
        for (const uint64_t order : m_order) m_spare[places[digit.Extract(order)]++] = order;
        std::swap(m_order, m_spare);
    }
}

void render::SetInstancing(bool on) { DrawList::instancing = on; }

void DrawList::BatchItems(std::span<DrawItem> items, PreparedMaterial::Pass* DrawItem::*preparedPass,
                          FrameData& data) {
    const auto at = [&](size_t place) -> const DrawItem& { return items[m_order[place] & ItemMask]; };
    const auto isAlike = [&](const DrawItem& a, const DrawItem& b) {
        return a.vertexArray == b.vertexArray && a.*preparedPass == b.*preparedPass && !a.block && !b.block &&
               a.bones == FrameData::None && b.bones == FrameData::None && a.range == b.range &&
               a.mirrored == b.mirrored;
    };
    m_calls.clear();
    for (size_t begin = 0, end = 0; begin < m_order.size(); begin = end) {
        const DrawItem& first = at(begin);
        end = begin + 1;
        while (instancing && end < m_order.size() && isAlike(first, at(end))) ++end;
        Call& call = m_calls.emplace_back(static_cast<uint32_t>(m_order[begin] & ItemMask), first.instance,
                                          first.instances, static_cast<int>(m_order[begin] >> QueueShift));
        if (end != begin + 1 || first.row != FrameData::None)
            GatherInstances(items, {&m_order[begin], end - begin}, call, data);
    }
}

void DrawList::GatherInstances(std::span<DrawItem> items, std::span<const uint64_t> order, Call& call,
                               FrameData& data) {
    uint32_t first = UINT32_MAX, end = 0, count = 0;
    bool someWait = false;
    for (const uint64_t place : order) {
        const DrawItem& item = items[place & ItemMask];
        first = std::min(first, item.instance);
        end = std::max(end, item.instance + item.instances);
        count += item.instances;
        someWait |= item.row != FrameData::None;
    }
    if (someWait || end - first != count) {
        first = data.InstanceCount();
        for (const uint64_t place : order) {
            DrawItem& item = items[place & ItemMask];
            const uint32_t copy = data.InstanceCount();
            data.CopyInstances(item.instance, item.instances);
            data.AddRowInstances(std::exchange(item.row, FrameData::None));
            // Make the item refer to the copies, unless an earlier view has done so. The next view mostly
            // combines the same items, and then finds their instances side by side already.
            if (std::exchange(item.gathered, true)) continue;
            item.instance = copy;
            item.instances = data.InstanceCount() - copy;
        }
        count = data.InstanceCount() - first;
    }
    call.instance = first;
    call.count = count;
}

void DrawList::DrawQueues(std::span<const DrawItem> items, int lowest, int highest, const FrameData& data,
                          bool upsideDown, std::optional<Kind> kind) const {
    Drawer drawer(data);
    for (auto call = std::ranges::lower_bound(m_calls, lowest, {}, &Call::queue);
         call != m_calls.end() && call->queue <= highest; ++call) {
        const DrawItem& item = items[call->item];
        const bool later = kind == Kind::Deferred;
        if (kind && later != (item.surface != nullptr)) continue;
        drawer.Draw(item, later ? item.surface : item.pass, item.mirrored != upsideDown, call->instance,
                    call->count);
    }
}

void DrawList::DrawFiltered(std::span<const DrawItem> items, const DrawFilter& filter,
                            const std::array<PreparedMaterial::Pass*, 2>* over, const FrameData& data,
                            bool upsideDown) const {
    Drawer drawer(data);
    const auto draw = [&](const Call& call) {
        const DrawItem& item = items[call.item];
        const Shader* shader = item.pass->preparedMaterial->shader;
        const auto known = [&](const std::string& pass) { return shader && shader->FindPass(pass) >= 0; };
        if (!filter.passes.empty() && std::ranges::none_of(filter.passes, known)) return;
        PreparedMaterial::Pass* preparedPass =
            over ? over->at(item.bones == FrameData::None ? 0 : 1) : item.pass;
        if (preparedPass)
            drawer.Draw(item, preparedPass, item.mirrored != upsideDown, call.instance, call.count);
    };
    auto call = std::ranges::lower_bound(m_calls, filter.lowestQueue, {}, &Call::queue);
    while (call != m_calls.end() && call->queue <= filter.highestQueue) {
        const auto next = std::ranges::upper_bound(call, m_calls.end(), call->queue, {}, &Call::queue);
        // Reverse only opaque items. Transparent ones are already sorted from far to near.
        if (filter.backToFront && call->queue <= LastOpaqueQueue)
            std::for_each(std::reverse_iterator(next), std::reverse_iterator(call), draw);
        else
            std::for_each(call, next, draw);
        call = next;
    }
}

void DrawList::DrawShadow(std::span<const DrawItem> items, const FrameData& data) const {
    Drawer drawer(data);
    for (const Call& call : m_calls) {
        const DrawItem& item = items[call.item];
        drawer.Draw(item, item.shadow, item.mirrored, call.instance, call.count);
    }
}

}  // namespace engine
