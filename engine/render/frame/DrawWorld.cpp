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

}  // namespace

DrawWorld& DrawWorld::Get() {
    static DrawWorld& world = *new DrawWorld;
    return world;
}

void WriteRows(const Matrix& matrix, float* rows) {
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
    if (renderer.m_place != UINT32_MAX) return;
    renderer.m_place = static_cast<uint32_t>(m_entries.size());
    m_entries.push_back({.renderer = &renderer, .next = None, .stale = true});
    m_drawables.push_back({.skinned = renderer.AsSkinned() != nullptr});
    m_instances.emplace_back();
    const size_t blocks = (m_entries.size() + BlockSize - 1) / BlockSize;
    if (blocks > m_blocks.size()) m_blocks.resize(blocks);
    m_groups.resize((m_blocks.size() + GroupSize - 1) / GroupSize);
    m_someStale = true;
    ++m_changes;
    if (m_following) TrackAnchor(renderer.m_place);
}

void DrawWorld::Remove(Renderer& renderer) {
    const size_t place = renderer.m_place;
    if (place >= m_entries.size()) return;
    UntrackAnchor(renderer.m_place);
    const size_t last = m_entries.size() - 1;
    if (place != last) {
        uint32_t* link = &m_anchors[m_entries[last].anchor].first;
        while (*link != last && *link != None) link = &m_entries[*link].next;
        if (*link == last) *link = renderer.m_place;
    }
    m_entries[place] = std::move(m_entries[last]);
    m_entries[place].renderer->m_place = static_cast<uint32_t>(place);
    m_drawables[place] = m_drawables[last];
    m_instances[place] = m_instances[last];
    SetBounds(place, BoundsAt(last));
    MarkBoxStale(last);
    m_entries.pop_back();
    m_drawables.pop_back();
    m_instances.pop_back();
    renderer.m_place = UINT32_MAX;
    ++m_changes;
}

void DrawWorld::OnRendererChanged(const Renderer& renderer) {
    if (renderer.m_place >= m_entries.size()) return;
    m_entries[renderer.m_place].stale = m_someStale = true;
}

void DrawWorld::OnPropertyBlockChanged(const Renderer& renderer) {
    if (renderer.m_place < m_entries.size() && !m_entries[renderer.m_place].stale)
        UpdateInstanceValues(renderer.m_place);
}

void DrawWorld::OnShaderChanged(const Material& material) {
    for (Entry& entry : m_entries) {
        const std::vector<Asset<Material>>& materials = entry.renderer->sharedMaterials;
        if (materials.empty() || materials[0].Get() != &material) continue;
        entry.stale = m_someStale = true;
    }
}

void DrawWorld::OnBoundsChanged(const Mesh& mesh) {
    for (size_t i = 0; i < m_drawables.size(); ++i) {
        if (m_drawables[i].mesh == &mesh) m_entries[i].stale = m_someStale = true;
    }
}

void DrawWorld::OnMeshDestroyed(const Mesh& mesh) {
    OnBoundsChanged(mesh);
    for (Drawable& drawable : m_drawables) {
        if (drawable.mesh == &mesh) drawable.mesh = nullptr;
    }
}

// --- Moving renderers

void DrawWorld::TrackAnchor(uint32_t place) {
    Entry& entry = m_entries[place];
    Transform& anchor = entry.renderer->Anchor();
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
    entry.anchor = number;
    entry.next = std::exchange(m_anchors[number].first, place);
}

void DrawWorld::UntrackAnchor(uint32_t place) {
    Entry& entry = m_entries[place];
    if (entry.anchor == 0) return;
    Anchor& anchor = m_anchors[entry.anchor];
    uint32_t* link = &anchor.first;
    while (*link != place) link = &m_entries[*link].next;
    *link = entry.next;
    if (anchor.first == None) {
        if (anchor.transform) MoveTracker::TrackForDrawing(*anchor.transform, 0);
        m_freeAnchors.push_back(entry.anchor);
    }
    entry.anchor = 0;
    entry.next = None;
}

