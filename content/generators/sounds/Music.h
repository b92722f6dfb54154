#pragma once

#include <vector>

namespace content {

/// A slow evening in D, for bars, strings and a bass.
std::vector<float> EveningMusic();
/// Quicker, with a drum that the lights follow.
std::vector<float> ShowMusic();

}  // namespace content
