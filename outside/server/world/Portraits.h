#pragma once

#include "outside/server/LocalServer.h"
#include "outside/server/world/Town.h"

namespace outside::world {

/// Answers which portrait somebody has, a resident's or the one that a user has set, and sets it.
void AddPortraits(LocalServer& server, const std::shared_ptr<Town>& town);

}  // namespace outside::world
