#pragma once

#include <atomic>
#include <compare>
#include <cstdint>
#include <functional>
#include <type_traits>

#include "engine/base/Maybe.h"

namespace engine {

/// The base class of scene objects and components. They can be destroyed while a Ref still points to them.
///
/// Destroy them with SceneObject::Destroy() and Component::Remove(), never with `delete`. Don't derive plain
/// records from this class; share them by `std::shared_ptr`.
class Object {
public:
    Object(const Object&) = delete;
    Object& operator=(const Object&) = delete;

    /// Returns the object's id. Ids count up from 1 and are never reused in this process.
    int32_t InstanceId() const { return m_id; }

    /// Tells whether an object still exists: `id` is the object's id until the object is destroyed, and
    /// another value after that. These records are never freed, so a Ref can check `id` at any time.
    struct Life {
        std::atomic<int32_t> id{0};

        bool HasId(int32_t other) const { return id.load(std::memory_order_relaxed) == other; }
    };
    const Life* GetLife() const { return m_life; }

protected:
    Object();
    virtual ~Object();

    /// Makes every Ref to this object null.
    void InvalidateRefs();
    bool Alive() const { return m_life->HasId(m_id); }

private:
    Life* m_life;
    int32_t m_id;
};

/// A reference to an engine object, or to an interface that such an object implements. It becomes null when
/// the object is destroyed.
///
/// A Ref is cheap to copy and to check. Functions take and return plain pointers, which are valid until the
/// running callback ends; to keep one for longer, store it as a Ref. Dereferencing a null Ref throws an
/// EmptyReferenceError. A null Ref equals `nullptr`. Comparisons with other Refs, and the hash, use the
/// object's id, which a Ref keeps after the object is destroyed. So a Ref can be the key of a map.
template <typename T>
class Ref {
public:
    Ref() = default;
    Ref(std::nullptr_t) {}
    Ref(T* object) : m_object(object) {
        if (!object) return;
        // The Ref is null as soon as the id in `m_life` isn't `m_id` any more.
        const Object& self = ObjectOf(*object);
        m_life = self.GetLife();
        m_id = self.InstanceId();
    }
    template <typename U>
    requires std::is_convertible_v<U*, T*> Ref(Maybe<U> object) : Ref(static_cast<T*>(object.Get())) {}
    template <typename U>
    requires std::is_convertible_v<U*, T*> Ref(const Ref<U>& other)
        : m_object(other.m_object), m_life(other.m_life), m_id(other.m_id) {}

    /// Returns the object, or null if it's destroyed or the Ref was never set.
    T* Get() const { return *this ? m_object : nullptr; }
    explicit operator bool() const { return m_life && m_life->HasId(m_id); }
    T* operator->() const { return &**this; }
    T& operator*() const {
        if (!*this) [[unlikely]]
            ThrowEmpty(&TypeName<T>);
        return *m_object;
    }

    /// Returns whether the Ref was set to an object, which may be destroyed by now.
    bool WasSet() const { return m_life != nullptr; }
    /// Returns the object's instance id, even if the object is destroyed; 0 if the Ref was never set.
    int32_t Id() const { return m_id; }

    template <typename U>
    bool operator==(const Ref<U>& other) const {
        return m_id == other.Id();
    }
    template <typename U>
    bool operator==(const U* object) const {
        return object ? m_id == ObjectOf(*object).InstanceId() : !*this;
    }
    template <typename U>
    bool operator==(Maybe<U> object) const {
        return *this == object.Get();
    }
    bool operator==(std::nullptr_t) const { return !*this; }
    std::strong_ordering operator<=>(const Ref& other) const { return m_id <=> other.m_id; }

private:
    template <typename U>
    friend class Ref;

    /// Returns `object` as an Object. An interface isn't derived from Object, but the class behind it is.
    template <typename U>
    static const Object& ObjectOf(const U& object) {
        if constexpr (std::is_base_of_v<Object, U>)
            return object;
        else
            return dynamic_cast<const Object&>(object);
    }

    T* m_object = nullptr;
    const Object::Life* m_life = nullptr;
    int32_t m_id = 0;
};

template <typename T>
Ref(T*) -> Ref<T>;
template <typename T>
Ref(Maybe<T>) -> Ref<T>;

}  // namespace engine

template <typename T>
struct std::hash<engine::Ref<T>> {
    size_t operator()(const engine::Ref<T>& ref) const { return std::hash<int32_t>()(ref.Id()); }
};
