#pragma once

#include <string>

#include "outside/looks/LookGenerator.h"

namespace content {

/// Number of different spectators. SeatsPool uses each of them many times.
constexpr int SpectatorCount = 20;

/// Writes the figures of spectators, which sit in the theatre by the thousand:
/// "mobile/Crowd/Spectator_1.prefab" and so on. They look like the people on the town square.
///
/// All their animations are in one texture, "Crowd.animset", in which each figure has its own bones. So all
/// figures share one material, and yet move differently. SeatsPool leans seated figures back by 20 degrees
/// and raises them by a metre; the templates compensate for both. `generator` must know the models below
/// `assets`.
void WriteSpectators(const std::string& assets, outside::looks::LookGenerator& generator);

}  // namespace content
