#pragma once

#include <string>

namespace content {

/// Writes the ringing tone, which repeats, and the soft sounds of calls and of the microphone's button:
/// "Sounds/Voice/NAME.wav" below `assets`.
void WriteCallSounds(const std::string& assets);

}  // namespace content
