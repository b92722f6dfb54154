#pragma once

#include <string>

namespace content {

/// Makes the scene "Theatre": its models and the pool's list of seats below `assets`, the ring stands' seats
/// in `resources`, "Theatre.json" and "theatre.places.json" in `scenes`.
void WriteTheatre(const std::string& assets, const std::string& resources, const std::string& scenes);

}  // namespace content
