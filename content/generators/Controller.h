#pragma once

#include <string>

namespace content {

/// Writes "Models/Controller.glb", the model of a controller. The client shows it in each of the user's hands
/// that holds nothing else.
void WriteController(const std::string& assets);

}  // namespace content
