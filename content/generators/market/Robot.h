#pragma once

#include <string>

namespace content {

/// Writes the model of the little robot that accompanies the assistant, a character who answers questions.
/// The robot is 60 cm high, with its middle at the origin, and looks towards z > 0. Its part "Face" is a
/// screen for a film of 256 x 184 pixels. The model has three clips: the robot idles, waves to greet the
/// user, and points ahead.
void WriteRobot(const std::string& path);

}  // namespace content
