#include "engine/render/frame/DrawWorld.h"

#include <algorithm>
#include <cmath>

#include "engine/render/Renderer.h"
#include "engine/render/frame/PreparedMaterial.h"
#include "engine/scene/MoveTracker.h"

namespace engine {

namespace {

/// Four floats in a SIMD register.
using Four = float __attribute__((vector_size(16)));
/// Four integers in a SIMD register: bit masks, or the results of comparisons (-1 for true, 0 for false).
using FourFlags = int32_t __attribute__((vector_size(16)));

Four Load(const float* from) {
    Four four;
    __builtin_memcpy(&four, from, sizeof four);
    return four;
}

Four Abs(Four numbers) { return numbers < 0 ? -numbers : numbers; }
Four Min(Four a, Four b) { return a < b ? a : b; }
Four Max(Four a, Four b) { return a > b ? a : b; }

bool Any(FourFlags flags) {
    uint64_t halves[2];
    __builtin_memcpy(halves, &flags, sizeof halves);
    return (halves[0] | halves[1]) != 0;
}

/// Divides an axis into cells of 4 m, and returns the number of the cell at this coordinate. The number has
/// ten bits. After each of them, there are two free bits for the other axes (Morton order), so that
/// neighbouring cells get similar numbers.
uint32_t SpreadCellNumber(float metres) {
    auto bits = static_cast<uint32_t>(std::clamp(metres / 4 + 512, 0.0f, 1023.0f));
    bits = (bits | bits << 16) & 0x030000ff;
    bits = (bits | bits << 8) & 0x0300f00f;
    bits = (bits | bits << 4) & 0x030c30c3;
    return (bits | bits << 2) & 0x09249249;
}

}  // namespace

DrawWorld& DrawWorld::Get() {
    static DrawWorld& world = *new DrawWorld;
    return world;
}

void WriteRows(const Matrix& matrix, float* rows) {
    // The matrix is stored column by column: `x`, `y`, `z` and `w`. Interleave the columns in pairs, and join
    // the halves to rows.
    const Four x = Load(matrix.m), y = Load(matrix.m + 4), z = Load(matrix.m + 8), w = Load(matrix.m + 12);
    const Four xy = __builtin_shufflevector(x, y, 0, 4, 1, 5), zw = __builtin_shufflevector(z, w, 0, 4, 1, 5);
    const Four third = __builtin_shufflevector(__builtin_shufflevector(x, y, 2, 6, -1, -1),
                                               __builtin_shufflevector(z, w, 2, 6, -1, -1), 0, 1, 4, 5);
    const Four first = __builtin_shufflevector(xy, zw, 0, 1, 4, 5),
               second = __builtin_shufflevector(xy, zw, 2, 3, 6, 7);
    __builtin_memcpy(rows, &first, sizeof first);
    __builtin_memcpy(rows + 4, &second, sizeof second);
    __builtin_memcpy(rows + 8, &third, sizeof third);
}

// --- The table of renderers

void DrawWorld::Add(Renderer& renderer) {
    const bool isAdded = renderer.m_drawIndex != UINT32_MAX;
    if (isAdded) return;

    // The new entry is stale: the next UpdateRenderers() fills in its data.
    renderer.m_drawIndex = static_cast<uint32_t>(m_entries.size());
    m_entries.push_back({.renderer = &renderer, .next = None, .stale = true});
    m_drawables.push_back({.skinned = renderer.AsSkinned() != nullptr});
    m_instances.emplace_back();
    m_someStale = true;
    ++m_changesSinceSort;

    const size_t blocks = (m_entries.size() + BlockSize - 1) / BlockSize;
    if (blocks > m_blocks.size()) m_blocks.resize(blocks);
    m_groups.resize((m_blocks.size() + GroupSize - 1) / GroupSize);

    // Make the renderer's transform report when it moves. If tracking is off, UpdateRenderers() does this
    // when it begins to track.
    if (m_isTracking) TrackAnchor(renderer.m_drawIndex);
}

/// Removes a renderer from all lists. The last renderer gets its index.
void DrawWorld::Remove(Renderer& renderer) {
    const size_t index = renderer.m_drawIndex;
    if (index >= m_entries.size()) return;  // the renderer isn't in the lists
    UntrackAnchor(renderer.m_drawIndex);

    // The last entry moves to `index`. All entries that follow the same transform (their anchor) are in a
    // linked list, so change the link that leads to the moved entry. There are no such lists while tracking
    // is off.
    const size_t last = m_entries.size() - 1;
    if (index != last) {
        uint32_t* link = &m_anchors[m_entries[last].anchor].first;
        while (*link != last && *link != None) link = &m_entries[*link].next;
        if (*link == last) *link = renderer.m_drawIndex;
    }

    m_entries[index] = std::move(m_entries[last]);
    m_entries[index].renderer->m_drawIndex = static_cast<uint32_t>(index);
    m_drawables[index] = m_drawables[last];
    m_instances[index] = m_instances[last];
    SetBounds(index, BoundsAt(last));
    // The box around the last entry's former neighbours may be smaller now.
    MarkBoxStale(last);

    m_entries.pop_back();
    m_drawables.pop_back();
    m_instances.pop_back();
    renderer.m_drawIndex = UINT32_MAX;
    ++m_changesSinceSort;
}

void DrawWorld::OnRendererChanged(const Renderer& renderer) {
    if (renderer.m_drawIndex >= m_entries.size()) return;
    m_entries[renderer.m_drawIndex].stale = m_someStale = true;
}

void DrawWorld::OnPropertyBlockChanged(const Renderer& renderer) {
    const uint32_t index = renderer.m_drawIndex;
    if (index >= m_entries.size()) return;  // the renderer isn't in the lists
    // For stale entries, the next UpdateRenderers() does this.
    if (!m_entries[index].stale) UpdateInstanceValues(index);
}

/// Makes the next UpdateRenderers() update the objects with this material, because another shader may read
/// other values for each object (see ShaderSource::instanceValues).
void DrawWorld::OnShaderChanged(const Material& material) {
    for (Entry& entry : m_entries) {
        // If an object has several materials, the first one's shader decides which values these are.
        const std::vector<Asset<Material>>& materials = entry.renderer->sharedMaterials;
        if (materials.empty() || materials[0].Get() != &material) continue;
        entry.stale = m_someStale = true;
    }
}

/// Makes the next UpdateRenderers() update the objects with this mesh.
void DrawWorld::OnBoundsChanged(const Mesh& mesh) {
    for (size_t i = 0; i < m_drawables.size(); ++i) {
        if (m_drawables[i].mesh == &mesh) m_entries[i].stale = m_someStale = true;
    }
}

/// Forgets a mesh that is being destroyed.
void DrawWorld::OnMeshDestroyed(const Mesh& mesh) {
    // The next UpdateRenderers() reduces the bounds of these renderers to a single point.
    OnBoundsChanged(mesh);
    // Nothing may use the mesh until then.
    for (Drawable& drawable : m_drawables) {
        if (drawable.mesh == &mesh) drawable.mesh = nullptr;
    }
}

// --- Moving renderers

/// Makes an entry follow its renderer's anchor: when this transform moves, MoveTracker reports it, and the
/// entry's bounds are updated.
void DrawWorld::TrackAnchor(uint32_t index) {
    Entry& entry = m_entries[index];
    Transform& anchor = entry.renderer->Anchor();

    // Transforms that other renderers follow already have a number: their index in `m_anchors`, which is
    // never 0.
    uint32_t number = MoveTracker::DrawingNumber(anchor);
    if (number == 0) {
        if (m_freeAnchors.empty()) {
            m_freeAnchors.push_back(static_cast<uint32_t>(m_anchors.size()));
            m_anchors.emplace_back();
        }
        number = m_freeAnchors.back();
        m_freeAnchors.pop_back();
        m_anchors[number] = {&anchor, None};
        MoveTracker::TrackForDrawing(anchor, number);
    }

    // Insert the entry at the front of the anchor's list.
    entry.anchor = number;
    entry.next = m_anchors[number].first;
    m_anchors[number].first = index;
}

/// Makes an entry no longer follow its anchor. An anchor that no entry follows stops reporting its moves.
void DrawWorld::UntrackAnchor(uint32_t index) {
    Entry& entry = m_entries[index];
    if (entry.anchor == 0) return;

    // Remove the entry from the anchor's list.
    Anchor& anchor = m_anchors[entry.anchor];
    uint32_t* link = &anchor.first;
    while (*link != index) link = &m_entries[*link].next;
    *link = entry.next;

    const bool isUnused = anchor.first == None;
    if (isUnused) {
        // The number 0 makes the transform stop reporting its moves.
        if (anchor.transform) MoveTracker::TrackForDrawing(*anchor.transform, 0);
        m_freeAnchors.push_back(entry.anchor);
    }
    entry.anchor = 0;
    entry.next = None;
}

void DrawWorld::UpdateRenderers() {
    // If the renderers' transforms don't report their moves yet, make them do so from now on.
    if (!m_isTracking) {
        m_isTracking = true;
        for (uint32_t index = 0; index < m_entries.size(); ++index) TrackAnchor(index);
    }

    std::vector<uint32_t>& moved = MoveTracker::MovedForDrawing();
    for (const uint32_t anchor : moved) UpdateFollowers(anchor);
    moved.clear();

    if (m_someStale) {
        m_someStale = false;
        for (uint32_t index = 0; index < m_entries.size(); ++index) {
            if (m_entries[index].stale) Update(index);
        }
    }

    // Culling is quick if neighbouring renderers are stored side by side. Sort them again after many changes.
    const bool isOrderOutdated = m_changesSinceSort > 64 + m_entries.size() / 4;
    if (isOrderOutdated) SortByPosition();
    UpdateBoxes();
}

/// Updates all renderers that follow an anchor (a transform), after it has moved or was destroyed.
/// `anchorNumber`: its index in `m_anchors`.
void DrawWorld::UpdateFollowers(uint32_t anchorNumber) {
    Transform* anchor = m_anchors[anchorNumber].transform.Get();
    uint32_t index = m_anchors[anchorNumber].first;
    while (index != None) {
        Entry& entry = m_entries[index];
        // Update() may move the entry to another anchor's list.
        const uint32_t next = entry.next;
        if (entry.stale || !anchor) {
            // If the anchor was destroyed, Update() makes the renderer follow its own object instead.
            Update(index);
        } else {
            // Count the first move as a change of the order, because SortByPosition() puts renderers that
            // move last.
            if (!entry.moves) ++m_changesSinceSort;
            entry.moves = true;
            UpdateTransform(index, *anchor);
        }
        index = next;
    }
}

void DrawWorld::StopTracking() {
    if (!m_isTracking) return;
    m_isTracking = false;
    for (uint32_t index = 0; index < m_entries.size(); ++index) {
        UntrackAnchor(index);
        // The renderer may move unnoticed until tracking begins again. Update its data then.
        m_entries[index].stale = m_someStale = true;
    }
    MoveTracker::MovedForDrawing().clear();
}

/// Updates all data of an entry from its renderer, including the anchor that the entry follows.
void DrawWorld::Update(uint32_t index) {
    Entry& entry = m_entries[index];
    Renderer& renderer = *entry.renderer;
    Transform& anchor = renderer.Anchor();
    // A skinned renderer may have got another root bone, or lost it.
    const bool hasOtherAnchor = m_anchors[entry.anchor].transform != &anchor;
    if (hasOtherAnchor) {
        UntrackAnchor(index);
        TrackAnchor(index);
    }
    entry.stale = false;

    const std::vector<Asset<Material>>& materials = renderer.sharedMaterials;
    const bool hasOneMaterial = materials.size() == 1 && materials[0];
    entry.material = hasOneMaterial ? PreparedMaterial::GetOrCreate(*materials[0]) : nullptr;

    Drawable& drawable = m_drawables[index];
    drawable.mesh = renderer.mesh.Get();
    // Makes the mesh report when its bounds change or it's destroyed.
    if (drawable.mesh) drawable.mesh->m_watched = true;
    drawable.material = entry.material.get();
    UpdateInstanceValues(index);
    drawable.castsShadows = renderer.castShadows;
    const SkinnedMeshRenderer* skin = renderer.AsSkinned();
    drawable.hasLooseBounds = skin && skin->UpdatesWhenOffScreen();
    m_instances[index].ignoresShadows = renderer.receiveShadows ? 0 : 1;
    UpdateTransform(index, anchor);
}

/// Copies the values that the shader reads for each object (see ShaderSource::instanceValues) from the
/// renderer's property block to its InstanceData. With several materials, the first one's shader counts.
void DrawWorld::UpdateInstanceValues(uint32_t index) {
    const Renderer& renderer = *m_entries[index].renderer;
    const bool hasBlock = renderer.m_block && !renderer.m_block->Empty();
    const ShaderValues* block = hasBlock ? renderer.m_block.get() : nullptr;
    m_drawables[index].block = block;

    const std::vector<Asset<Material>>& materials = renderer.sharedMaterials;
    const Shader* shader = !materials.empty() && materials[0] ? materials[0]->Shader().Get() : nullptr;
    if (!shader || shader->Source().instanceValues.empty()) return;

    // If the block's values are all copied, drawing doesn't need the block, and the object can share a draw
    // call with others. But if there are more materials, their shaders may read other values from the block.
    const bool isBlockCopied = shader->Source().WriteInstanceValues(block, m_instances[index].values);
    if (isBlockCopied && materials.size() == 1) m_drawables[index].block = nullptr;
}

/// Stores the bounds of a renderer in its block, which has a list for each axis.
void DrawWorld::SetBounds(size_t index, const Bounds& bounds) {
    Block& block = m_blocks[index / BlockSize];
    const size_t i = index % BlockSize;
    block.centre[0][i] = bounds.centre.x;
    block.centre[1][i] = bounds.centre.y;
    block.centre[2][i] = bounds.centre.z;
    block.extents[0][i] = bounds.extents.x;
    block.extents[1][i] = bounds.extents.y;
    block.extents[2][i] = bounds.extents.z;
    MarkBoxStale(index);
}

void DrawWorld::MarkBoxStale(size_t index) {
    m_blocks[index / BlockSize].box.stale = true;
    m_groups[index / BlockSize / GroupSize].stale = true;
}

/// Updates the data of an entry that depends on its anchor (the transform that it follows).
void DrawWorld::UpdateTransform(uint32_t index, const Transform& anchor) {
    Drawable& drawable = m_drawables[index];
    // The matrix is stored column by column.
    const float* m = anchor.WorldMatrix().m;
    const Four x = Load(m), y = Load(m + 4), z = Load(m + 8), position = Load(m + 12);

    // Calculate the box in world space that contains the mesh's own box.
    Bounds own = drawable.mesh ? drawable.mesh->GetBounds() : Bounds();
    // Bones may move the mesh out of its own box, so add a margin of one metre.
    if (drawable.hasLooseBounds) own.extents += Vector3::One();
    const Four centre = x * own.centre.x + y * own.centre.y + z * own.centre.z + position;
    const Four extents = Abs(x) * own.extents.x + Abs(y) * own.extents.y + Abs(z) * own.extents.z;
    SetBounds(index, {{centre[0], centre[1], centre[2]}, {extents[0], extents[1], extents[2]}});

    // A matrix with a negative determinant mirrors the mesh, which reverses the winding of its triangles.
    const float determinant = Dot(Cross({m[0], m[1], m[2]}, {m[4], m[5], m[6]}), {m[8], m[9], m[10]});
    drawable.mirrored = determinant < 0;
    WriteRows(anchor.WorldMatrix(), m_instances[index].world);
    // Only plain renderers use this value. The anchor of a skinned one can be a bone, whose layer doesn't
    // count. Nothing reports when the layer of the renderer's own object changes, so
    // VisibleSet::AddRenderers() looks it up in each frame.
    drawable.layerBit = 1u << (anchor.Owner().Layer() & 31);
}

// --- Blocks of neighbouring renderers

/// Updates the boxes around blocks of neighbouring renderers, and those around groups of blocks. Culling
/// tests these boxes first.
void DrawWorld::UpdateBoxes() {
    const size_t blocks = (m_entries.size() + BlockSize - 1) / BlockSize;
    for (size_t g = 0; g * GroupSize < blocks; ++g) {
        Box& group = m_groups[g];
        if (!group.stale) continue;
        group.stale = false;

        const size_t first = g * GroupSize, end = std::min(first + GroupSize, blocks);
        for (size_t b = first; b < end; ++b) {
            Box& box = m_blocks[b].box;
            if (box.stale) {
                // The last block may be only partly filled.
                const size_t count = std::min(BlockSize, m_entries.size() - b * BlockSize);
                UpdateBlockBox(m_blocks[b], count);
            }

            // Extend the group's box by the block's box.
            if (b == first) group = box;
            group.low = {std::min(group.low.x, box.low.x), std::min(group.low.y, box.low.y),
                         std::min(group.low.z, box.low.z)};
            group.high = {std::max(group.high.x, box.high.x), std::max(group.high.y, box.high.y),
                          std::max(group.high.z, box.high.z)};
        }
    }
}

/// Calculates the box around the first `count` renderers of a block.
void DrawWorld::UpdateBlockBox(Block& block, size_t count) {
    Box& box = block.box;
    box.stale = false;
    float* lowSides[] = {&box.low.x, &box.low.y, &box.low.z};
    float* highSides[] = {&box.high.x, &box.high.y, &box.high.z};
    for (size_t axis = 0; axis < 3; ++axis) {
        const float *centre = block.centre[axis], *extent = block.extents[axis];
        float low = centre[0] - extent[0], high = centre[0] + extent[0];

        // Handle four renderers at once, and then the rest one by one.
        size_t i = 0;
        if (count >= 4) {
            Four lows = Load(centre) - Load(extent), highs = Load(centre) + Load(extent);
            for (i = 4; i + 4 <= count; i += 4) {
                const Four fourCentres = Load(centre + i), fourExtents = Load(extent + i);
                lows = Min(fourCentres - fourExtents, lows);
                highs = Max(fourCentres + fourExtents, highs);
            }
            low = std::min({lows[0], lows[1], lows[2], lows[3]});
            high = std::max({highs[0], highs[1], highs[2], highs[3]});
        }
        for (; i < count; ++i) {
            low = std::min(low, centre[i] - extent[i]);
            high = std::max(high, centre[i] + extent[i]);
        }

        *lowSides[axis] = low;
        *highSides[axis] = high;
    }
}

/// Sorts the renderers by position, so that each Block contains neighbours. Culling can then skip a whole
/// block after a single test of the box around it. Renderers that move come last.
void DrawWorld::SortByPosition() {
    m_changesSinceSort = 0;

    // Pairs of a sort key and the renderer's old index. Neighbouring renderers mostly get similar keys.
    // Those that move get higher keys than all others, and come last.
    std::vector<std::pair<uint64_t, uint32_t>> order(m_entries.size());
    for (uint32_t i = 0; i < order.size(); ++i) {
        const Vector3 centre = BoundsAt(i).centre;
        const uint64_t cell =
            SpreadCellNumber(centre.x) | SpreadCellNumber(centre.y) << 1 | SpreadCellNumber(centre.z) << 2;
        order[i] = {static_cast<uint64_t>(m_entries[i].moves) << 32 | cell, i};
    }
    std::ranges::sort(order);

    // Move all data to the new indices.
    std::vector<Entry> oldEntries = std::move(m_entries);
    m_entries.resize(oldEntries.size());
    const std::vector<Drawable> oldDrawables = m_drawables;
    const std::vector<InstanceData> oldInstances = m_instances;
    std::vector<Bounds> bounds(order.size());
    for (uint32_t i = 0; i < order.size(); ++i) bounds[i] = BoundsAt(order[i].second);
    for (uint32_t i = 0; i < order.size(); ++i) {
        const uint32_t oldIndex = order[i].second;
        m_entries[i] = std::move(oldEntries[oldIndex]);
        m_entries[i].renderer->m_drawIndex = i;
        m_drawables[i] = oldDrawables[oldIndex];
        m_instances[i] = oldInstances[oldIndex];
        SetBounds(i, bounds[i]);
    }

    // Build the anchors' lists again, because they consist of indices.
    for (Anchor& anchor : m_anchors) anchor.first = None;
    for (uint32_t i = 0; i < m_entries.size(); ++i) {
        Entry& entry = m_entries[i];
        entry.next = None;
        if (entry.anchor != 0) entry.next = std::exchange(m_anchors[entry.anchor].first, i);
    }
}

// --- Culling

/// The planes of a frustum, stored so that four of them are tested at once.
class DrawWorld::Planes {
public:
    Planes() {}
    explicit Planes(const Frustum& frustum) : m_frustum(&frustum) {
        for (size_t i = 0; i < 8; ++i) {
            // Store the planes in two groups of four. A frustum has only six, so repeat the last one.
            const Plane& plane = frustum[std::min(i, frustum.size() - 1)];
            m_x[i / 4][i % 4] = plane.normal.x;
            m_y[i / 4][i % 4] = plane.normal.y;
            m_z[i / 4][i % 4] = plane.normal.z;
            m_distance[i / 4][i % 4] = plane.distance;
        }
    }

