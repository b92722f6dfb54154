#pragma once

#include <functional>
#include <optional>
#include <string>

/// Functions of this library for the other native libraries, qelb_world and qelb_rtc.
namespace qelb {

/// Queues `delivery`, which runs inside the next frame_update(). May be called on any thread.
void Post(std::function<void()> delivery);

/// Copies the bytes into a new buffer, which the receiver must release. Returns null for `std::nullopt`, and
/// a buffer of length 0 for an empty string.
void* NewBuffer(const std::optional<std::string>& bytes);
void Release(void* buffer);

/// Returns one of the strings that were passed to frame_init(), or an empty string if it's missing.
std::string Option(const std::string& name);

/// Passes a line to the client's log callback. `level`: from 0 (debug) to 3 (error), as for frame_log_cb.
/// Don't log secrets.
void Log(int level, const std::string& line);

}  // namespace qelb
