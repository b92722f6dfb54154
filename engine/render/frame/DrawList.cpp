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
    explicit Drawer(const FrameData& data) : m_data(data), m_instanceBuffer(data.InstanceBuffer()) {}

    /// Draws `count` instances of an item, from index `instance` in FrameData on.
    [[gnu::always_inline]] void Draw(const DrawItem& item, PreparedMaterial::Pass* preparedPass,
                                     bool mirrored, uint32_t instance, uint32_t count) {
        // Set what differs from the previous item, which the members describe.
        if (preparedPass != m_boundPass || item.block != m_boundBlock) BindMaterial(item, preparedPass);
        if (mirrored != m_state.mirrored) {
            m_state.mirrored = mirrored;
            gpuState.Set(m_state);
        }
        if (item.bones != m_boundBones) BindBones(item.bones);
        // Successive items are often sub-meshes of one object, which share the vertex array and the instance:
        // don't bind them again.
        if (item.vertexArray != m_boundVertexArray || instance != m_boundInstance)
            BindInstance(item.vertexArray, instance);

        const auto indices = static_cast<GLsizei>(item.range.count);
        const GLenum indexType = item.wideIndices ? GL_UNSIGNED_INT : GL_UNSIGNED_SHORT;
        // The first index is given by its offset in the index buffer, in bytes. OpenGL takes it as a pointer.
        const auto* offset = reinterpret_cast<const void*>(static_cast<uintptr_t>(item.range.first));
        if (count == 1)
            gl.DrawElements(item.mode, indices, indexType, offset);
        else
            gl.DrawElementsInstanced(item.mode, indices, indexType, offset, static_cast<GLsizei>(count));

        // Software renderers only begin to draw when the commands are flushed.
        m_unflushedTriangles += item.range.count / 3 * count;
        if (Limits().trianglesPerFlush > 0 && m_unflushedTriangles >= Limits().trianglesPerFlush) {
            m_unflushedTriangles = 0;
            gl.Flush();
        }
    }

private:
    /// Sets the shader program, its values and the render state for an item. Uploads only those values that
    /// the program doesn't still have from the previous item.
    void BindMaterial(const DrawItem& item, PreparedMaterial::Pass* preparedPass) {
        // The program still has the values of the previous item. They are right if that had the same
        // material, or if the program has no values at all.
        const bool isSameProgram = m_boundPass && m_boundPass->program == preparedPass->program;
        const bool hasSameValues =
            isSameProgram && (m_boundPass == preparedPass || preparedPass->program->uniforms.empty());
        // But if the previous item had a property block, this has replaced some of them.
        const bool hasBlockValues = m_boundBlock != nullptr;
        if (hasSameValues && !hasBlockValues) {
            if (item.block) UploadBlock(*preparedPass, *item.block);
        } else {
            // UploadValues() leaves out the global and default values that the program has from `before`.
            const PreparedMaterial::Pass* before = isSameProgram && !hasBlockValues ? m_boundPass : nullptr;
            UploadValues(*preparedPass, item.block, before);
        }
        m_boundPass = preparedPass;
        m_boundBlock = item.block;

        // Draw() sets `mirrored`, which depends on the object, not on the material.
        const bool mirrored = m_state.mirrored;
        m_state = preparedPass->state;
        m_state.mirrored = mirrored;
        gpuState.Set(m_state);
    }
    /// Makes shaders read the vertices of a mesh, and the InstanceData from index `instance` on. Draw() calls
    /// this only if one of them has changed.
    void BindInstance(uint32_t vertexArray, uint32_t instance) {
        m_boundVertexArray = vertexArray;
        m_boundInstance = instance;
        gpuState.BindVertexArray(vertexArray);
        gl.BindVertexBuffer(InstanceBinding, m_instanceBuffer,
                            static_cast<GLintptr>(instance * sizeof(InstanceData)), sizeof(InstanceData));
    }
    /// Makes shaders read the bones that begin at the offset `bones`, or FrameData::None for none.
    void BindBones(uint32_t bones) {
        m_boundBones = bones;
        constexpr size_t MatrixSize = 3 * sizeof(Vector4);
        if (bones != FrameData::None)
            gl.BindBufferRange(GL_UNIFORM_BUFFER, BonesBlockBinding, m_data.BoneBuffer(), bones,
                               FrameData::MostBones * MatrixSize);
    }

    const FrameData& m_data;
    /// The buffer with the InstanceData of all items.
    const uint32_t m_instanceBuffer;
    // What the previous item was drawn with.
    const PreparedMaterial::Pass* m_boundPass = nullptr;
    const ShaderValues* m_boundBlock = nullptr;
    uint32_t m_boundBones = FrameData::None, m_boundVertexArray = 0, m_boundInstance = 0;
    RenderState m_state;
    /// Number of triangles since the last flush. The driver may not have begun to draw them; see
    /// GpuLimits::trianglesPerFlush.
    uint32_t m_unflushedTriangles = 0;
};

