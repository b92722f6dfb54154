#include "engine/scene/Transform.h"

#include <sys/mman.h>

#include <algorithm>
#include <bit>
#include <cstdlib>
#include <new>
#include <unordered_map>

#include "engine/base/Text.h"
#include "engine/scene/MoveTracker.h"
#include "engine/scene/SceneObject.h"

namespace engine {

// --- TransformList

/// Index of a list's transforms by name. `count`: number of transforms with the name. `first`: the first of
/// them; null if FirstNamed() has to search for it.
struct TransformList::Names {
    struct Entry {
        Transform* first = nullptr;
        uint32_t count = 0;
    };
    std::unordered_map<std::string, Entry, TextHash, std::equal_to<>> entries;

    void Add(Transform& transform, bool isLast) {
        Entry& entry = entries[transform.Owner().Name()];
        if (entry.count++ == 0)
            entry.first = &transform;
        else if (!isLast)
            entry.first = nullptr;
    }
    void Remove(Transform& transform) {
        const auto found = entries.find(transform.Owner().Name());
        if (--found->second.count == 0)
            entries.erase(found);
        else if (found->second.first == &transform)
            found->second.first = nullptr;
    }
};

TransformList::List::List() = default;
TransformList::List::~List() = default;

Transform* TransformList::FirstNamed(std::string_view name) const {
    constexpr size_t Few = 32;
    if (!m_list) return nullptr;
    const auto search = [&]() -> Transform* {
        for (size_t i = m_list->first; i < m_list->places.size(); ++i) {
            Transform* place = m_list->places[i];
            if (place && place->Owner().Name() == name) return place;
        }
        return nullptr;
    };
    if (m_list->count <= Few) return search();
    if (!m_list->names) {
        m_list->names = std::make_unique<Names>();
        Each([&](Transform& transform) { m_list->names->Add(transform, true); });
    }
    const auto found = m_list->names->entries.find(name);
    if (found == m_list->names->entries.end()) return nullptr;
    if (!found->second.first) found->second.first = search();
    return found->second.first;
}

Transform* TransformList::NextNamed(const Transform& transform) const {
    const std::string& name = transform.Owner().Name();
    if (m_list->names && m_list->names->entries.find(name)->second.count == 1) return nullptr;
    for (size_t i = transform.m_place + 1; i < m_list->places.size(); ++i) {
        Transform* place = m_list->places[i];
        if (place && place->Owner().Name() == name) return place;
    }
    return nullptr;
}

void TransformList::RemoveName(Transform& transform) {
    if (m_list->names) m_list->names->Remove(transform);
}
void TransformList::AddName(Transform& transform) {
    if (m_list->names) m_list->names->Add(transform, false);
}

Transform* TransformList::At(size_t index) const {
    if (index >= Count()) return nullptr;
    if (m_list->count != m_list->places.size() - m_list->first) RemoveHoles();
    return m_list->places[m_list->first + index];
}

void TransformList::Link(Transform& transform) {
    transform.m_previousLink = nullptr;
    transform.m_nextLink = m_any;
    if (m_any) m_any->m_previousLink = &transform;
    m_any = &transform;
}

void TransformList::Unlink(Transform& transform) {
    Transform *before = transform.m_previousLink, *beside = transform.m_nextLink;
    (before ? before->m_nextLink : m_any) = beside;
    if (beside) beside->m_previousLink = before;
}

void TransformList::Add(Transform* transform) {
    Link(*transform);
    if (!m_list) m_list = std::make_unique<List>();
    transform->m_place = static_cast<uint32_t>(m_list->places.size());
    m_list->places.push_back(transform);
    ++m_list->count;
    if (m_list->names) m_list->names->Add(*transform, true);
}

void TransformList::Insert(Transform* transform, size_t index) {
    Add(transform);
    RemoveName(*transform);
    AddName(*transform);
    RemoveHoles();
    std::vector<Transform*>& places = m_list->places;
    if (index >= places.size()) return;
    std::rotate(places.begin() + static_cast<ptrdiff_t>(index), places.end() - 1, places.end());
    for (size_t i = index; i < places.size(); ++i) places[i]->m_place = static_cast<uint32_t>(i);
}

void TransformList::Remove(Transform* transform) {
    Unlink(*transform);
    RemoveName(*transform);
    auto& [places, first, count, names] = *m_list;
    places[transform->m_place] = nullptr;
    --count;
    while (first < places.size() && !places[first]) ++first;
    while (places.size() > first && !places.back()) places.pop_back();
    if (count > 0) return;
    places.clear();
    first = 0;
}

size_t TransformList::IndexOf(const Transform* transform) const {
    RemoveHoles();
    return transform->m_place;
}

void TransformList::RemoveHoles() const {
    m_list->first = 0;
    if (m_list->count == m_list->places.size()) return;
    std::erase(m_list->places, nullptr);
    for (size_t i = 0; i < m_list->count; ++i) m_list->places[i]->m_place = static_cast<uint32_t>(i);
}

// --- Transform

namespace {

/// Allocates memory for plain transforms. Transforms that are created one after the other lie side by side,
/// even in memory that was freed before, so iterating over many of them is fast.
class TransformPool {
public:
    void* Allocate() {
        while (m_word < Words && m_block->free[m_word] == 0) ++m_word;
        if (m_word == Words) ChooseBlock();
        uint64_t& free = m_block->free[m_word];
        const size_t place = m_word * 64 + static_cast<size_t>(std::countr_zero(free));
        free &= free - 1;
        --m_block->count;
        return m_block->places[place].bytes;
    }
    static void Release(void* memory) {
        const auto address = reinterpret_cast<uintptr_t>(memory);
        Block* block = reinterpret_cast<Block*>(address & ~(BlockBytes - 1));
        const size_t place = static_cast<size_t>(static_cast<Place*>(memory) - block->places);
        block->free[place / 64] |= 1ull << place % 64;
        ++block->count;
    }

private:
    struct alignas(64) Place {
        std::byte bytes[sizeof(Transform)];
    };
    /// Blocks have the size of a huge page. Small pages would cause many TLB misses in walks over transforms.
    static constexpr size_t BlockBytes = 2 << 20, Words = BlockBytes / sizeof(Place) / 64 - 1;
    struct Block {
        /// One bit for each place, set if the place is free.
        uint64_t free[Words];
        size_t count;
        Place places[Words * 64];
    };
    static_assert(sizeof(Block) <= BlockBytes);

