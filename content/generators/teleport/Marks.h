#pragma once

#include <string>

namespace content {

/// Writes the models that show headset users where they can teleport, "Models/Teleport/NAME.glb". Also writes
/// the mask that darkens the edges of the view during a teleport, "Pictures/Teleport/Mask.png". Both folders
/// are below `assets`.
void WriteTeleportMarks(const std::string& assets);

}  // namespace content
