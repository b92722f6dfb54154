#pragma once

#include "outside/server/Answer.h"
#include "outside/server/Fault.h"

#include <cstdint>
#include <string>

namespace outside {

/// The head of an answer and the part of its whole body that travels.
struct Delivery {
    int status = 200;
    std::string head;
    uint64_t from = 0;
    uint64_t count = 0;
};

/// Applies the range asked for ("bytes=5-", or empty for none) and the faults that concern it. Only status
/// 200 honours a range; several ranges at once count as none.
Delivery PlanDelivery(const Answer& answer, const std::string& range, const Fault& fault);

/// The head of an answer without a known length, unless the handler has set one.
std::string StreamHead(const Answer& answer);

}  // namespace outside
