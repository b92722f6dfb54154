#pragma once

#include <chrono>
#include <cstdint>

namespace outside {

/// Since 1970.
inline uint64_t UtcMilliseconds() {
    using namespace std::chrono;
    return static_cast<uint64_t>(duration_cast<milliseconds>(system_clock::now().time_since_epoch()).count());
}

}  // namespace outside
