#pragma once

#include <chrono>
#include <cstdint>
#include <ctime>
#include <string>

namespace outside {

/// Returns the current time in milliseconds since 1970.
inline uint64_t UtcMilliseconds() {
    using namespace std::chrono;
    return static_cast<uint64_t>(duration_cast<milliseconds>(system_clock::now().time_since_epoch()).count());
}

/// Returns the current time in UTC. `format` is as for strftime().
inline std::string UtcText(const char* format) {
    const std::time_t now = std::time(nullptr);
    std::tm parts;
    gmtime_r(&now, &parts);
    char text[64];
    const size_t length = std::strftime(text, sizeof text, format, &parts);
    return std::string(text, length);
}

}  // namespace outside
