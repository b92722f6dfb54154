#pragma once

#include <string>

namespace content {

/// Writes the scene "Theatre", its models and the list of seats for SeatsPool to the folders "scenes" and
/// "assets" of `package`, which clients download on the way to the theatre. The folder `client` gets the
/// files that are shipped with the client: the chair, the seats of the ring stands, and
/// "Theatre.places.json", which the server reads.
void WriteTheatre(const std::string& package, const std::string& client);

}  // namespace content
