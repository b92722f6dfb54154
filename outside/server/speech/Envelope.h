#pragma once

#include "outside/server/Json.h"
#include "outside/server/Reply.h"

namespace outside::speech {

// The response format of the chat and speech services. Never put what a user has said or typed into an error.

inline Json Success(Json data) {
    return {{"error_code", "suc0000"}, {"error_msg", ""}, {"data", std::move(data)}};
}
inline Json Failure(const char* code, const char* message) {
    return {{"error_code", code}, {"error_msg", message}};
}

/// Parses the request and passes it to `handler`, which sends the response. If the request is invalid or
/// lacks a value that `handler` reads, sends an error.
template <class Handler>
void Respond(const std::string& request, const Reply& reply, const Handler& handler) {
    try {
        handler(ParseJson(request));
    } catch (const Json::exception&) {
        Send(reply, Failure("err4000", "the request can't be read"));
    }
}

}  // namespace outside::speech