/// A digit for a radix sort: up to three ranges of a number's bits, packed side by side. Bits between the
/// ranges are left out, because they're equal in all numbers.
struct Digit {
    static constexpr int MostBits = 11, MostRanges = 3;

    /// For each range: its lowest bit in the number, its lowest bit in the digit, and a mask of its length.
    int shiftInNumber[MostRanges] = {}, shiftInDigit[MostRanges] = {};
    uint64_t mask[MostRanges] = {};
    /// Number of values that the digit can have.
    uint32_t size;

    /// Creates a digit from the lowest bits that are set in `unsortedBits`, as many as fit. Clears these bits
    /// there, so that the next digit can be created from the rest.
    explicit Digit(uint64_t& unsortedBits) {
        int digitLength = 0;
        for (int i = 0; i < MostRanges && unsortedBits != 0 && digitLength < MostBits; ++i) {
            // Take the next range of set bits, or as much of it as fits.
            shiftInNumber[i] = std::countr_zero(unsortedBits);
            const int length =
                std::min(std::countr_one(unsortedBits >> shiftInNumber[i]), MostBits - digitLength);
            mask[i] = (1ull << length) - 1;
            shiftInDigit[i] = digitLength;
            digitLength += length;
            unsortedBits &= ~(mask[i] << shiftInNumber[i]);
        }
        size = 1u << digitLength;
    }
    /// Returns the digit's value in `number`: the ranges of its bits, side by side.
    uint32_t Extract(uint64_t number) const {
        return static_cast<uint32_t>((number >> shiftInNumber[0] & mask[0]) |
                                     (number >> shiftInNumber[1] & mask[1]) << shiftInDigit[1] |
                                     (number >> shiftInNumber[2] & mask[2]) << shiftInDigit[2]);
    }
};

/// Returns the pass to draw an item with, or null if the filter leaves the item out. `replacements`: the
/// passes to draw plain and skinned meshes with, or null to use that of the item.
PreparedMaterial::Pass* FindFilteredPass(const DrawItem& item, const DrawFilter& filter,
                                         const std::array<PreparedMaterial::Pass*, 2>* replacements) {
    // `filter.passes` only selects the items. It doesn't say which pass they're drawn with.
    const Shader* shader = item.pass->preparedMaterial->shader;
    const auto hasPass = [&](const std::string& pass) { return shader && shader->FindPass(pass) >= 0; };
    if (!filter.passes.empty() && std::ranges::none_of(filter.passes, hasPass)) return nullptr;

    if (!replacements) return item.pass;
    const bool isSkinned = item.bones != FrameData::None;
    return (*replacements)[isSkinned ? 1 : 0];
}

}  // namespace

/// Uses a radix sort. Its digits contain only bits in which the keys differ, so a single digit is mostly
/// enough.
void DrawList::Sort() {
    // If the keys are the same as last time, `m_sortedKeys` is still right.
    const bool isUnchanged = m_addedKeys == m_previousKeys;
    if (isUnchanged) return;
    m_sortedKeys = m_addedKeys;
    // Keep the keys in the order in which they were added, to compare them with those of the next frame.
    std::swap(m_addedKeys, m_previousKeys);
    if (m_sortedKeys.empty()) return;
    m_spareKeys.resize(m_sortedKeys.size());

    // Find the bits in which the keys differ. The items' indices don't matter for the order.
    uint64_t differing = 0;
    const uint64_t first = m_sortedKeys.front();
    for (const uint64_t key : m_sortedKeys) differing |= key ^ first;
    differing &= ~ItemMask;

    while (differing != 0) {
        const Digit digit(differing);  // clears its bits in `differing`

        // Count the keys with each value of the digit, and calculate from that where they begin.
        uint32_t positions[1 << Digit::MostBits];
        std::fill_n(positions, digit.size, 0);
        for (const uint64_t key : m_sortedKeys) ++positions[digit.Extract(key)];
        uint32_t begin = 0;
        for (uint32_t value = 0; value < digit.size; ++value) {
            const uint32_t count = positions[value];
            positions[value] = begin;
            begin += count;
        }

        for (const uint64_t key : m_sortedKeys) m_spareKeys[positions[digit.Extract(key)]++] = key;
        std::swap(m_sortedKeys, m_spareKeys);
    }
}

void render::SetInstancing(bool on) { DrawList::instancing = on; }

