#pragma once

#include <algorithm>
#include <cstdint>
#include <functional>
#include <memory>
#include <utility>
#include <vector>

namespace Telvo::Zuzi::QEL::MetaCore {

/// A list that shows its buffer and never shrinks by itself, so that one list can be filled again and again.
/// Whatever changes its length ends a walk over it. Main thread only.
template <typename T>
class BetterList {
public:
    /// Above zero when `left` belongs behind `right`.
    using CompareFunc = std::function<int(const T& left, const T& right)>;

    /// None before the first element; its length is the capacity.
    std::shared_ptr<std::vector<T>> buffer;
    /// How many of its places are in use.
    int32_t size = 0;

    T& operator[](int32_t i) { return (*buffer)[i]; }
    const T& operator[](int32_t i) const { return (*buffer)[i]; }

    void Add(T item) {
        Grow();
        (*buffer)[size++] = std::move(item);
    }
    /// At any position outside, at the end.
    void Insert(int32_t index, T item) {
        Grow();
        if (index < 0 || index > size) index = size;
        std::move_backward(begin() + index, end(), end() + 1);
        (*buffer)[index] = std::move(item);
        ++size;
    }

    bool Contains(const T& item) const { return IndexOf(item) >= 0; }
    /// -1 when it isn't there.
    int32_t IndexOf(const T& item) const {
        const auto found = std::find(begin(), end(), item);
        return found == end() ? -1 : static_cast<int32_t>(found - begin());
    }
    /// The first equal one. False when there is none.
    bool Remove(const T& item) {
        const int32_t index = IndexOf(item);
        RemoveAt(index);
        return index >= 0;
    }
    void RemoveAt(int32_t index) {
        if (index < 0 || index >= size) return;
        std::move(begin() + index + 1, end(), begin() + index);
        (*buffer)[--size] = T();
    }
    /// The last one; an empty value when there is none.
    T Pop() { return size > 0 ? std::exchange((*buffer)[--size], T()) : T(); }

    /// Keeps the buffer and what is in it.
    void Clear() { size = 0; }
    void Release() {
        size = 0;
        buffer = nullptr;
    }
    /// Cuts the capacity to the size. Who shares the old buffer keeps it.
    void Trim() {
        if (size == 0) {
            buffer = nullptr;
        } else if (size < Capacity()) {
            buffer = std::make_shared<std::vector<T>>(begin(), end());
        }
    }
    /// The buffer itself, exactly as long as the list; none for an empty one.
    std::shared_ptr<std::vector<T>> ToArray() {
        Trim();
        return buffer;
    }

    /// Keeps the order of equal ones.
    void Sort(const CompareFunc& compare) {
        std::stable_sort(begin(), end(), [&](const T& a, const T& b) { return compare(b, a) > 0; });
    }

    T* begin() { return buffer ? buffer->data() : nullptr; }
    T* end() { return begin() + size; }
    const T* begin() const { return buffer ? buffer->data() : nullptr; }
    const T* end() const { return begin() + size; }

private:
    static constexpr int32_t FirstCapacity = 32;

    int32_t Capacity() const { return buffer ? static_cast<int32_t>(buffer->size()) : 0; }
    void Grow() {
        if (size < Capacity()) return;
        auto larger = std::make_shared<std::vector<T>>(std::max(2 * Capacity(), FirstCapacity));
        std::copy(begin(), end(), larger->begin());
        buffer = std::move(larger);
    }
};

}  // namespace Telvo::Zuzi::QEL::MetaCore
