#pragma once

#include <cstddef>
#include <string>
#include <type_traits>

#include "engine/base/TypeName.h"

namespace engine {

/// Throws an EmptyReferenceError that names the type.
[[noreturn]] void ThrowEmpty(const std::string& (*typeName)());

/// The result of a look-up: a plain pointer that is null if nothing was found.
///
///     if (const auto camera = Owner().GetComponentBelow<Camera>()) camera->SetEnabled(false);
///     Owner().GetComponent<Label>()->SetText("Hello");    // throws when there is no label
///
/// A Maybe is valid until the running callback ends. Dereferencing a null one throws an EmptyReferenceError.
/// This ends the callback, and the log names the missing type.
template <typename T>
class Maybe {
public:
    Maybe() = default;
    Maybe(std::nullptr_t) {}
    Maybe(T* object) : m_object(object) {}
    template <typename U>
    requires(std::is_convertible_v<U*, T*> && !std::is_same_v<U, T>) Maybe(Maybe<U> other)
        : m_object(other.Get()) {}

    T* Get() const { return m_object; }
    operator T*() const { return m_object; }
    T* operator->() const { return &**this; }
    T& operator*() const {
        if (!m_object) [[unlikely]]
            ThrowEmpty(&TypeName<T>);
        return *m_object;
    }

private:
    T* m_object = nullptr;
};

}  // namespace engine
