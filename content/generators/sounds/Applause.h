#pragma once

#include <string>

namespace content {

/// Writes the theatre's sounds, except for the music, as "Sounds/Theatre/NAME.wav". The clapping of one
/// person is written below `assets`; the applause of a full house and the gong, below `theatreAssets`.
void WriteApplause(const std::string& assets, const std::string& theatreAssets);

}  // namespace content
