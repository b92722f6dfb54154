#pragma once

#include <algorithm>
#include <cstdint>
#include <functional>
#include <memory>
#include <utility>
#include <vector>

namespace Telvo::Zuzi::QEL::MetaCore {

/// A list with a public buffer. The buffer never shrinks by itself, so refilling a list after Clear()
/// allocates no memory. Adding or removing elements invalidates iterators. Main thread only.
template <typename T>
class BetterList {
public:
    /// Returns a number above 0 if `left` has to come after `right`.
    using CompareFunc = std::function<int(const T& left, const T& right)>;

    /// Null as long as no memory is allocated. The vector's size is the list's capacity.
    std::shared_ptr<std::vector<T>> buffer;
    /// Number of elements in the list. They are at the beginning of the buffer.
    int32_t size = 0;

    T& operator[](int32_t i) { return (*buffer)[i]; }
    const T& operator[](int32_t i) const { return (*buffer)[i]; }

    void Add(T item) {
        GrowIfFull();
        (*buffer)[size] = std::move(item);
        ++size;
    }
    /// Inserts `item` before `index`, or at the end if `index` is out of range.
    void Insert(int32_t index, T item) {
        GrowIfFull();
        if (index < 0 || index > size) index = size;
        // Make room: move the elements from `index` on by one place towards the end.
        std::move_backward(begin() + index, end(), end() + 1);
        (*buffer)[index] = std::move(item);
        ++size;
    }

    bool Contains(const T& item) const { return IndexOf(item) >= 0; }
    /// Returns -1 if the list doesn't contain `item`.
    int32_t IndexOf(const T& item) const {
        const auto found = std::find(begin(), end(), item);
        return found == end() ? -1 : static_cast<int32_t>(found - begin());
    }
    /// Removes the first element that equals `item`. Returns false if there is none.
    bool Remove(const T& item) {
        const int32_t index = IndexOf(item);
        const bool isFound = index >= 0;
        if (isFound) RemoveAt(index);
        return isFound;
    }
    /// Does nothing if `index` is out of range.
    void RemoveAt(int32_t index) {
        if (index < 0 || index >= size) return;
        // Close the gap with the elements behind `index`. Then clear the last place, which is free now.
        std::move(begin() + index + 1, end(), begin() + index);
        --size;
        (*buffer)[size] = T();
    }
    /// Removes the last element and returns it. Returns T() if the list is empty.
    T Pop() {
        if (size <= 0) return T();
        --size;
        return std::exchange((*buffer)[size], T());
    }

    /// Sets the size to 0 but keeps the buffer. Old elements stay alive until they are overwritten.
    void Clear() { size = 0; }
    /// Removes all elements and the buffer.
    void Release() {
        size = 0;
        buffer = nullptr;
    }
    /// Reduces the capacity to the size by copying the elements to a new buffer. Code that still holds the
    /// old buffer can go on using it.
    void Trim() {
        if (size == 0) {
            buffer = nullptr;
        } else if (size < Capacity()) {
            buffer = std::make_shared<std::vector<T>>(begin(), end());
        }
    }
    /// Trims the list and returns its own buffer, not a copy. Returns null if the list is empty.
    std::shared_ptr<std::vector<T>> ToArray() {
        Trim();
        return buffer;
    }

    /// Sorts the list. Equal elements keep their order.
    void Sort(const CompareFunc& compare) {
        const auto comesBefore = [&](const T& a, const T& b) { return compare(b, a) > 0; };
        std::stable_sort(begin(), end(), comesBefore);
    }

    T* begin() { return buffer ? buffer->data() : nullptr; }
    T* end() { return begin() + size; }
    const T* begin() const { return buffer ? buffer->data() : nullptr; }
    const T* end() const { return begin() + size; }

private:
    static constexpr int32_t FirstCapacity = 32;

    int32_t Capacity() const { return buffer ? static_cast<int32_t>(buffer->size()) : 0; }
    /// Makes room for at least one more element.
    void GrowIfFull() {
        if (size < Capacity()) return;
        // Copy the elements, don't move them: other code may still hold the old buffer.
        auto larger = std::make_shared<std::vector<T>>(std::max(2 * Capacity(), FirstCapacity));
        std::copy(begin(), end(), larger->begin());
        buffer = std::move(larger);
    }
};

}  // namespace Telvo::Zuzi::QEL::MetaCore
