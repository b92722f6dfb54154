#pragma once

#include <string>

namespace content {

/// Writes the sounds of calls and of the microphone button, "Sounds/Voice/NAME.wav" below `assets`. The
/// ringtone can be played in a loop.
void WriteCallSounds(const std::string& assets);

}  // namespace content