    /// Returns false if the box lies outside the frustum. Otherwise, sets `cut` for the planes that go
    /// through the box.
    bool Intersects(const Box& box, FourFlags (&cut)[2]) const {
        const Vector3 centre = (box.low + box.high) * 0.5f, extents = (box.high - box.low) * 0.5f;
        FourFlags outside{};
        // Compare the distance of the box's centre from each plane with how far the box reaches towards it.
        for (size_t i = 0; i < 2; ++i) {
            const Four distance = m_x[i] * centre.x + m_y[i] * centre.y + m_z[i] * centre.z + m_distance[i];
            const Four reach = Abs(m_x[i]) * extents.x + Abs(m_y[i]) * extents.y + Abs(m_z[i]) * extents.z;
            outside |= distance < -reach;
            cut[i] = distance < reach;
        }
        return !Any(outside);
    }
    /// Clears the flags of all renderers in the block that lie completely behind a plane of the frustum. Each
    /// element of `flags` is for four renderers.
    void ClearBehind(const Block& block, size_t planeIndex, std::span<FourFlags> flags) const {
        const Plane& plane = (*m_frustum)[planeIndex];
        const Vector3 n = plane.normal, absolute{std::abs(n.x), std::abs(n.y), std::abs(n.z)};
        // Compare the distance of each box's centre from the plane with how far the box reaches towards it.
        for (size_t i = 0; i < flags.size(); ++i) {
            const auto loadFour = [i](const float* numbers) { return Load(numbers + i * 4); };
            const Four distance = loadFour(block.centre[0]) * n.x + loadFour(block.centre[1]) * n.y +
                                  loadFour(block.centre[2]) * n.z + plane.distance;
            const Four reach = loadFour(block.extents[0]) * absolute.x +
                               loadFour(block.extents[1]) * absolute.y +
                               loadFour(block.extents[2]) * absolute.z;
            flags[i] &= distance >= -reach;
        }
    }

private:
    const Frustum* m_frustum;
    // The planes' normals and distances.
    Four m_x[2], m_y[2], m_z[2], m_distance[2];
};

std::span<DrawWorld::VisibleRenderer> DrawWorld::FindVisible(std::span<const Frustum> frustums,
                                                             const Plane& front,
                                                             std::vector<VisibleRenderer>& storage) const {
    // Make room for one element more than there are renderers: FindInBlock() writes every renderer to the
    // next free element, and reuses the element if the renderer is invisible.
    if (storage.size() <= m_entries.size()) storage.resize(m_entries.size() + m_entries.size() / 4 + 1);
    VisibleRenderer* next = storage.data();

    Planes planes[MostViews];
    std::ranges::transform(frustums, planes, [](const Frustum& frustum) { return Planes(frustum); });
    const std::span<const Planes> views{planes, frustums.size()};

    const size_t blocks = (m_entries.size() + BlockSize - 1) / BlockSize;
    for (size_t g = 0; g * GroupSize < blocks; ++g) {
        // Skip the whole group of blocks if no view sees the box around it.
        FourFlags unusedCuts[2];
        const auto seesGroup = [&](const Planes& view) { return view.Intersects(m_groups[g], unusedCuts); };
        if (std::ranges::none_of(views, seesGroup)) continue;

        const size_t end = std::min((g + 1) * GroupSize, blocks);
        for (size_t b = g * GroupSize; b < end; ++b) next = FindInBlock(b, views, front, next);
    }
    return {storage.data(), next};
}

/// Writes the visible renderers of a block to `next`, and returns the end of what it has written. `number`:
/// the block's index.
DrawWorld::VisibleRenderer* DrawWorld::FindInBlock(size_t number, std::span<const Planes> views,
                                                   const Plane& front, VisibleRenderer* next) const {
    constexpr size_t Fours = BlockSize / 4;
    const Block& block = m_blocks[number];

    // Find out for each renderer of the block which views see it (a bit for each view).
    FourFlags seenBy[Fours] = {};
    bool isBlockVisible = false;
    for (size_t v = 0; v < views.size(); ++v) {
        FourFlags cutsBox[2];  // for each plane of the view, whether it goes through the block's box
        if (!views[v].Intersects(block.box, cutsBox)) continue;
        isBlockVisible = true;

        // Set the view's bit for all renderers of the block, and clear it for those behind one of its planes.
        // Skip planes that don't go through the block's box, because all of its objects are in front of them.
        FourFlags seenByView[Fours];
        std::ranges::fill(seenByView, FourFlags{} + (1 << v));
        for (size_t i = 0; i < std::tuple_size_v<Frustum>; ++i) {
            if (cutsBox[i / 4][i % 4]) views[v].ClearBehind(block, i, seenByView);
        }
        for (size_t i = 0; i < Fours; ++i) seenBy[i] |= seenByView[i];
    }
    if (!isBlockVisible) return next;

    Four distances[Fours];
    for (size_t i = 0; i < Fours; ++i) {
        const auto loadFour = [i](const float* numbers) { return Load(numbers + i * 4); };
        distances[i] = loadFour(block.centre[0]) * front.normal.x +
                       loadFour(block.centre[1]) * front.normal.y +
                       loadFour(block.centre[2]) * front.normal.z + front.distance;
    }

    // Write every renderer, but keep only the visible ones: the next renderer overwrites an invisible one.
    const size_t first = number * BlockSize, count = std::min(BlockSize, m_entries.size() - first);
    for (size_t i = 0; i < count; ++i) {
        *next = {static_cast<uint32_t>(first + i), static_cast<uint32_t>(seenBy[i / 4][i % 4]),
                 distances[i / 4][i % 4]};
        next += next->views != 0 ? 1 : 0;
    }
    return next;
}

}  // namespace engine
