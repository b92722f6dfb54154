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

    /// `isLast`: whether the transform comes after all others of the list.
    void Add(Transform& transform, bool isLast) {
        Entry& entry = entries[transform.Owner().Name()];
        ++entry.count;
        const bool isOnlyOne = entry.count == 1;
        if (isOnlyOne)
            entry.first = &transform;
        else if (!isLast)
            entry.first = nullptr;  // FirstNamed() searches again, since `transform` may now be the first
    }
    void Remove(Transform& transform) {
        const auto found = entries.find(transform.Owner().Name());
        Entry& entry = found->second;
        --entry.count;
        if (entry.count == 0)
            entries.erase(found);
        else if (entry.first == &transform)
            entry.first = nullptr;  // FirstNamed() finds the new first one
    }
};

TransformList::List::List() = default;
TransformList::List::~List() = default;

/// Returns the first transform with this name in `slot` or after it, or null.
Transform* TransformList::FindFrom(size_t slot, std::string_view name) const {
    for (size_t i = slot; i < m_list->slots.size(); ++i) {
        Transform* transform = m_list->slots[i];
        if (transform && transform->Owner().Name() == name) return transform;
    }
    return nullptr;
}

Transform* TransformList::FirstNamed(std::string_view name) const {
    if (!m_list) return nullptr;

    // Search short lists without the index of names.
    constexpr size_t LongestWithoutIndex = 32;
    if (m_list->count <= LongestWithoutIndex) return FindFrom(m_list->firstUsed, name);

    if (!m_list->names) {
        m_list->names = std::make_unique<Names>();
        Each([&](Transform& transform) { m_list->names->Add(transform, /*isLast=*/true); });
    }
    const auto found = m_list->names->entries.find(name);
    if (found == m_list->names->entries.end()) return nullptr;

    Names::Entry& entry = found->second;
    // When transforms are inserted or removed, the index forgets which one comes first.
    if (!entry.first) entry.first = FindFrom(m_list->firstUsed, name);
    return entry.first;
}

Transform* TransformList::NextNamed(const Transform& transform) const {
    const std::string& name = transform.Owner().Name();
    const bool isOnlyOne = m_list->names && m_list->names->entries.find(name)->second.count == 1;
    if (isOnlyOne) return nullptr;
    return FindFrom(transform.m_slot + 1, name);
}

void TransformList::RemoveName(Transform& transform) {
    if (m_list->names) m_list->names->Remove(transform);
}
void TransformList::AddName(Transform& transform) {
    if (m_list->names) m_list->names->Add(transform, /*isLast=*/false);
}

Transform* TransformList::At(size_t index) const {
    if (index >= Count()) return nullptr;
    // `index` counts from the first used slot, so only holes after it matter.
    const bool hasHoles = m_list->count != m_list->slots.size() - m_list->firstUsed;
    if (hasHoles) RemoveHoles();
    return m_list->slots[m_list->firstUsed + index];
}

/// Adds the transform to the linked list of FirstLink(). That has no order, but is faster to walk than the
/// slots.
void TransformList::AddToUnorderedList(Transform& transform) {
    transform.m_previousLink = nullptr;
    transform.m_nextLink = m_firstLink;
    if (m_firstLink) m_firstLink->m_previousLink = &transform;
    m_firstLink = &transform;
}

void TransformList::RemoveFromUnorderedList(Transform& transform) {
    Transform* previous = transform.m_previousLink;
    Transform* next = transform.m_nextLink;
    if (previous)
        previous->m_nextLink = next;
    else
        m_firstLink = next;
    if (next) next->m_previousLink = previous;
}

void TransformList::Add(Transform* transform) {
    AddToUnorderedList(*transform);
    if (!m_list) m_list = std::make_unique<List>();
    transform->m_slot = static_cast<uint32_t>(m_list->slots.size());
    m_list->slots.push_back(transform);
    ++m_list->count;
    if (m_list->names) m_list->names->Add(*transform, /*isLast=*/true);
}