void DrawList::BatchItems(std::span<DrawItem> items, PreparedMaterial::Pass* DrawItem::*preparedPass,
                          FrameData& data) {
    const auto itemAt = [&](size_t i) -> const DrawItem& { return items[m_sortedKeys[i] & ItemMask]; };
    // Items with a property block or with bones need a call of their own, because their values differ.
    const auto canShareCall = [&](const DrawItem& a, const DrawItem& b) {
        return a.vertexArray == b.vertexArray && a.*preparedPass == b.*preparedPass && !a.block && !b.block &&
               a.bones == FrameData::None && b.bones == FrameData::None && a.range == b.range &&
               a.mirrored == b.mirrored;
    };

    m_calls.clear();
    size_t begin = 0;
    while (begin < m_sortedKeys.size()) {
        // Find the items from `begin` on that can be drawn in one call.
        const DrawItem& first = itemAt(begin);
        size_t end = begin + 1;
        while (instancing && end < m_sortedKeys.size() && canShareCall(first, itemAt(end))) ++end;

        const uint64_t key = m_sortedKeys[begin];
        Call& call = m_calls.emplace_back(static_cast<uint32_t>(key & ItemMask), first.firstInstance,
                                          first.instanceCount, static_cast<int>(key >> QueueShift));
        const bool hasSeveralItems = end != begin + 1;
        // A chain lists further renderers with the same mesh and material. Their instances aren't in `data`
        // yet.
        const bool hasChain = first.chain != FrameData::None;
        if (hasSeveralItems || hasChain)
            GatherInstances(items, {&m_sortedKeys[begin], end - begin}, call, data);
        begin = end;
    }
}

/// Stores the instances of several items side by side in `data`, so that `call` can draw all of them.
/// `order`: the sort keys of the items, which contain their indices.
void DrawList::GatherInstances(std::span<DrawItem> items, std::span<const uint64_t> order, Call& call,
                               FrameData& data) {
    // Find the range that contains the instances of all items.
    uint32_t first = UINT32_MAX, end = 0, count = 0;
    bool hasChains = false;
    for (const uint64_t key : order) {
        const DrawItem& item = items[key & ItemMask];
        first = std::min(first, item.firstInstance);
        end = std::max(end, item.firstInstance + item.instanceCount);
        count += item.instanceCount;
        hasChains |= item.chain != FrameData::None;
    }

    // The range can be drawn as it is, unless other instances lie in between, or some items have a chain:
    // further renderers with the same mesh and material, whose instances aren't in `data` yet. Then copy all
    // of them to the end of `data`.
    const bool hasGaps = end - first != count;
    if (hasChains || hasGaps) {
        first = data.InstanceCount();
        for (const uint64_t key : order) {
            DrawItem& item = items[key & ItemMask];
            const uint32_t copy = data.InstanceCount();
            data.CopyInstances(item.firstInstance, item.instanceCount);
            data.AddChainInstances(item.chain);
            item.chain = FrameData::None;  // its instances are in `data` now

            // The next view mostly combines the same items. Make them refer to the copies, so that it finds
            // the instances side by side. Only the first view does this.
            if (item.gathered) continue;
            item.gathered = true;
            item.firstInstance = copy;
            item.instanceCount = data.InstanceCount() - copy;
        }
        count = data.InstanceCount() - first;
    }
    call.firstInstance = first;
    call.count = count;
}

void DrawList::DrawQueues(std::span<const DrawItem> items, int lowest, int highest, const FrameData& data,
                          bool upsideDown, std::optional<Kind> kind) const {
    Drawer drawer(data);
    // The calls are sorted by queue.
    auto call = std::ranges::lower_bound(m_calls, lowest, {}, &Call::queue);
    for (; call != m_calls.end() && call->queue <= highest; ++call) {
        const DrawItem& item = items[call->item];
        const Kind itemKind = item.surface ? Kind::Deferred : Kind::Forward;
        if (kind && *kind != itemKind) continue;

        // For deferred shading, items have another pass, which writes the G-buffer.
        PreparedMaterial::Pass* preparedPass = kind == Kind::Deferred ? item.surface : item.pass;
        // Mirroring an object reverses the winding of its triangles, and so does drawing upside down. Both
        // together cancel each other out.
        const bool isWindingReversed = item.mirrored != upsideDown;
        drawer.Draw(item, preparedPass, isWindingReversed, call->firstInstance, call->count);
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
        // Mirroring an object reverses the winding of its triangles, and so does drawing upside down. Both
        // together cancel each other out.
        const bool isWindingReversed = item.mirrored != upsideDown;
        drawer.Draw(item, preparedPass, isWindingReversed, call.firstInstance, call.count);
    };

    // Draw one queue after the other.
    auto call = std::ranges::lower_bound(m_calls, filter.lowestQueue, {}, &Call::queue);
    while (call != m_calls.end() && call->queue <= filter.highestQueue) {
        const auto nextQueue = std::ranges::upper_bound(call, m_calls.end(), call->queue, {}, &Call::queue);
        // Opaque items are sorted from near to far. Transparent ones are from far to near already.
        const bool needsReversing = filter.backToFront && call->queue <= LastOpaqueQueue;
        if (needsReversing)
            std::for_each(std::reverse_iterator(nextQueue), std::reverse_iterator(call), draw);
        else
            std::for_each(call, nextQueue, draw);
        call = nextQueue;
    }
}

/// Draws all items into the shadow map, each with its material's pass for shadows.
void DrawList::DrawShadow(std::span<const DrawItem> items, const FrameData& data) const {
    Drawer drawer(data);
    for (const Call& call : m_calls) {
        const DrawItem& item = items[call.item];
        drawer.Draw(item, item.shadow, item.mirrored, call.firstInstance, call.count);
    }
}

}  // namespace engine
