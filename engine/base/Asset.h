#pragma once

#include <memory>
#include <string>
#include <type_traits>
#include <utility>

#include "engine/base/Maybe.h"

namespace engine {

/// A reference-counted handle of an asset: a texture, mesh, material, clip, template or text.
///
/// The asset is freed together with its last handle. Destroy() frees it at once and makes all its handles
/// null. Dereferencing a null handle throws an EmptyReferenceError. Handles convert like pointers: an
/// Asset<RenderTexture> can be passed as an Asset<Texture>.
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
    /// Returns whether both handles refer to the same asset. Doesn't compare its content.
    template <typename U>
    bool operator==(const Asset<U>& other) const {
        return m_slot == other.m_slot;
    }
    bool operator==(std::nullptr_t) const { return Get() == nullptr; }

    /// Returns the same asset as a handle of the derived class U, or null if the asset isn't a U.
    template <typename U>
    Asset<U> As() const {
        Asset<U> derived;
        derived.m_object = dynamic_cast<U*>(Get());
        if (derived.m_object) derived.m_slot = m_slot;  // the slot owns the asset
        return derived;
    }

    void Destroy() {
        if (m_slot) m_slot->reset();
    }
    /// Returns the number of handles of this asset, including this one.
    long HandleCount() const { return m_slot.use_count(); }

private:
    template <typename U>
    friend class Asset;
    template <typename U>
    friend class WeakAsset;

    T* m_object = nullptr;
    /// Owns the asset. All its handles share this slot, so Destroy() empties it for all of them. Null if the
    /// handle was made without an asset.
    std::shared_ptr<std::shared_ptr<void>> m_slot;
};

/// A handle that doesn't keep its asset alive.
template <typename T>
class WeakAsset {
public:
    WeakAsset() = default;
    explicit WeakAsset(const Asset<T>& asset) : m_object(asset.m_object), m_slot(asset.m_slot) {}

    /// Returns an ordinary handle, or a null one if the asset has been freed.
    Asset<T> Lock() const {
        // If the asset has been freed, its slot is gone or empty. Either makes the new handle null.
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