void TransformList::Insert(Transform* transform, size_t index) {
    Add(transform);
    // Add() has entered the transform as the last one with its name, which may be wrong. Enter it again.
    RemoveName(*transform);
    AddName(*transform);

    // Move the transform from the end to `index`.
    RemoveHoles();
    std::vector<Transform*>& slots = m_list->slots;
    if (index >= slots.size()) return;
    std::rotate(slots.begin() + static_cast<ptrdiff_t>(index), slots.end() - 1, slots.end());
    for (size_t i = index; i < slots.size(); ++i) slots[i]->m_slot = static_cast<uint32_t>(i);
}

void TransformList::Remove(Transform* transform) {
    RemoveFromUnorderedList(*transform);
    RemoveName(*transform);

    // Leave a hole. Closing it would mean to move all transforms after it.
    List& list = *m_list;
    list.slots[transform->m_slot] = nullptr;
    --list.count;

    // Skip the holes at the start, and remove those at the end.
    while (list.firstUsed < list.slots.size() && !list.slots[list.firstUsed]) ++list.firstUsed;
    while (list.slots.size() > list.firstUsed && !list.slots.back()) list.slots.pop_back();

    if (list.count == 0) {
        list.slots.clear();
        list.firstUsed = 0;
    }
}

size_t TransformList::IndexOf(const Transform* transform) const {
    // Without holes, the slot's number is the index.
    RemoveHoles();
    return transform->m_slot;
}

void TransformList::RemoveHoles() const {
    m_list->firstUsed = 0;
    const bool hasHoles = m_list->count != m_list->slots.size();
    if (!hasHoles) return;
    std::erase(m_list->slots, nullptr);
    for (size_t i = 0; i < m_list->count; ++i) m_list->slots[i]->m_slot = static_cast<uint32_t>(i);
}

// --- Transform

namespace {

/// Allocates memory for plain transforms. Transforms that are created one after the other lie side by side,
/// even in memory that was freed before, so iterating over many of them is fast.
class TransformPool {
public:
    /// Returns memory for one transform.
    void* Allocate() {
        // Find the next free place in this block, or choose another block.
        while (m_word < Words && m_block->freeBits[m_word] == 0) ++m_word;
        if (m_word == Words) ChooseBlock();

        // Take the first free place of the word, and clear its bit, which is the lowest one that is set.
        uint64_t& freeBits = m_block->freeBits[m_word];
        const size_t place = m_word * 64 + static_cast<size_t>(std::countr_zero(freeBits));
        freeBits &= freeBits - 1;
        --m_block->freeCount;
        return m_block->places[place].bytes;
    }
    static void Release(void* memory) {
        // Blocks are aligned to their size, so the upper bits of the address are those of the block.
        const auto address = reinterpret_cast<uintptr_t>(memory);
        Block* block = reinterpret_cast<Block*>(address & ~(BlockBytes - 1));

        const size_t place = static_cast<size_t>(static_cast<Place*>(memory) - block->places);
        block->freeBits[place / 64] |= 1ull << place % 64;
        ++block->freeCount;
    }

private:
    /// Memory for one transform.
    struct alignas(64) Place {
        std::byte bytes[sizeof(Transform)];
    };
    /// Blocks have the size of a huge page. Small pages would cause many TLB misses in walks over transforms.
    static constexpr size_t BlockBytes = 2 << 20;
    /// Number of 64-bit words in Block::freeBits. The subtraction leaves space for the block's other members.
    static constexpr size_t Words = BlockBytes / sizeof(Place) / 64 - 1;
    struct Block {
        /// One bit for each place, set if the place is free.
        uint64_t freeBits[Words];
        size_t freeCount;
        Place places[Words * 64];
    };
    static_assert(sizeof(Block) <= BlockBytes);

