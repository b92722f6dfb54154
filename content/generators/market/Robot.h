#pragma once

#include <string>

namespace content {

/// Writes the assistant's robot, 60 cm high, its middle at the origin; it looks to z > 0. Its part "Face" is a
/// screen for a film of 256 x 184. It idles, greets with a wave, and points ahead.
void WriteRobot(const std::string& path);

}  // namespace content