void DrawWorld::UpdateRenderers() {
    if (!m_following) {
        m_following = true;
        for (uint32_t place = 0; place < m_entries.size(); ++place) TrackAnchor(place);
    }
    std::vector<uint32_t>& moved = MoveTracker::MovedForDrawing();
    for (const uint32_t number : moved) {
        Transform* anchor = m_anchors[number].transform.Get();
        for (uint32_t place = m_anchors[number].first; place != None;) {
            Entry& entry = m_entries[place];
            const uint32_t next = entry.next;
            if (entry.stale || !anchor) {
                // If the anchor was destroyed, Update() makes the renderer follow its own object instead.
                Update(place);
            } else {
                m_changes += entry.moves ? 0 : 1;
                entry.moves = true;
                UpdateTransform(place, *anchor);
            }
            place = next;
        }
    }
    moved.clear();
    if (m_someStale) {
        m_someStale = false;
        for (uint32_t place = 0; place < m_entries.size(); ++place) {
            if (m_entries[place].stale) Update(place);
        }
    }
    if (m_changes > 64 + m_entries.size() / 4) SortByPosition();
    UpdateBoxes();
}

void DrawWorld::StopTracking() {
    if (!m_following) return;
    m_following = false;
    for (uint32_t place = 0; place < m_entries.size(); ++place) {
        UntrackAnchor(place);
        m_entries[place].stale = m_someStale = true;
    }
    MoveTracker::MovedForDrawing().clear();
}

void DrawWorld::Update(uint32_t place) {
    Entry& entry = m_entries[place];
    Renderer& renderer = *entry.renderer;
    Transform& anchor = renderer.Anchor();
    if (m_anchors[entry.anchor].transform != &anchor) {
        UntrackAnchor(place);
        TrackAnchor(place);
    }
    entry.stale = false;
    const std::vector<Asset<Material>>& materials = renderer.sharedMaterials;
    entry.material =
        materials.size() == 1 && materials[0] ? PreparedMaterial::GetOrCreate(*materials[0]) : nullptr;
    Drawable& drawable = m_drawables[place];
    drawable.mesh = renderer.mesh.Get();
    if (drawable.mesh) drawable.mesh->m_watched = true;
    drawable.material = entry.material.get();
    UpdateInstanceValues(place);
    drawable.castsShadows = renderer.castShadows;
    const SkinnedMeshRenderer* skin = renderer.AsSkinned();
    drawable.hasLooseBounds = skin && skin->UpdatesWhenOffScreen();
    m_instances[place].unshaded = renderer.receiveShadows ? 0 : 1;
    UpdateTransform(place, anchor);
}

/// Copies the values that the shader reads for each object (see ShaderSource::instanceValues) from the
/// renderer's property block to its InstanceData. With several materials, the first one's shader counts.
void DrawWorld::UpdateInstanceValues(uint32_t place) {
    const Renderer& renderer = *m_entries[place].renderer;
    const ShaderValues* block =
        renderer.m_block && !renderer.m_block->Empty() ? renderer.m_block.get() : nullptr;
    const std::vector<Asset<Material>>& materials = renderer.sharedMaterials;
    const Shader* shader = !materials.empty() && materials[0] ? materials[0]->Shader().Get() : nullptr;
    const bool saysAll = shader && !shader->Source().instanceValues.empty() &&
                         shader->Source().WriteInstanceValues(block, m_instances[place].values) &&
                         materials.size() == 1;
    m_drawables[place].block = saysAll ? nullptr : block;
}

void DrawWorld::SetBounds(size_t place, const Bounds& bounds) {
    Block& block = m_blocks[place / BlockSize];
    const size_t i = place % BlockSize;
    block.centre[0][i] = bounds.centre.x;
    block.centre[1][i] = bounds.centre.y;
    block.centre[2][i] = bounds.centre.z;
    block.extents[0][i] = bounds.extents.x;
    block.extents[1][i] = bounds.extents.y;
    block.extents[2][i] = bounds.extents.z;
    MarkBoxStale(place);
}

void DrawWorld::MarkBoxStale(size_t place) {
    m_blocks[place / BlockSize].box.stale = true;
    m_groups[place / BlockSize / GroupSize].stale = true;
}

void DrawWorld::UpdateTransform(uint32_t place, const Transform& anchor) {
    Drawable& drawable = m_drawables[place];
    const float* m = anchor.WorldMatrix().m;
    const Four x = Load(m), y = Load(m + 4), z = Load(m + 8), position = Load(m + 12);
    Bounds own = drawable.mesh ? drawable.mesh->GetBounds() : Bounds();
    if (drawable.hasLooseBounds) own.extents += Vector3::One();
    const Four centre = x * own.centre.x + y * own.centre.y + z * own.centre.z + position;
    const Four extents = Abs(x) * own.extents.x + Abs(y) * own.extents.y + Abs(z) * own.extents.z;
    SetBounds(place, {{centre[0], centre[1], centre[2]}, {extents[0], extents[1], extents[2]}});
    drawable.mirrored = Dot(Cross({m[0], m[1], m[2]}, {m[4], m[5], m[6]}), {m[8], m[9], m[10]}) < 0;
    WriteRows(anchor.WorldMatrix(), m_instances[place].world);
    // Only plain renderers use this value. A skinned renderer's anchor can be a bone, and nothing reports
    // when the layer of the renderer's own object changes. VisibleSet::AddRenderers() reads that layer
    // itself.
    drawable.layerBit = 1u << (anchor.Owner().Layer() & 31);
}

