#pragma once

#include <string>

namespace content {

/// Writes looping background sounds for places in the world, such as a fountain and a café, as
/// "Sounds/Places/NAME.wav" below `assets`.
void WritePlaceSounds(const std::string& assets);

}  // namespace content
