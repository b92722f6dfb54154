#pragma once

#include <string>

namespace content {

/// Writes "Models/Controller.glb", what a hand of the rig shows while it holds nothing.
void WriteController(const std::string& assets);

}  // namespace content
