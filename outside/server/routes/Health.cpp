#include "outside/server/routes/Routes.h"

namespace outside {

/// Tells at /control/health that this server lives and which one it is: the access key names it.
void AddHealth(LocalServer& server) {
    server.Route("GET", "/control/health", [&server](const Request&, Reply reply) {
        reply.Send("{\"accessKey\":\"" + server.Options().accessKey + "\"}", "application/json");
    });
}

}  // namespace outside
