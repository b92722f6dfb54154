#pragma once

#include <string>

namespace content {

/// Writes the background sounds that the server plays in its voice rooms, in which people hear each other:
/// the wind over the town square, and the music of the light show.
void WriteRoomSounds(const std::string& folder);

}  // namespace content
