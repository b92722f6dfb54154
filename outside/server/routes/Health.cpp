#include "outside/server/routes/Routes.h"

namespace outside {

/// Adds /control/health, which shows that the server is running. The response contains the access key, by
/// which callers recognise their own server.
void AddHealth(LocalServer& server) {
    server.Route("GET", "/control/health", [&server](const Request&, Reply reply) {
        reply.Send("{\"accessKey\":\"" + server.Options().accessKey + "\"}", "application/json");
    });
}

}  // namespace outside
