#pragma once

#include <vector>

namespace content {

/// Returns slow evening music in D, with struck bars, strings and a bass.
std::vector<float> EveningMusic();
/// Returns faster music for a light show, with a drum that the lights follow.
std::vector<float> LightShowMusic();

}  // namespace content
