#pragma once

#include <memory>
#include <string>
#include <utility>

namespace engine {

/// A counted handle of an asset: a texture, mesh, material, clip, template or text.
///
/// The last handle frees the asset. Destroy() frees it at once, and every handle then reads none.
template <typename T>
class Asset {
public:
    Asset() = default;
    Asset(std::nullptr_t) {}
    explicit Asset(std::unique_ptr<T> asset) : m_slot(std::make_shared<std::unique_ptr<T>>(std::move(asset))) {}
    template <typename... Args>
    static Asset Make(Args&&... args) { return Asset(std::make_unique<T>(std::forward<Args>(args)...)); }

    T* Get() const { return m_slot ? m_slot->get() : nullptr; }
    explicit operator bool() const { return Get() != nullptr; }
    T* operator->() const { return Get(); }
    T& operator*() const { return *Get(); }
    /// By identity, not by content.
    bool operator==(const Asset& other) const { return m_slot == other.m_slot; }
    bool operator==(std::nullptr_t) const { return Get() == nullptr; }

    void Destroy() {
        if (m_slot) m_slot->reset();
    }
    /// Handles of this asset, this one included.
    long Holders() const { return m_slot.use_count(); }

private:
    std::shared_ptr<std::unique_ptr<T>> m_slot;
};

}  // namespace engine
