#pragma once

#include <string>

namespace content {

/// Puts the pictures that the scene "Spectators" takes together to the sheets of all crowds, and says in
/// texts what is where. `pictures` is that scene's folder "spectators"; the sheets go to `resources`.
void WriteSheets(const std::string& pictures, const std::string& resources);

}  // namespace content
