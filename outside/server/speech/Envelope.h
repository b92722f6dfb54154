#pragma once

#include <nlohmann/json.hpp>

#include "outside/server/Json.h"
#include "outside/server/Reply.h"

namespace outside::speech {

using Json = nlohmann::ordered_json;

// The form in which the chat and speech services answer. What a user has said or typed stands in no error.

inline Json Success(Json data) {
    return {{"error_code", "suc0000"}, {"error_msg", ""}, {"data", std::move(data)}};
}
inline Json Failure(const char* code, const char* message) {
    return {{"error_code", code}, {"error_msg", message}};
}
inline void Send(const Reply& reply, const Json& envelope) {
    reply.Send(envelope.dump(-1, ' ', false, Json::error_handler_t::replace), "application/json");
}

/// Reads the request and sends what the handler makes of it; a request that lacks something gets an error.
template <class Handler>
void Respond(const std::string& request, const Reply& reply, const Handler& handler) {
    try {
        handler(ParseJson(request));
    } catch (const Json::exception&) {
        Send(reply, Failure("err4000", "the request can't be read"));
    }
}

}  // namespace outside::speech
