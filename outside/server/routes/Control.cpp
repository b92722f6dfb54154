#include "outside/server/routes/Control.h"

#include <exception>

namespace outside {

LocalServer::Handler RequireControlKey(const LocalServer& server, LocalServer::Handler handler) {
    return [&server, handler = std::move(handler)](const Request& request, Reply reply) {
        if (request.Header("X-Control-Key") != server.Options().controlKey) {
            reply.Status(403).Send("the control key is missing or wrong\n");
            return;
        }
        try {
            handler(request, reply);
        } catch (const std::exception& error) {
            reply.Status(400).Send(std::string(error.what()) + "\n");
        }
    };
}

}  // namespace outside
