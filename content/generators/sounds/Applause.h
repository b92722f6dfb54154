#pragma once

#include <string>

namespace content {

/// Writes what is heard in the theatre beside the music: one pair of hands, a whole house of them, and the
/// gong. They are "Sounds/Theatre/NAME.wav" below `assets`.
void WriteApplause(const std::string& assets);

}  // namespace content
