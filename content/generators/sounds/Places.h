#pragma once

#include <string>

namespace content {

/// Writes what goes on and on in spaces, each to be heard from its place: "Sounds/Places/NAME.wav" below
/// `assets`.
void WritePlaceSounds(const std::string& assets);

}  // namespace content
