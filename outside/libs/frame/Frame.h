#pragma once

#include <functional>
#include <optional>
#include <string>

/// What the other libraries use of this one.
namespace qelb {

/// Runs `delivery` on the pumping thread, from inside a later frame_update. From any thread.
void Post(std::function<void()> delivery);

/// A buffer with a copy of the bytes, which the receiver releases. None gives null, an empty text a buffer of
/// length 0.
void* HandOut(const std::optional<std::string>& bytes);
void Release(void* buffer);

/// One of the texts that frame_init was given; empty when absent.
std::string Option(const std::string& name);

/// To the host's log callback, levels as there. No secrets.
void Log(int level, const std::string& line);

}  // namespace qelb
