#pragma once

#include <string>

namespace content {

/// Makes the scene "Theatre" with its models and the pool's list of seats, in the folders "scenes" and
/// "assets" of `package`. Below `client` goes what comes with the client: the chair, the ring stands' seats,
/// and for the world "Theatre.places.json".
void WriteTheatre(const std::string& package, const std::string& client);

}  // namespace content
