#pragma once

#include "outside/server/Json.h"
#include "outside/server/Reply.h"

namespace outside::speech {

// The form in which the chat and speech services answer. What a user has said or typed stands in no error.

inline Json Success(Json data) {
    return {{"error_code", "suc0000"}, {"error_msg", ""}, {"data", std::move(data)}};
}
inline Json Failure(const char* code, const char* message) {
    return {{"error_code", code}, {"error_msg", message}};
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
