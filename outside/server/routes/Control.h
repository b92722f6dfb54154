#pragma once

#include "outside/server/LocalServer.h"

namespace outside {

/// Answers only who has the server's control key, in the header "X-Control-Key". What the handler throws
/// becomes the answer to a bad request.
LocalServer::Handler Guarded(const LocalServer& server, LocalServer::Handler handler);

}  // namespace outside
