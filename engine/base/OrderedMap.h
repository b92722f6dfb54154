#pragma once

#include <cstddef>
#include <functional>
#include <initializer_list>
#include <list>
#include <stdexcept>
#include <unordered_map>
#include <utility>

namespace engine {

/// A map that is iterated in the order in which its keys were added. A new value for an existing key doesn't
/// change this order. Pointers to an entry stay valid until the entry is removed.
template <typename Key, typename Value, typename Hash = std::hash<Key>>
class OrderedMap {
    using List = std::list<std::pair<const Key, Value>>;

public:
    using value_type = typename List::value_type;
    using iterator = typename List::iterator;
    using const_iterator = typename List::const_iterator;

    OrderedMap() = default;
    OrderedMap(std::initializer_list<std::pair<const Key, Value>> entries) {
        for (const auto& entry : entries) Set(entry.first, entry.second);
    }
    OrderedMap(const OrderedMap& other) { *this = other; }
    OrderedMap(OrderedMap&&) noexcept = default;
    OrderedMap& operator=(OrderedMap&&) noexcept = default;
    OrderedMap& operator=(const OrderedMap& other) {
        if (this == &other) return *this;
        // Add each entry again. A copy of `m_index` would point to the entries of `other`.
        Clear();
        for (const auto& entry : other) Set(entry.first, entry.second);
        return *this;
    }

    size_t Count() const { return m_entries.size(); }
    bool Empty() const { return m_entries.empty(); }
    bool Has(const Key& key) const { return m_index.contains(key); }

    /// Returns the key's value, or null if the key is absent.
    Value* Find(const Key& key) {
        const auto found = m_index.find(key);
        if (found == m_index.end()) return nullptr;
        const iterator entry = found->second;
        return &entry->second;
    }
    const Value* Find(const Key& key) const { return const_cast<OrderedMap*>(this)->Find(key); }
    /// Returns the key's value. If the key is absent, adds it with a default-constructed value.
    Value& operator[](const Key& key) {
        if (Value* value = Find(key)) return *value;
        m_entries.emplace_back(key, Value());
        m_index.emplace(key, std::prev(m_entries.end()));
        return m_entries.back().second;
    }
    const Value& At(const Key& key) const {
        if (const Value* value = Find(key)) return *value;
        throw std::out_of_range("The map has no such key");
    }
    void Set(const Key& key, Value value) { (*this)[key] = std::move(value); }
    /// Removes a key and its value. Returns false if the key was absent.
    bool Remove(const Key& key) {
        const auto found = m_index.find(key);
        if (found == m_index.end()) return false;
        // Don't use `key` from here on: it may be part of the removed entry.
        m_entries.erase(found->second);
        m_index.erase(found);
        return true;
    }
    void Clear() {
        m_index.clear();
        m_entries.clear();
    }

    iterator begin() { return m_entries.begin(); }
    iterator end() { return m_entries.end(); }
    const_iterator begin() const { return m_entries.begin(); }
    const_iterator end() const { return m_entries.end(); }

    /// Maps are equal if they have the same entries in the same order.
    bool operator==(const OrderedMap& other) const { return m_entries == other.m_entries; }

private:
    List m_entries;
    /// The position of each key in `m_entries`.
    std::unordered_map<Key, iterator, Hash> m_index;
};

}  // namespace engine