    /// Chooses the block with the most free places, where the next transforms have the best chance to lie
    /// side by side. Adds a block if all are full.
    void ChooseBlock() {
        const auto emptiest = std::ranges::max_element(m_blocks, {}, &Block::freeCount);
        const bool hasFreePlace = emptiest != m_blocks.end() && (*emptiest)->freeCount > 0;
        m_block = hasFreePlace ? *emptiest : AddBlock();

        // Go to the first word with a free place.
        m_word = 0;
        while (m_block->freeBits[m_word] == 0) ++m_word;
    }
    Block* AddBlock() {
        void* memory = std::aligned_alloc(BlockBytes, BlockBytes);
        if (!memory) throw std::bad_alloc();
        madvise(memory, BlockBytes, MADV_HUGEPAGE);  // see BlockBytes
        Block* block = static_cast<Block*>(memory);
        constexpr uint64_t AllFree = ~0ull;
        std::ranges::fill(block->freeBits, AllFree);
        block->freeCount = Words * 64;
        m_blocks.push_back(block);
        return block;
    }

    std::vector<Block*> m_blocks;
    /// `m_block`, `m_word`: position of the last allocation, as a block and an index in its `freeBits`.
    /// Memory that is freed at an earlier position is reused only when the block is chosen again.
    Block* m_block = nullptr;
    size_t m_word = Words;
};

/// Returns the pool, which is never destroyed, so that transforms can be created until the process ends.
TransformPool& Pool() {
    static TransformPool& pool = *new TransformPool;
    return pool;
}

}  // namespace

// The pool is only for plain transforms. Subclasses are larger.
void* Transform::operator new(size_t size) {
    const bool isPlainTransform = size == sizeof(Transform);
    return isPlainTransform ? Pool().Allocate() : ::operator new(size);
}

void Transform::operator delete(void* memory, size_t size) {
    const bool isPlainTransform = size == sizeof(Transform);
    if (isPlainTransform)
        TransformPool::Release(memory);
    else
        ::operator delete(memory);
}

Transform::~Transform() { MoveTracker::MarkForDrawing(*this); }

/// Marks the world matrices of this transform and of all below it as out of date, and reports the move to
/// physics and drawing.
void Transform::MarkBranchStale() {
    m_stale = true;
    if (m_physicsListens) MoveTracker::MovedForPhysics().emplace_back(this);
    MoveTracker::MarkForDrawing(*this);
    for (Transform* child = m_children.FirstLink(); child; child = child->m_nextLink) {
        // OnMoved() also handles the transforms below. So call the child's only if this transform has none.
        const bool mustNotify = child->m_callsOnMoved && !m_callsOnMoved;
        if (mustNotify) child->OnMoved();
        child->MarkMoved();  // continues with the transforms below the child
    }
}

// The next two lists are never destroyed, since transforms may report to them until the process ends.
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
        Combine(m_parent->WorldMatrix(), local, m_world);  // the product, but faster than operator*
    else
        m_world = local;
    m_stale = false;
}

void Transform::SetLocalRotation(const Quaternion& rotation) {
    m_rotation = rotation;
    m_isEulerCurrent = false;
    InvalidateWorldMatrix();
}

Vector3 Transform::LocalEuler() const {
    if (!m_isEulerCurrent) {
        m_euler = m_rotation.EulerAngles();
        m_isEulerCurrent = true;
    }
    // SetLocalEuler() also accepts angles below 0 or above 360 degrees.
    return WrapDegrees(m_euler);
}

void Transform::SetLocalEuler(Vector3 degrees) {
    m_rotation = Quaternion::Euler(degrees);
    m_euler = degrees;
    m_isEulerCurrent = true;
    InvalidateWorldMatrix();
}

void Transform::SetLocalScale(Vector3 scale) {
    m_scale = scale;
    InvalidateWorldMatrix();
}

void Transform::SetLocalPose(Vector3 position, const Quaternion& rotation, Vector3 scale) {
    m_position = position;
    m_rotation = rotation;
    m_isEulerCurrent = false;
    m_scale = scale;
    InvalidateWorldMatrix();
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
    // Without a parent, set the local angles: the transform remembers these, so that Euler() returns them.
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
    const bool hasDirection = forward.Normalised().SquaredLength() > 0;
    if (hasDirection) SetRotation(Quaternion::LookRotation(forward));
}

void Transform::LookAt(Vector3 point, Vector3 up) {
    const Vector3 forward = point - Position();
    const bool hasDirection = forward.Normalised().SquaredLength() > 0;
    if (hasDirection) SetRotation(Quaternion::LookRotation(forward, up));
}

}  // namespace engine