// --- Blocks of neighbouring renderers

void DrawWorld::UpdateBoxes() {
    const size_t blocks = (m_entries.size() + BlockSize - 1) / BlockSize;
    for (size_t g = 0; g * GroupSize < blocks; ++g) {
        Box& group = m_groups[g];
        if (!group.stale) continue;
        group.stale = false;
        const size_t first = g * GroupSize, end = std::min(first + GroupSize, blocks);
        for (size_t b = first; b < end; ++b) {
            Box& box = m_blocks[b].box;
            if (box.stale) UpdateBlockBox(m_blocks[b], std::min(BlockSize, m_entries.size() - b * BlockSize));
            if (b == first) group = box;
            group.low = {std::min(group.low.x, box.low.x), std::min(group.low.y, box.low.y),
                         std::min(group.low.z, box.low.z)};
            group.high = {std::max(group.high.x, box.high.x), std::max(group.high.y, box.high.y),
                          std::max(group.high.z, box.high.z)};
        }
    }
}

void DrawWorld::UpdateBlockBox(Block& block, size_t count) {
    Box& box = block.box;
    box.stale = false;
    float* sides[] = {&box.low.x, &box.low.y, &box.low.z, &box.high.x, &box.high.y, &box.high.z};
    for (size_t axis = 0; axis < 3; ++axis) {
        const float *centre = block.centre[axis], *extent = block.extents[axis];
        float low = centre[0] - extent[0], high = centre[0] + extent[0];
        size_t i = 0;
        if (count >= 4) {
            Four lows = Load(centre) - Load(extent), highs = Load(centre) + Load(extent);
            for (i = 4; i + 4 <= count; i += 4) {
                const Four middle = Load(centre + i), reach = Load(extent + i);
                lows = Min(middle - reach, lows);
                highs = Max(middle + reach, highs);
            }
            low = std::min({lows[0], lows[1], lows[2], lows[3]});
            high = std::max({highs[0], highs[1], highs[2], highs[3]});
        }
        for (; i < count; ++i) {
            low = std::min(low, centre[i] - extent[i]);
            high = std::max(high, centre[i] + extent[i]);
        }
        *sides[axis] = low;
        *sides[axis + 3] = high;
    }
}

void DrawWorld::SortByPosition() {
    m_changes = 0;
    const auto spread = [](float metres) {
        // Divide the axis into cells of 4 m, and calculate the cell's number, which has ten bits. Then insert
        // two free bits after each bit, for the other axes (Morton order).
        auto bits = static_cast<uint32_t>(std::clamp(metres / 4 + 512, 0.0f, 1023.0f));
        bits = (bits | bits << 16) & 0x030000ff;
        bits = (bits | bits << 8) & 0x0300f00f;
        bits = (bits | bits << 4) & 0x030c30c3;
        return (bits | bits << 2) & 0x09249249;
    };
    std::vector<std::pair<uint64_t, uint32_t>> order(m_entries.size());
    for (uint32_t i = 0; i < order.size(); ++i) {
        const Vector3 centre = BoundsAt(i).centre;
        const uint64_t cell = spread(centre.x) | spread(centre.y) << 1 | spread(centre.z) << 2;
        order[i] = {static_cast<uint64_t>(m_entries[i].moves) << 32 | cell, i};
    }
    std::ranges::sort(order);
    std::vector<Entry> entries = std::move(m_entries);
    m_entries.resize(entries.size());
    const std::vector<Drawable> drawable = m_drawables;
    const std::vector<InstanceData> instances = m_instances;
    std::vector<Bounds> bounds(order.size());
    for (uint32_t i = 0; i < order.size(); ++i) bounds[i] = BoundsAt(order[i].second);
    for (uint32_t i = 0; i < order.size(); ++i) {
        m_entries[i] = std::move(entries[order[i].second]);
        m_entries[i].renderer->m_place = i;
        m_drawables[i] = drawable[order[i].second];
        m_instances[i] = instances[order[i].second];
        SetBounds(i, bounds[i]);
    }
    for (Anchor& anchor : m_anchors) anchor.first = None;
    for (uint32_t i = 0; i < m_entries.size(); ++i) {
        m_entries[i].next =
            m_entries[i].anchor == 0 ? None : std::exchange(m_anchors[m_entries[i].anchor].first, i);
    }
}

