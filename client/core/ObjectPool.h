#pragma once

#include <cstdint>
#include <functional>
#include <memory>
#include <unordered_map>
#include <vector>

#include "engine/base/Log.h"
#include "engine/base/TypeName.h"

namespace Telvo::Zuzi::QEL::MetaCore {

template <typename T>
class ObjectPoolContainer {
public:
    explicit ObjectPoolContainer(T item) : item(std::move(item)) {}

    T item;

    /// It is handed out.
    bool Used() const { return m_used; }
    void Consume() { m_used = true; }
    void Release() { m_used = false; }

private:
    bool m_used = false;
};

/// Hands out items in turn and makes a new one when all are out. Neither resets nor destroys them: that is up
/// to their owners. Main thread only.
template <typename T>
class ObjectPool {
public:
    ObjectPool(std::function<T()> factoryFunc, int32_t initialSize) : factoryFunc(std::move(factoryFunc)) {
        Warm(initialSize);
    }

    /// Makes that many more.
    void Warm(int32_t capacity) {
        for (int32_t i = 0; i < capacity; ++i) CreateContainer();
    }

    T GetItem() {
        ObjectPoolContainer<T>& container = FindFree();
        container.Consume();
        lookup[container.item] = &container;
        return container.item;
    }
    /// Of an item that isn't out it only logs.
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
    ObjectPoolContainer<T>& FindFree() {
        for (size_t i = 0; i < list.size(); ++i) {
            lastIndex = (lastIndex + 1) % list.size();
            if (!list[lastIndex]->Used()) return *list[lastIndex];
        }
        return CreateContainer();
    }
    static std::string TextOf(const T& item) {
        if constexpr (requires { engine::ToText(item); })
            return engine::ToText(item);
        else
            return engine::TypeName<T>();
    }

    std::function<T()> factoryFunc;
    /// In the order made; never fewer.
    std::vector<std::unique_ptr<ObjectPoolContainer<T>>> list;
    std::unordered_map<T, ObjectPoolContainer<T>*> lookup;
    size_t lastIndex = 0;
};

}  // namespace Telvo::Zuzi::QEL::MetaCore
