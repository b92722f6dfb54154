#pragma once

#include <memory>
#include <string>
#include <type_traits>
#include <utility>

#include "engine/base/Maybe.h"

namespace engine {

/// A counted handle of an asset: a texture, mesh, material, clip, template or text.
///
/// The last handle frees the asset. Destroy() frees it at once, and every handle then reads none; using one
/// throws an EmptyReferenceError. A handle of a kind is also one of the kind's base, so that a render texture
/// goes wherever a texture is wanted.
template <typename T>
class Asset {
public:
    Asset() = default;
    Asset(std::nullptr_t) {}
    explicit Asset(std::unique_ptr<T> asset) : m_object(asset.get()) {
        if (asset) m_slot = std::make_shared<std::shared_ptr<void>>(std::move(asset));
    }
    template <typename U>
    requires(std::is_convertible_v<U*, T*> && !std::is_same_v<U, T>) Asset(const Asset<U>& other)
        : m_object(other.m_object), m_slot(other.m_slot) {}
    template <typename... Args>
    static Asset Make(Args&&... args) {
        return Asset(std::make_unique<T>(std::forward<Args>(args)...));
    }

    T* Get() const { return m_slot && *m_slot ? m_object : nullptr; }
    explicit operator bool() const { return Get() != nullptr; }
    T* operator->() const { return &**this; }
    T& operator*() const {
        T* object = Get();
        if (!object) [[unlikely]]
            ThrowEmpty(&TypeName<T>);
        return *object;
    }
    /// By identity, not by content.
    template <typename U>
    bool operator==(const Asset<U>& other) const {
        return m_slot == other.m_slot;
    }
    bool operator==(std::nullptr_t) const { return Get() == nullptr; }

    /// The same asset as a more special kind; none when it isn't one.
    template <typename U>
    Asset<U> As() const {
        Asset<U> special;
        special.m_object = dynamic_cast<U*>(Get());
        if (special.m_object) special.m_slot = m_slot;
        return special;
    }

    void Destroy() {
        if (m_slot) m_slot->reset();
    }
    /// Handles of this asset, this one included.
    long Holders() const { return m_slot.use_count(); }

private:
    template <typename U>
    friend class Asset;
    template <typename U>
    friend class WeakAsset;

    T* m_object = nullptr;
    std::shared_ptr<std::shared_ptr<void>> m_slot;
};

/// Finds an asset again for as long as somebody holds it.
template <typename T>
class WeakAsset {
public:
    WeakAsset() = default;
    explicit WeakAsset(const Asset<T>& asset) : m_object(asset.m_object), m_slot(asset.m_slot) {}

    Asset<T> Lock() const {
        Asset<T> asset;
        asset.m_object = m_object;
        asset.m_slot = m_slot.lock();
        return asset;
    }

private:
    T* m_object = nullptr;
    std::weak_ptr<std::shared_ptr<void>> m_slot;
};

}  // namespace engine
