#pragma once

#include "outside/server/Json.h"
#include "outside/server/LocalServer.h"

namespace outside {

/// Returns a handler that accepts only JSON requests from this server's own web pages, and passes them to
/// `answer`.
inline LocalServer::Handler OnlyOwnPages(
    std::function<void(const nlohmann::ordered_json& body, const Request& request, const Reply& reply)>
        answer) {
    return [answer = std::move(answer)](const Request& request, Reply reply) {
        // Browsers add the user's cookies to requests from other sites too, but those sites can't send this
        // content type without a CORS preflight.
        if (request.Header("Content-Type") != "application/json") {
            reply.Status(415).Send("");
            return;
        }

        try {
            answer(ParseJson(request.body), request, reply);
        } catch (const nlohmann::ordered_json::exception&) {
            reply.Status(400).Send("");
        }
    };
}

}  // namespace outside
