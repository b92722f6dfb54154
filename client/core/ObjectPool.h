#pragma once

#include <cstdint>
#include <functional>
#include <memory>
#include <unordered_map>
#include <vector>

#include "engine/base/Log.h"
#include "engine/base/TypeName.h"

namespace Telvo::Zuzi::QEL::MetaCore {

/// An item of an ObjectPool, and whether it's in use.
template <typename T>
class ObjectPoolContainer {
public:
    explicit ObjectPoolContainer(T item) : item(std::move(item)) {}

    T item;

    /// Returns whether the item is in use.
    bool Used() const { return m_used; }
    void Consume() { m_used = true; }
    void Release() { m_used = false; }

private:
    bool m_used = false;
};

/// Hands out items for reuse, in rotation. Creates a new item when all are in use. Doesn't reset or destroy
/// items; that's up to the code that uses them. Main thread only.
template <typename T>
class ObjectPool {
public:
    ObjectPool(std::function<T()> factoryFunc, int32_t initialSize) : factoryFunc(std::move(factoryFunc)) {
        Warm(initialSize);
    }

    /// Creates `capacity` more items.
    void Warm(int32_t capacity) {
        for (int32_t i = 0; i < capacity; ++i) CreateContainer();
    }

    /// Returns an item that isn't in use yet, and marks it as used.
    T GetItem() {
        ObjectPoolContainer<T>& container = FindOrCreateFree();
        container.Consume();
        lookup[container.item] = &container;
        return container.item;
    }
    /// Takes back an item. Only logs a warning if the item isn't in use.
    void ReleaseItem(const T& item) {
        const auto found = lookup.find(item);
        if (found == lookup.end()) {
            engine::LogWarning("This object pool does not contain the item provided: {0}", TextOf(item));
            return;
        }
        found->second->Release();
        lookup.erase(found);
    }

    int32_t Count() const { return static_cast<int32_t>(list.size()); }
    int32_t CountUsedItems() const { return static_cast<int32_t>(lookup.size()); }

private:
    ObjectPoolContainer<T>& CreateContainer() {
        return *list.emplace_back(std::make_unique<ObjectPoolContainer<T>>(factoryFunc()));
    }
    /// Searches from the item behind the one that was found last, so that all items get their turn.
    ObjectPoolContainer<T>& FindOrCreateFree() {
        for (size_t i = 0; i < list.size(); ++i) {
            lastIndex = (lastIndex + 1) % list.size();
            if (!list[lastIndex]->Used()) return *list[lastIndex];
        }
        return CreateContainer();
    }
    /// Returns the item as text. Returns the name of its type if it can't be converted.
    static std::string TextOf(const T& item) {
        if constexpr (requires { engine::ToText(item); })
            return engine::ToText(item);
        else
            return engine::TypeName<T>();
    }

    std::function<T()> factoryFunc;
    /// All items, in the order of their creation. Items are never removed.
    std::vector<std::unique_ptr<ObjectPoolContainer<T>>> list;
    /// The items in use.
    std::unordered_map<T, ObjectPoolContainer<T>*> lookup;
    /// Index of the item that was found last.
    size_t lastIndex = 0;
};

}  // namespace Telvo::Zuzi::QEL::MetaCore
