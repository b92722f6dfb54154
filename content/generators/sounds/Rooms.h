#pragma once

#include <string>

namespace content {

/// Writes what the server plays in its rooms: the wind over the square, and the show's music.
void WriteRoomSounds(const std::string& folder);

}  // namespace content
