#include "engine/render/frame/DrawWorld.h"

#include <algorithm>
#include <cmath>

#include "engine/render/Renderer.h"

namespace engine {

DrawWorld& DrawWorld::Get() {
    static DrawWorld& world = *new DrawWorld;
    return world;
}

void WriteRows(const Matrix& matrix, float* rows) {
    for (int row = 0; row < 3; ++row) {
        for (int column = 0; column < 4; ++column) rows[row * 4 + column] = matrix.m[column * 4 + row];
    }
}

// --- The table

void DrawWorld::Add(Renderer& renderer) {
    if (renderer.m_place != UINT32_MAX) return;
    renderer.m_place = static_cast<uint32_t>(m_entries.size());
    m_entries.push_back({&renderer, &renderer.Owner(), nullptr, renderer.AsSkinned(), 0, None, true, false, false});
    m_instances.emplace_back();
    const size_t blocks = (m_entries.size() + BlockSize - 1) / BlockSize;
    if (blocks > m_blocks.size()) m_blocks.resize(blocks);
    for (std::vector<float>& axis : m_bounds) axis.resize(blocks * BlockSize);
    m_someStale = true;
    ++m_changes;
    if (m_following) Follow(renderer.m_place);
}

void DrawWorld::Remove(Renderer& renderer) {
    const size_t place = renderer.m_place;
    if (place >= m_entries.size()) return;
    Leave(renderer.m_place);
    const size_t last = m_entries.size() - 1;
    if (place != last) {
        uint32_t* link = &m_anchors[m_entries[last].anchor].first;
        while (*link != last && *link != None) link = &m_entries[*link].next;
        if (*link == last) *link = renderer.m_place;
    }
    m_entries[place] = m_entries[last];
    m_entries[place].renderer->m_place = static_cast<uint32_t>(place);
    m_instances[place] = m_instances[last];
    for (std::vector<float>& axis : m_bounds) axis[place] = axis[last];
    m_blocks[place / BlockSize].stale = m_blocks[last / BlockSize].stale = true;
    m_entries.pop_back();
    m_instances.pop_back();
    renderer.m_place = UINT32_MAX;
    ++m_changes;
}

void DrawWorld::NoteChange(const Renderer& renderer) {
    if (renderer.m_place >= m_entries.size()) return;
    m_entries[renderer.m_place].stale = m_someStale = true;
}

void DrawWorld::NoteBounds(const Mesh& mesh) {
    for (Entry& entry : m_entries) {
        if (entry.mesh == &mesh) entry.stale = m_someStale = true;
    }
}

void DrawWorld::NoteEnd(const Mesh& mesh) {
    for (Entry& entry : m_entries) {
        if (entry.mesh != &mesh) continue;
        entry.mesh = nullptr;
        entry.stale = m_someStale = true;
    }
}

// --- Who moved

void DrawWorld::Follow(uint32_t place) {
    Entry& entry = m_entries[place];
    Transform& anchor = entry.renderer->Anchor();
    uint32_t number = anchor.ReportNumber();
    if (number == 0) {
        if (m_freeAnchors.empty()) {
            m_freeAnchors.push_back(static_cast<uint32_t>(m_anchors.size()));
            m_anchors.emplace_back();
        }
        number = m_freeAnchors.back();
        m_freeAnchors.pop_back();
        m_anchors[number] = {&anchor, None};
        anchor.ReportMovesAs(number);
    }
    entry.anchor = number;
    entry.next = std::exchange(m_anchors[number].first, place);
}

void DrawWorld::Leave(uint32_t place) {
    Entry& entry = m_entries[place];
    if (entry.anchor == 0) return;
    Anchor& anchor = m_anchors[entry.anchor];
    uint32_t* link = &anchor.first;
    while (*link != place) link = &m_entries[*link].next;
    *link = entry.next;
    if (anchor.first == None) {
        if (anchor.transform) anchor.transform->ReportMovesAs(0);
        m_freeAnchors.push_back(entry.anchor);
    }
    entry.anchor = 0;
    entry.next = None;
}

void DrawWorld::Refresh() {
    if (!m_following) {
        m_following = true;
        for (uint32_t place = 0; place < m_entries.size(); ++place) Follow(place);
    }
    std::vector<uint32_t>& moved = Transform::MovedNumbers();
    for (const uint32_t number : moved) {
        Transform* anchor = m_anchors[number].transform.Get();
        for (uint32_t place = m_anchors[number].first; place != None;) {
            Entry& entry = m_entries[place];
            const uint32_t next = entry.next;
            if (entry.stale || !anchor) {
                // When the anchor is gone, the renderer follows its own object.
                Update(place);
            } else {
                m_changes += entry.moves ? 0 : 1;
                entry.moves = true;
                UpdatePlace(place, *anchor);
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
    if (m_changes > 64 + m_entries.size() / 4) Sort();
    UpdateBlocks();
}

void DrawWorld::Rest() {
    if (!m_following) return;
    m_following = false;
    for (uint32_t place = 0; place < m_entries.size(); ++place) {
        Leave(place);
        m_entries[place].stale = m_someStale = true;
    }
    Transform::MovedNumbers().clear();
}

void DrawWorld::Update(uint32_t place) {
    Entry& entry = m_entries[place];
    Transform& anchor = entry.renderer->Anchor();
    if (m_anchors[entry.anchor].transform != &anchor) {
        Leave(place);
        Follow(place);
    }
    entry.mesh = entry.renderer->Mesh().Get();
    if (entry.mesh) entry.mesh->watched = true;
    entry.stale = false;
    UpdatePlace(place, anchor);
}

void DrawWorld::UpdatePlace(uint32_t place, Transform& anchor) {
    Entry& entry = m_entries[place];
    const Matrix& world = anchor.WorldMatrix();
    const Bounds bounds = entry.mesh ? entry.mesh->GetBounds().Moved(world) : Bounds{world.Position(), {}};
    const float numbers[] = {bounds.centre.x,  bounds.centre.y,  bounds.centre.z,
                             bounds.extents.x, bounds.extents.y, bounds.extents.z};
    for (size_t axis = 0; axis < 6; ++axis) m_bounds[axis][place] = numbers[axis];
    const float* m = world.m;
    entry.mirrored = Dot(Cross({m[0], m[1], m[2]}, {m[4], m[5], m[6]}), {m[8], m[9], m[10]}) < 0;
    // A skinned renderer's own object may stand elsewhere than the bone that it follows.
    WriteRows(entry.skinned ? entry.owner->Transform().WorldMatrix() : world, m_instances[place].world);
    m_blocks[place / BlockSize].stale = true;
}

// --- Neighbours

void DrawWorld::UpdateBlocks() {
    for (size_t b = 0; b * BlockSize < m_entries.size(); ++b) {
        Block& block = m_blocks[b];
        if (!block.stale) continue;
        block.stale = false;
        const size_t first = b * BlockSize, end = std::min(first + BlockSize, m_entries.size());
        float* sides[] = {&block.low.x, &block.low.y, &block.low.z, &block.high.x, &block.high.y, &block.high.z};
        for (size_t axis = 0; axis < 3; ++axis) {
            const float *centre = m_bounds[axis].data(), *extent = m_bounds[axis + 3].data();
            float low = centre[first] - extent[first], high = centre[first] + extent[first];
            for (size_t i = first + 1; i < end; ++i) {
                low = std::min(low, centre[i] - extent[i]);
                high = std::max(high, centre[i] + extent[i]);
            }
            *sides[axis] = low;
            *sides[axis + 3] = high;
        }
    }
}

void DrawWorld::Sort() {
    m_changes = 0;
    const auto spread = [](float metres) {
        // Ten bits of a cell of four metres, two gaps after each.
        auto bits = static_cast<uint32_t>(std::clamp(metres / 4 + 512, 0.0f, 1023.0f));
        bits = (bits | bits << 16) & 0x030000ff;
        bits = (bits | bits << 8) & 0x0300f00f;
        bits = (bits | bits << 4) & 0x030c30c3;
        return (bits | bits << 2) & 0x09249249;
    };
    std::vector<std::pair<uint64_t, uint32_t>> order(m_entries.size());
    for (uint32_t i = 0; i < order.size(); ++i) {
        const uint64_t cell = spread(m_bounds[0][i]) | spread(m_bounds[1][i]) << 1 | spread(m_bounds[2][i]) << 2;
        order[i] = {static_cast<uint64_t>(m_entries[i].moves) << 32 | cell, i};
    }
    std::ranges::sort(order);
    const std::vector<Entry> entries = m_entries;
    const std::vector<InstanceData> instances = m_instances;
    const std::array<std::vector<float>, 6> bounds = m_bounds;
    for (uint32_t i = 0; i < order.size(); ++i) {
        m_entries[i] = entries[order[i].second];
        m_entries[i].renderer->m_place = i;
        m_instances[i] = instances[order[i].second];
        for (size_t axis = 0; axis < 6; ++axis) m_bounds[axis][i] = bounds[axis][order[i].second];
    }
    for (Anchor& anchor : m_anchors) anchor.first = None;
    for (uint32_t i = 0; i < m_entries.size(); ++i) {
        m_entries[i].next = m_entries[i].anchor == 0 ? None : std::exchange(m_anchors[m_entries[i].anchor].first, i);
    }
    for (Block& block : m_blocks) block.stale = true;
}

// --- Who is in view

namespace {

/// Four numbers at once.
using Four = float __attribute__((vector_size(16)));
using FourFlags = int32_t __attribute__((vector_size(16)));

Four Load(const float* from) {
    Four four;
    __builtin_memcpy(&four, from, sizeof four);
    return four;
}

enum class Sight { None, Some, All };

Sight LookAt(Vector3 low, Vector3 high, const Frustum& frustum) {
    Sight sight = Sight::All;
    for (const Plane& plane : frustum) {
        const Vector3 n = plane.normal;
        const Vector3 inner{n.x > 0 ? high.x : low.x, n.y > 0 ? high.y : low.y, n.z > 0 ? high.z : low.z};
        if (plane.DistanceTo(inner) < 0) return Sight::None;
        const Vector3 outer{n.x > 0 ? low.x : high.x, n.y > 0 ? low.y : high.y, n.z > 0 ? low.z : high.z};
        if (plane.DistanceTo(outer) < 0) sight = Sight::Some;
    }
    return sight;
}

}  // namespace

void DrawWorld::FindVisible(std::span<const Frustum> views, std::vector<Seen>& seen) const {
    seen.clear();
    uint32_t bits[BlockSize];
    for (size_t b = 0; b * BlockSize < m_entries.size(); ++b) {
        const size_t first = b * BlockSize, count = std::min(BlockSize, m_entries.size() - first);
        uint32_t whole = 0;
        bool some = false;
        std::fill_n(bits, BlockSize, 0);
        for (size_t v = 0; v < views.size(); ++v) {
            const Sight sight = LookAt(m_blocks[b].low, m_blocks[b].high, views[v]);
            if (sight == Sight::All) whole |= 1u << v;
            if (sight != Sight::Some) continue;
            some = true;
            for (size_t i = 0; i < count; i += 4) {
                const auto at = [&](size_t axis) { return Load(m_bounds[axis].data() + first + i); };
                const Four x = at(0), y = at(1), z = at(2), wide = at(3), high = at(4), deep = at(5);
                FourFlags in = {-1, -1, -1, -1};
                for (const Plane& plane : views[v]) {
                    const Vector3 n = plane.normal;
                    const Four reach = x * n.x + y * n.y + z * n.z + plane.distance + wide * std::abs(n.x) +
                                       high * std::abs(n.y) + deep * std::abs(n.z);
                    in &= reach >= 0;
                }
                for (size_t k = 0; k < 4; ++k) bits[i + k] |= static_cast<uint32_t>(in[k]) & 1u << v;
            }
        }
        if (!some && whole == 0) continue;
        for (size_t i = 0; i < count; ++i) {
            if (const uint32_t all = bits[i] | whole) seen.push_back({static_cast<uint32_t>(first + i), all});
        }
    }
}

}  // namespace engine
