#pragma once

#include <cstdint>
#include <memory>
#include <optional>
#include <string>

#include "engine/base/Delegate.h"

namespace Telvo::Zuzi::QEL::World::Protocol::Defines {

/// A text argument that may be omitted: `std::nullopt` omits it, an empty string is sent as it is.
using Text = std::optional<std::string>;

namespace detail {

template <typename... T>
struct CallbackOf;
template <>
struct CallbackOf<> {
    using Type = engine::Delegate<void(int32_t s)>;
};
template <typename M>
struct CallbackOf<M> {
    using Type = engine::Delegate<void(int32_t s, std::shared_ptr<M> t)>;
};
template <typename T, typename M>
struct CallbackOf<T, M> {
    using Type = engine::Delegate<void(T s, M m)>;
};
template <typename T, typename M, typename D>
struct CallbackOf<T, M, D> {
    using Type = engine::Delegate<void(T s, M m, int32_t k, const D& d)>;
};

}  // namespace detail

/// Callback types of the world and social services:
///
///     Function::Callback<>             (status)
///     Function::Callback<RoleList>     (status, record); the record may be null
///
/// Status 0 means success, any other status is a value of EnumErrorCode. Each request calls its callback
/// once, on the main thread. If the callback is null, the response is ignored.
struct Function {
    template <typename... T>
    using Callback = typename detail::CallbackOf<T...>::Type;
};

}  // namespace Telvo::Zuzi::QEL::World::Protocol::Defines

namespace Telvo::Zuzi::QEL::World::Protocol {

// Lets the service interfaces use the records without the prefix `Defines::`.
using namespace Defines;

}  // namespace Telvo::Zuzi::QEL::World::Protocol
