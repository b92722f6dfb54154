#pragma once

#include <cstdint>
#include <deque>
#include <functional>
#include <map>

#include "engine/base/OrderedMap.h"

namespace Telvo::Zuzi::QEL::MetaCore {

/// Hands out items under numbers: 1, 2, 3 and so on. Neither resets nor destroys them. T is a reference of
/// some kind, whose empty value means none. Main thread only.
template <typename T>
class Pool {
public:
    using CloneFunc = std::function<T(const T&)>;

    /// With `keepOneCacheToClone` the last idle item stays as a model, and copies of it are handed out.
    explicit Pool(CloneFunc cloneFunc = nullptr, bool keepOneCacheToClone = false)
        : cloneFunc(std::move(cloneFunc)), keepOneCacheToClone(keepOneCacheToClone) {}

    void Add(T item) { caches.push_back(std::move(item)); }

    /// The one that has been idle longest. None, with the id -1, when there is nothing to hand out.
    T Get(int32_t& id) {
        id = -1;
        if (caches.empty()) return T();
        T item = keepOneCacheToClone && caches.size() == 1 ? Clone() : Take();
        if (item != T()) {
            id = ++nxtID;
            usings[id] = item;
        }
        return item;
    }
    T GetUsing(int32_t id) const {
        const auto found = usings.find(id);
        return found == usings.end() ? T() : found->second;
    }
    /// False when no item is out under that number.
    bool Return(int32_t id) {
        const auto found = usings.find(id);
        if (found == usings.end() || found->second == T()) return false;
        caches.push_back(std::move(found->second));
        usings.erase(found);
        return true;
    }
    /// Forgets all items and begins at 1 again.
    void Reset() {
        nxtID = 0;
        caches.clear();
        usings.clear();
    }
    /// The idle ones first, with the id -1.
    void ForeachAll(const std::function<void(int32_t id, const T& item)>& onWalk) const {
        for (const T& item : caches) onWalk(-1, item);
        for (const auto& [id, item] : usings) onWalk(id, item);
    }

private:
    T Take() {
        T item = std::move(caches.front());
        caches.pop_front();
        return item;
    }
    /// Of the model; one that is gone is dropped.
    T Clone() { return caches.front() != T() ? cloneFunc(caches.front()) : Take(); }

    int32_t nxtID = 0;
    std::deque<T> caches;
    CloneFunc cloneFunc;
    bool keepOneCacheToClone;
    std::map<int32_t, T> usings;
};

/// One Pool for each key.
template <typename Key, typename T>
class PoolMgr {
public:
    PoolMgr(typename Pool<T>::CloneFunc cloneFunc, bool keepOneCacheToClone)
        : cloneFunc(std::move(cloneFunc)), keepOneCacheToClone(keepOneCacheToClone) {}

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
