#pragma once

#include <string>

namespace content {

/// Writes the six soft sounds of teleporting, "Sounds/Teleport/NAME.wav" below `assets`.
void WriteTeleportSounds(const std::string& assets);

}  // namespace content
