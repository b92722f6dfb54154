#pragma once

#include "outside/server/LocalServer.h"

namespace outside {

/// Adds the routes of every file in this folder.
///
/// To add a group of routes, create a file NAME.cpp here with the function AddNAME(), and add NAME to the
/// list in Routes.cpp.
void AddRoutes(LocalServer& server);

}  // namespace outside
