#pragma once

#include <string>

namespace content {

/// Writes what shows where a headset's user can go: the rings, a target's marks, and the picture that darkens
/// the edges of the view; "Models/Teleport/NAME.glb" and "Pictures/Teleport/Mask.png" below `assets`.
void WriteTeleportMarks(const std::string& assets);

}  // namespace content
