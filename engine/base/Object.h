#pragma once

#include <atomic>
#include <compare>
#include <cstdint>
#include <functional>
#include <type_traits>

#include "engine/base/Maybe.h"

namespace engine {

/// The base of everything that others point to and that can be destroyed under them: scene objects and
/// components.
///
/// Not for plain records, which are shared by `std::shared_ptr`. Objects are ended by
/// SceneObject::Destroy() and Component::Remove(), never by `delete`.
class Object {
public:
    Object(const Object&) = delete;
    Object& operator=(const Object&) = delete;

    /// A running number from 1, never used again in this process.
    int32_t InstanceId() const { return m_id; }

    /// Holds the id while the object lives and 0 afterwards. Its memory is never given back, so that a
    /// reference may ask at any time.
    struct Life {
        std::atomic<int32_t> id{0};

        bool Is(int32_t other) const { return id.load(std::memory_order_relaxed) == other; }
    };
    const Life* GetLife() const { return m_life; }

protected:
    Object();
    virtual ~Object();

    /// From here on every reference reads as none.
    void EndLife();
    bool Alive() const { return m_life->Is(m_id); }

private:
    Life* m_life;
    int32_t m_id;
};

/// A checked reference to an engine object, or to an interface that one implements; it reads as none once the
/// object is destroyed.
///
/// Cheap to copy and to ask. Functions take and return plain pointers, which are good until the running
/// callback ends; whatever is kept longer is kept as a Ref. Using one that is none throws an
/// EmptyReferenceError. Equality and hash go by identity, which outlives the object, so a Ref may be a map's
/// key.
template <typename T>
class Ref {
public:
    Ref() = default;
    Ref(std::nullptr_t) {}
    Ref(T* object) : m_object(object) {
        if (!object) return;
        const Object& self = ObjectOf(*object);
        m_life = self.GetLife();
        m_id = self.InstanceId();
    }
    template <typename U>
    requires std::is_convertible_v<U*, T*> Ref(Maybe<U> object) : Ref(static_cast<T*>(object.Get())) {}
    template <typename U>
    requires std::is_convertible_v<U*, T*> Ref(const Ref<U>& other)
        : m_object(other.m_object), m_life(other.m_life), m_id(other.m_id) {}

    /// None when never set or destroyed.
    T* Get() const { return *this ? m_object : nullptr; }
    explicit operator bool() const { return m_life && m_life->Is(m_id); }
    T* operator->() const { return &**this; }
    T& operator*() const {
        if (!*this) [[unlikely]]
            ThrowEmpty(&TypeName<T>);
        return *m_object;
    }

    /// True also for a destroyed object.
    bool WasSet() const { return m_life != nullptr; }
    /// The object's instance id, also after its end; 0 when never set.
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
