#pragma once

#include <memory>

#include "outside/server/LocalServer.h"
#include "outside/server/world/Town.h"

namespace outside::world {

/// Adds the routes for the web page of the coin shop, which shows the user's coins and sells more.
void AddShop(LocalServer& server, const std::shared_ptr<Town>& town);

}  // namespace outside::world
