#pragma once

#include <string>

#include "outside/looks/Composer.h"

namespace content {

/// Makes the scene "Plaza": its models below `assets`, "Plaza.json" and "Plaza.places.json" in `scenes`.
void WriteSquare(const std::string& assets, const std::string& scenes, outside::looks::Composer& looks);

}  // namespace content
