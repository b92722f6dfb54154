#pragma once

#include <string>

namespace content {

/// Makes the scene "Plaza": its models below `assets`, "Plaza.json" and "plaza.places.json" in `scenes`.
void WriteSquare(const std::string& assets, const std::string& scenes);

}  // namespace content
