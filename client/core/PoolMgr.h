#pragma once

#include <cstdint>
#include <deque>
#include <functional>
#include <map>

#include "engine/base/OrderedMap.h"

namespace Telvo::Zuzi::QEL::MetaCore {

/// Hands out items for reuse. Each item in use has an id: 1, 2, 3 and so on. The pool doesn't reset or
/// destroy items. T is a kind of pointer, and T() means "no item". Main thread only.
template <typename T>
class Pool {
public:
    using CloneFunc = std::function<T(const T&)>;

    /// If `keepOneCacheToClone` is true, Get() never hands out the last idle item. It returns a copy of that
    /// item instead, which `cloneFunc` makes.
    explicit Pool(CloneFunc cloneFunc = nullptr, bool keepOneCacheToClone = false)
        : cloneFunc(std::move(cloneFunc)), keepOneCacheToClone(keepOneCacheToClone) {}

    /// Adds an idle item.
    void Add(T item) { caches.push_back(std::move(item)); }

    /// Returns the item that has been idle longest, and sets `id` to its new id. If there is nothing to hand
    /// out, returns T() and sets `id` to -1.
    T Get(int32_t& id) {
        id = -1;
        if (caches.empty()) return T();

        // If `keepOneCacheToClone` is true, the last idle item stays in the pool, and a copy is handed out.
        const bool keepsLastIdle = keepOneCacheToClone && caches.size() == 1;
        T item = keepsLastIdle ? CloneLastIdle() : PopIdle();
        // There is no item if Add() has got none, or if it couldn't be copied.
        if (item == T()) return item;

        ++nxtID;
        id = nxtID;
        usings[id] = item;
        return item;
    }
    /// Returns the item in use that has this id, or T() if there is none.
    T GetUsing(int32_t id) const {
        const auto found = usings.find(id);
        return found == usings.end() ? T() : found->second;
    }
    /// Takes back the item with this id. Returns false if no item in use has this id.
    bool Return(int32_t id) {
        const auto found = usings.find(id);
        if (found == usings.end()) return false;
        caches.push_back(std::move(found->second));
        usings.erase(found);
        return true;
    }
    /// Removes all items from the pool, including those in use. Ids start at 1 again.
    void Reset() {
        nxtID = 0;
        caches.clear();
        usings.clear();
    }
    /// Calls `onWalk` for all items: first for the idle ones, with the id -1, then for those in use.
    void ForeachAll(const std::function<void(int32_t id, const T& item)>& onWalk) const {
        for (const T& item : caches) onWalk(-1, item);
        for (const auto& [id, item] : usings) onWalk(id, item);
    }

private:
    T PopIdle() {
        T item = std::move(caches.front());
        caches.pop_front();
        return item;
    }
    /// Returns a copy of the only idle item. If that item is T(), removes it and returns T().
    T CloneLastIdle() {
        const bool isEmpty = caches.front() == T();
        return isEmpty ? PopIdle() : cloneFunc(caches.front());
    }

    /// Despite the name, the id that was given out last.
    int32_t nxtID = 0;
    /// The idle items, the one that has been idle longest first.
    std::deque<T> caches;
    CloneFunc cloneFunc;
    bool keepOneCacheToClone;
    /// The items in use, by id.
    std::map<int32_t, T> usings;
};

/// A group of pools: one for each key.
template <typename Key, typename T>
class PoolMgr {
public:
    PoolMgr(typename Pool<T>::CloneFunc cloneFunc, bool keepOneCacheToClone)
        : cloneFunc(std::move(cloneFunc)), keepOneCacheToClone(keepOneCacheToClone) {}

    /// Adds an idle item to the pool for `poolKey`. Creates that pool first if necessary.
    void Add(const Key& poolKey, T item) {
        if (!pools.Has(poolKey)) pools.Set(poolKey, Pool<T>(cloneFunc, keepOneCacheToClone));
        pools.Find(poolKey)->Add(std::move(item));
    }
    T Get(const Key& poolKey, int32_t& id) {
        id = -1;
        Pool<T>* pool = pools.Find(poolKey);
        return pool ? pool->Get(id) : T();
    }
    T GetUsing(const Key& poolKey, int32_t id) const {
        const Pool<T>* pool = pools.Find(poolKey);
        return pool ? pool->GetUsing(id) : T();
    }
    bool Return(const Key& poolKey, int32_t id) {
        Pool<T>* pool = pools.Find(poolKey);
        return pool && pool->Return(id);
    }
    void Reset() {
        for (auto& [key, pool] : pools) pool.Reset();
    }
    void ForeachAll(const std::function<void(int32_t id, const T& item)>& onWalk) const {
        for (const auto& [key, pool] : pools) pool.ForeachAll(onWalk);
    }

private:
    engine::OrderedMap<Key, Pool<T>> pools;
    typename Pool<T>::CloneFunc cloneFunc;
    bool keepOneCacheToClone;
};

}  // namespace Telvo::Zuzi::QEL::MetaCore
