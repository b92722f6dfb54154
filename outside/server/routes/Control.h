#pragma once

#include "outside/server/LocalServer.h"

namespace outside {

/// Returns a handler that calls `handler` only if the request has the server's control key in the header
/// "X-Control-Key"; otherwise the response has status 403. If `handler` throws, the response has status 400
/// and the error's text.
LocalServer::Handler RequireControlKey(const LocalServer& server, LocalServer::Handler handler);

}  // namespace outside
