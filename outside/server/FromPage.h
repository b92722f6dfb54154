#pragma once

#include "outside/server/Json.h"
#include "outside/server/LocalServer.h"

namespace outside {

/// A handler for what this server's own pages ask for in JSON. Cookies come along by themselves, so pages of
/// other sites get no answer: they can't send this type without asking first.
inline LocalServer::Handler FromPage(
    std::function<void(const nlohmann::ordered_json& body, const Request& request, const Reply& reply)>
        answer) {
    return [answer = std::move(answer)](const Request& request, Reply reply) {
        if (request.Header("Content-Type") != "application/json") return (void)reply.Status(415).Send("");
        try {
            answer(ParseJson(request.body), request, reply);
        } catch (const nlohmann::ordered_json::exception&) {
            reply.Status(400).Send("");
        }
    };
}

}  // namespace outside
