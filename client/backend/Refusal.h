#pragma once

#include <cstdint>

namespace Telvo::Zuzi::QEL::RestApi::Protocol {

/// Whether an HTTP status says that the same request will never be answered. A server that is too busy, or
/// has waited too long, only wants it later.
constexpr bool IsRefusal(int64_t status) {
    constexpr int64_t WaitedTooLong = 408, TooBusy = 429;
    return status / 100 == 4 && status != WaitedTooLong && status != TooBusy;
}

}  // namespace Telvo::Zuzi::QEL::RestApi::Protocol
