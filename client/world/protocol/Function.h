#pragma once

#include <cstdint>
#include <memory>
#include <optional>
#include <string>

#include "engine/base/Delegate.h"

namespace Telvo::Zuzi::QEL::World::Protocol::Defines {

/// A text that a request may leave out, which isn't the same as an empty one.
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

/// The handlers of the world and social services. A handler may be none: then the answer is dropped.
///
///     Function::Callback<>             (status)
///     Function::Callback<RoleList>     (status, record); the record may be none
///
/// Status 0 is success, any other one is a number of EnumErrorCode. Each request calls its handler once, on
/// the main thread.
struct Function {
    template <typename... T>
    using Callback = typename detail::CallbackOf<T...>::Type;
};

}  // namespace Telvo::Zuzi::QEL::World::Protocol::Defines

namespace Telvo::Zuzi::QEL::World::Protocol {

// The interfaces speak in these records throughout.
using namespace Defines;

}  // namespace Telvo::Zuzi::QEL::World::Protocol