// --- Culling

/// The planes of a frustum, stored so that four of them are tested at once.
class DrawWorld::Planes {
public:
    Planes() {}
    explicit Planes(const Frustum& frustum) : m_frustum(&frustum) {
        for (size_t i = 0; i < 8; ++i) {
            // There is room for eight planes, but a frustum has six: repeat the last one.
            const Plane& plane = frustum[std::min(i, frustum.size() - 1)];
            m_x[i / 4][i % 4] = plane.normal.x;
            m_y[i / 4][i % 4] = plane.normal.y;
            m_z[i / 4][i % 4] = plane.normal.z;
            m_distance[i / 4][i % 4] = plane.distance;
        }
    }

    /// Returns false if the box lies outside the frustum. Sets `cut` for the planes that go through the box.
    bool Intersects(const Box& box, FourFlags (&cut)[2]) const {
        const Vector3 centre = (box.low + box.high) * 0.5f, extents = (box.high - box.low) * 0.5f;
        FourFlags outside{};
        for (size_t i = 0; i < 2; ++i) {
            const Four distance = m_x[i] * centre.x + m_y[i] * centre.y + m_z[i] * centre.z + m_distance[i];
            const Four reach = Abs(m_x[i]) * extents.x + Abs(m_y[i]) * extents.y + Abs(m_z[i]) * extents.z;
            outside |= distance < -reach;
            cut[i] = distance < reach;
        }
        return !Any(outside);
    }
    /// Clears the flags in `in` of all renderers in the block that lie completely behind plane `number`.
    void ClearBehind(const Block& block, size_t number, std::span<FourFlags> in) const {
        const Plane& plane = (*m_frustum)[number];
        const Vector3 n = plane.normal, size{std::abs(n.x), std::abs(n.y), std::abs(n.z)};
        for (size_t i = 0; i < in.size(); ++i) {
            const auto four = [i](const float* numbers) { return Load(numbers + i * 4); };
            const Four distance = four(block.centre[0]) * n.x + four(block.centre[1]) * n.y +
                                  four(block.centre[2]) * n.z + plane.distance;
            const Four reach = four(block.extents[0]) * size.x + four(block.extents[1]) * size.y +
                               four(block.extents[2]) * size.z;
            in[i] &= distance >= -reach;
        }
    }

private:
    const Frustum* m_frustum;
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
        FourFlags cut[2];
        const auto inSight = [&](const Planes& view) { return view.Intersects(m_groups[g], cut); };
        if (std::ranges::none_of(views, inSight)) continue;
        const size_t end = std::min((g + 1) * GroupSize, blocks);
        for (size_t b = g * GroupSize; b < end; ++b) next = FindInBlock(b, views, front, next);
    }
    return {storage.data(), next};
}

DrawWorld::VisibleRenderer* DrawWorld::FindInBlock(size_t number, std::span<const Planes> views,
                                                   const Plane& front, VisibleRenderer* next) const {
    constexpr size_t Fours = BlockSize / 4;
    const Block& block = m_blocks[number];
    FourFlags bits[Fours] = {};
    bool some = false;
    for (size_t v = 0; v < views.size(); ++v) {
        FourFlags cut[2];
        if (!views[v].Intersects(block.box, cut)) continue;
        some = true;
        FourFlags in[Fours];
        std::ranges::fill(in, FourFlags{} + (1 << v));
        // Skip planes that don't go through the block's box, because all of its objects are in front of them.
        for (size_t i = 0; i < std::tuple_size_v<Frustum>; ++i) {
            if (cut[i / 4][i % 4]) views[v].ClearBehind(block, i, in);
        }
        for (size_t i = 0; i < Fours; ++i) bits[i] |= in[i];
    }
    if (!some) return next;
    Four distances[Fours];
    for (size_t i = 0; i < Fours; ++i) {
        const auto four = [i](const float* numbers) { return Load(numbers + i * 4); };
        distances[i] = four(block.centre[0]) * front.normal.x + four(block.centre[1]) * front.normal.y +
                       four(block.centre[2]) * front.normal.z + front.distance;
    }
    const size_t first = number * BlockSize, count = std::min(BlockSize, m_entries.size() - first);
    for (size_t i = 0; i < count; ++i) {
        *next = {static_cast<uint32_t>(first + i), static_cast<uint32_t>(bits[i / 4][i % 4]),
                 distances[i / 4][i % 4]};
        next += next->views != 0;
    }
    return next;
}

}  // namespace engine
