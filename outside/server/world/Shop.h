#pragma once

#include <memory>

#include "outside/server/LocalServer.h"
#include "outside/server/world/Town.h"

namespace outside::world {

/// What the page of the coin shop asks for: the balance, and more coins.
void AddShop(LocalServer& server, const std::shared_ptr<Town>& town);

}  // namespace outside::world
