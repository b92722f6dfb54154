#pragma once

#include "outside/server/LocalServer.h"

namespace outside {

/// Adds the routes of every file in this folder.
///
/// A new group of routes is one file here with one function, and one line in the list of Routes.cpp.
void AddRoutes(LocalServer& server);

}  // namespace outside
