#pragma once

#include <string>

#include "outside/looks/Composer.h"

namespace content {

/// People of the square as they sit in a theatre by the thousand: "mobile/Crowd/Spectator_1.prefab" and on.
///
/// Their animations stand in one texture ("Crowd.animset"): each has bones of its own there, so that one
/// material serves all and everybody moves in a different way. Whoever puts them on chairs leans them back by
/// 20 degrees and lifts them by a metre; the templates take both back. The composer has to know the models
/// below `assets`.
void WriteSpectators(const std::string& assets, outside::looks::Composer& composer);

}  // namespace content
