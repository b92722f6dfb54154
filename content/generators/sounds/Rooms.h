#pragma once

#include <string>

namespace content {

/// Writes what the server plays in its rooms: the sounds of the square with their places, and the show's
/// music.
void WriteRoomSounds(const std::string& folder);

}  // namespace content
