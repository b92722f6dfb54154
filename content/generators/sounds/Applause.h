#pragma once

#include <string>

namespace content {

/// Writes what is heard in the theatre beside the music, "Sounds/Theatre/NAME.wav": one pair of hands below
/// `assets`, a whole house of them and the gong below `theatreAssets`.
void WriteApplause(const std::string& assets, const std::string& theatreAssets);

}  // namespace content
