#pragma once

#include <cstdint>

namespace Telvo::Zuzi::QEL::RestApi::Protocol {

/// Returns whether an HTTP status means that the server will never accept this request, so that a retry is
/// useless. After a timeout, or if the server is too busy, a later retry may succeed.
constexpr bool IsPermanentError(int64_t status) {
    constexpr int64_t WaitedTooLong = 408, TooBusy = 429;
    return status / 100 == 4 && status != WaitedTooLong && status != TooBusy;
}

}  // namespace Telvo::Zuzi::QEL::RestApi::Protocol
