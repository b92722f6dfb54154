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
        // Set what differs from the previous item.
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
        const GLenum indexType = item.wideIndices ? GL_UNSIGNED_INT : GL_UNSIGNED_SHORT;
        // OpenGL takes the offset in the index buffer as a pointer.
        const auto* offset = reinterpret_cast<const void*>(static_cast<uintptr_t>(item.range.first));
        if (count == 1)
            gl.DrawElements(item.mode, indices, indexType, offset);
        else
            gl.DrawElementsInstanced(item.mode, indices, indexType, offset, static_cast<GLsizei>(count));

        m_unflushedTriangles += item.range.count / 3 * count;
        if (Limits().trianglesPerFlush > 0 && m_unflushedTriangles >= Limits().trianglesPerFlush) {
            m_unflushedTriangles = 0;
            gl.Flush();
        }
    }

private:
    void BindMaterial(const DrawItem& item, PreparedMaterial::Pass* preparedPass) {
        const bool isSameProgram = m_pass && m_pass->program == preparedPass->program;
        const bool hasSameValues =
            isSameProgram && (m_pass == preparedPass || preparedPass->program->uniforms.empty());
        // The previous item's property block has replaced values in the program.
        const bool hasBlockValues = m_block != nullptr;
        if (hasSameValues && !hasBlockValues) {
            if (item.block) UploadBlock(*preparedPass, *item.block);
        } else {
            const PreparedMaterial::Pass* before = isSameProgram && !hasBlockValues ? m_pass : nullptr;
            UploadValues(*preparedPass, item.block, before);
        }
        m_pass = preparedPass;
        m_block = item.block;

        // Draw() sets `mirrored`, which depends on the object, not on the material.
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
    /// The buffer with the InstanceData of all items.
    const uint32_t m_instances;
    // What the previous item was drawn with.
    const PreparedMaterial::Pass* m_pass = nullptr;
    const ShaderValues* m_block = nullptr;
    uint32_t m_bones = FrameData::None, m_vertexArray = 0, m_instance = 0;
    RenderState m_state;
    /// Number of triangles since the last flush. The driver may not have begun to draw them; see
    /// GpuLimits::trianglesPerFlush.
    uint32_t m_unflushedTriangles = 0;
};

/// A digit for a radix sort: up to three ranges of a number's bits, packed side by side.
struct Digit {
    static constexpr int MostBits = 11;

    /// For each range: its lowest bit in the number, its lowest bit in the digit, and a mask of its length.
    int from[3] = {}, to[3] = {};
    uint64_t mask[3] = {};
    /// Number of values that the digit can have.
    uint32_t size;

    /// Creates a digit from the lowest bits that are set in `wanted`, as many as fit. Clears these bits in
    /// `wanted`, so that the next digit can be created from the rest.
    explicit Digit(uint64_t& wanted) {
        int bits = 0;
        for (int i = 0; i < 3 && wanted != 0 && bits < MostBits; ++i) {
            // Take the next range of set bits, or as much of it as fits.
            from[i] = std::countr_zero(wanted);
            const int length = std::min(std::countr_one(wanted >> from[i]), MostBits - bits);
            mask[i] = (1ull << length) - 1;
            to[i] = bits;
            bits += length;
            wanted &= ~(mask[i] << from[i]);
        }
        size = 1u << bits;
    }
    /// Returns the digit's value in `number`.
    uint32_t Extract(uint64_t number) const {
        return static_cast<uint32_t>((number >> from[0] & mask[0]) | (number >> from[1] & mask[1]) << to[1] |
                                     (number >> from[2] & mask[2]) << to[2]);
    }
};

/// Returns the pass to draw an item with, or null if the filter leaves the item out. `replacements`: as in
/// DrawList::DrawFiltered().
PreparedMaterial::Pass* FindFilteredPass(const DrawItem& item, const DrawFilter& filter,
                                         const std::array<PreparedMaterial::Pass*, 2>* replacements) {
    const Shader* shader = item.pass->preparedMaterial->shader;
    const auto hasPass = [&](const std::string& pass) { return shader && shader->FindPass(pass) >= 0; };
    if (!filter.passes.empty() && std::ranges::none_of(filter.passes, hasPass)) return nullptr;

    if (!replacements) return item.pass;
    const bool isSkinned = item.bones != FrameData::None;
    return (*replacements)[isSkinned ? 1 : 0];
}

}  // namespace

/// Sorts the keys with a radix sort. Its digits contain only bits in which the keys differ, so a single digit
/// is mostly enough.
void DrawList::Sort() {
    // If the keys are the same as last time, `m_order` is still right.
    const bool isUnchanged = m_added == m_addedBefore;
    if (isUnchanged) return;
    m_order = m_added;
    // Keep the keys in the order in which they were added, to compare them with those of the next frame.
    std::swap(m_added, m_addedBefore);
    if (m_order.empty()) return;
    m_spare.resize(m_order.size());

    // Find the bits in which the keys differ. The items' indices don't matter for the order.
    uint64_t differing = 0;
    const uint64_t first = m_order.front();
    for (const uint64_t key : m_order) differing |= key ^ first;
    differing &= ~ItemMask;

    while (differing != 0) {
        const Digit digit(differing);  // clears its bits in `differing`

        // Count the keys with each value of the digit, and calculate from that where they begin.
        uint32_t places[1 << Digit::MostBits];
        std::fill_n(places, digit.size, 0);
        for (const uint64_t key : m_order) ++places[digit.Extract(key)];
        uint32_t begin = 0;
        for (uint32_t value = 0; value < digit.size; ++value) {
            const uint32_t count = places[value];
            places[value] = begin;
            begin += count;
        }

        for (const uint64_t key : m_order) m_spare[places[digit.Extract(key)]++] = key;
        std::swap(m_order, m_spare);
    }
}

