#pragma once

#include "outside/server/Answer.h"
#include "outside/server/Fault.h"

#include <cstdint>
#include <string>

namespace outside {

/// What is sent as a response: `head` is the status line with the headers; `from` and `count` select the
/// bytes of the body.
struct Delivery {
    int status = 200;
    std::string head;
    uint64_t from = 0;
    uint64_t count = 0;
};

/// Plans how to send an answer that has a `wholeBody`. `range` is the request's Range header, such as
/// "bytes=5-", or empty. The header is ignored if it names several ranges, or if the answer's status isn't
/// 200. Faults can change the range and the Content-Length.
Delivery PlanDelivery(const Answer& answer, const std::string& range, const Fault& fault);

/// Returns the status line and headers of a streamed answer. Its body is sent in chunks unless the handler
/// has set the Content-Length.
std::string StreamHead(const Answer& answer);

}  // namespace outside
