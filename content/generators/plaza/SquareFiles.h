#pragma once

#include <string>

#include "outside/looks/LookGenerator.h"

namespace content {

/// Writes the scene "Plaza", the town square: its models and teleport targets to `assets`, "Plaza.json" and
/// "Plaza.places.json" to `scenes`. `looks` composes the people who always sit there.
void WriteSquare(const std::string& assets, const std::string& scenes, outside::looks::LookGenerator& looks);

}  // namespace content
