#pragma once

#include "outside/server/LocalServer.h"
#include "outside/server/world/Town.h"

namespace outside::world {

/// Adds the routes that return the portrait of a user or resident, and those with which users set their own
/// portraits.
void AddPortraits(LocalServer& server, const std::shared_ptr<Town>& town);

}  // namespace outside::world