    /// Chooses the block with the most free places, where the next transforms have the best chance to lie
    /// side by side. Adds a block if all are full.
    void ChooseBlock() {
        const auto fuller = [](const Block* a, const Block* b) { return a->count < b->count; };
        const auto emptiest = std::ranges::max_element(m_blocks, fuller);
        m_block = emptiest != m_blocks.end() && (*emptiest)->count > 0 ? *emptiest : Grow();
        m_word = 0;
        while (m_block->free[m_word] == 0) ++m_word;
    }
    Block* Grow() {
        void* memory = std::aligned_alloc(BlockBytes, BlockBytes);
        if (!memory) throw std::bad_alloc();
        madvise(memory, BlockBytes, MADV_HUGEPAGE);
        Block* block = static_cast<Block*>(memory);
        std::ranges::fill(block->free, ~0ull);
        block->count = Words * 64;
        m_blocks.push_back(block);
        return block;
    }

    std::vector<Block*> m_blocks;
    /// `m_block`, `m_word`: position of the last allocation. Memory that is freed at an earlier position is
    /// reused only when the block is chosen again.
    Block* m_block = nullptr;
    size_t m_word = Words;
};

TransformPool& Pool() {
    static TransformPool& pool = *new TransformPool;
    return pool;
}

}  // namespace

void* Transform::operator new(size_t size) {
    return size == sizeof(Transform) ? Pool().Allocate() : ::operator new(size);
}

void Transform::operator delete(void* memory, size_t size) {
    if (size == sizeof(Transform))
        TransformPool::Release(memory);
    else
        ::operator delete(memory);
}

Transform::~Transform() { MoveTracker::MarkForDrawing(*this); }

void Transform::MarkBranchStale() {
    m_stale = true;
    if (m_physicsListens) MoveTracker::MovedForPhysics().emplace_back(this);
    MoveTracker::MarkForDrawing(*this);
    for (Transform* child = m_children.FirstLink(); child; child = child->m_nextLink) {
        if (child->m_watched && !m_watched) child->OnMoved();
        child->MarkMoved();
    }
}

std::vector<Ref<Transform>>& MoveTracker::MovedForPhysics() {
    static auto& moved = *new std::vector<Ref<Transform>>;
    return moved;
}

std::vector<uint32_t>& MoveTracker::MovedForDrawing() {
    static auto& moved = *new std::vector<uint32_t>;
    return moved;
}

void Transform::UpdateWorldMatrix() const {
    const Matrix local = Matrix::Compose(m_position, m_rotation, m_scale);
    if (m_parent)
        Combine(m_parent->WorldMatrix(), local, m_world);
    else
        m_world = local;
    m_stale = false;
}

void Transform::SetLocalRotation(const Quaternion& rotation) {
    m_rotation = rotation;
    m_eulerKnown = false;
    Invalidate();
}

Vector3 Transform::LocalEuler() const {
    if (!m_eulerKnown) {
        m_euler = m_rotation.EulerAngles();
        m_eulerKnown = true;
    }
    return WrapDegrees(m_euler);
}

void Transform::SetLocalEuler(Vector3 degrees) {
    m_rotation = Quaternion::Euler(degrees);
    m_euler = degrees;
    m_eulerKnown = true;
    Invalidate();
}

void Transform::SetLocalScale(Vector3 scale) {
    m_scale = scale;
    Invalidate();
}

void Transform::SetLocalPose(Vector3 position, const Quaternion& rotation, Vector3 scale) {
    m_position = position;
    m_rotation = rotation;
    m_eulerKnown = false;
    m_scale = scale;
    Invalidate();
}

void Transform::SetPosition(Vector3 position) {
    SetLocalPosition(m_parent ? m_parent->PointToLocal(position) : position);
}

Quaternion Transform::Rotation() const {
    Quaternion rotation = m_rotation;
    for (const Transform* parent = m_parent; parent; parent = parent->m_parent)
        rotation = parent->m_rotation * rotation;
    return rotation;
}

void Transform::SetRotation(const Quaternion& rotation) {
    SetLocalRotation(m_parent ? m_parent->Rotation().Inverse() * rotation : rotation);
}

Vector3 Transform::Euler() const { return m_parent ? Rotation().EulerAngles() : LocalEuler(); }

void Transform::SetEuler(Vector3 degrees) {
    if (m_parent)
        SetRotation(Quaternion::Euler(degrees));
    else
        SetLocalEuler(degrees);
}

void Transform::SetPositionAndRotation(Vector3 position, const Quaternion& rotation) {
    SetRotation(rotation);
    SetPosition(position);
}

Vector3 Transform::WorldScale() const {
    Vector3 scale = m_scale;
    for (const Transform* parent = m_parent; parent; parent = parent->m_parent)
        scale = scale * parent->m_scale;
    return scale;
}

void Transform::SetForward(Vector3 forward) {
    if (forward.Normalised().SquaredLength() > 0) SetRotation(Quaternion::LookRotation(forward));
}

void Transform::LookAt(Vector3 point, Vector3 up) {
    const Vector3 forward = point - Position();
    if (forward.Normalised().SquaredLength() > 0) SetRotation(Quaternion::LookRotation(forward, up));
}

}  // namespace engine