void render::SetInstancing(bool on) { DrawList::instancing = on; }

void DrawList::BatchItems(std::span<DrawItem> items, PreparedMaterial::Pass* DrawItem::*preparedPass,
                          FrameData& data) {
    const auto itemAt = [&](size_t i) -> const DrawItem& { return items[m_order[i] & ItemMask]; };
    // Items with a property block or with bones need a call of their own, because their values differ.
    const auto canShareCall = [&](const DrawItem& a, const DrawItem& b) {
        return a.vertexArray == b.vertexArray && a.*preparedPass == b.*preparedPass && !a.block && !b.block &&
               a.bones == FrameData::None && b.bones == FrameData::None && a.range == b.range &&
               a.mirrored == b.mirrored;
    };

    m_calls.clear();
    size_t begin = 0;
    while (begin < m_order.size()) {
        // Find the items from `begin` on that can be drawn in one call.
        const DrawItem& first = itemAt(begin);
        size_t end = begin + 1;
        while (instancing && end < m_order.size() && canShareCall(first, itemAt(end))) ++end;

        const uint64_t key = m_order[begin];
        Call& call = m_calls.emplace_back(static_cast<uint32_t>(key & ItemMask), first.instance,
                                          first.instances, static_cast<int>(key >> QueueShift));
        const bool hasSeveralItems = end != begin + 1;
        // A row is a linked list of equal renderers, whose instances aren't in `data` yet.
        const bool hasRow = first.row != FrameData::None;
        if (hasSeveralItems || hasRow) GatherInstances(items, {&m_order[begin], end - begin}, call, data);
        begin = end;
    }
}

void DrawList::GatherInstances(std::span<DrawItem> items, std::span<const uint64_t> order, Call& call,
                               FrameData& data) {
    // Find the range that contains the instances of all items.
    uint32_t first = UINT32_MAX, end = 0, count = 0;
    bool hasRows = false;
    for (const uint64_t key : order) {
        const DrawItem& item = items[key & ItemMask];
        first = std::min(first, item.instance);
        end = std::max(end, item.instance + item.instances);
        count += item.instances;
        hasRows |= item.row != FrameData::None;
    }

    // The range can be drawn as it is, unless other instances lie in between, or some items have a row: a
    // linked list of equal renderers, whose instances aren't in `data` yet. Then copy all of them to the end
    // of `data`.
    const bool hasGaps = end - first != count;
    if (hasRows || hasGaps) {
        first = data.InstanceCount();
        for (const uint64_t key : order) {
            DrawItem& item = items[key & ItemMask];
            const uint32_t copy = data.InstanceCount();
            data.CopyInstances(item.instance, item.instances);
            data.AddRowInstances(item.row);
            item.row = FrameData::None;

            // Make the item refer to the copies, unless an earlier view has done so. The next view mostly
            // combines the same items, and then finds their instances side by side already.
            if (item.gathered) continue;
            item.gathered = true;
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
    auto call = std::ranges::lower_bound(m_calls, lowest, {}, &Call::queue);
    for (; call != m_calls.end() && call->queue <= highest; ++call) {
        const DrawItem& item = items[call->item];
        const Kind itemKind = item.surface ? Kind::Deferred : Kind::Forward;
        if (kind && *kind != itemKind) continue;

        // For deferred shading, items have another pass, which writes the G-buffer.
        PreparedMaterial::Pass* preparedPass = kind == Kind::Deferred ? item.surface : item.pass;
        // An upside-down picture reverses the winding of triangles, as mirroring does.
        drawer.Draw(item, preparedPass, item.mirrored != upsideDown, call->instance, call->count);
    }
}

void DrawList::DrawFiltered(std::span<const DrawItem> items, const DrawFilter& filter,
                            const std::array<PreparedMaterial::Pass*, 2>* replacements, const FrameData& data,
                            bool upsideDown) const {
    Drawer drawer(data);
    const auto draw = [&](const Call& call) {
        const DrawItem& item = items[call.item];
        PreparedMaterial::Pass* preparedPass = FindFilteredPass(item, filter, replacements);
        if (!preparedPass) return;
        // An upside-down picture reverses the winding of triangles, as mirroring does.
        drawer.Draw(item, preparedPass, item.mirrored != upsideDown, call.instance, call.count);
    };

    // Draw one queue after the other.
    auto call = std::ranges::lower_bound(m_calls, filter.lowestQueue, {}, &Call::queue);
    while (call != m_calls.end() && call->queue <= filter.highestQueue) {
        const auto nextQueue = std::ranges::upper_bound(call, m_calls.end(), call->queue, {}, &Call::queue);
        // Reverse only opaque items. Transparent ones are already sorted from far to near.
        if (filter.backToFront && call->queue <= LastOpaqueQueue)
            std::for_each(std::reverse_iterator(nextQueue), std::reverse_iterator(call), draw);
        else
            std::for_each(call, nextQueue, draw);
        call = nextQueue;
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
