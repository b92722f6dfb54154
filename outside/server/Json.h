#pragma once

#include <nlohmann/json.hpp>

#include <string>
#include <string_view>

#include "outside/server/Limits.h"
#include "outside/server/Reply.h"

namespace outside {

using Json = nlohmann::ordered_json;

/// Returns false if a JSON text has too many levels or values. Processing JSON recurses into each level, and
/// compares each new key with all earlier ones, so such a text could crash or block the server. This function
/// only counts brackets and commas, so invalid JSON may pass.
inline bool IsWithinLimits(std::string_view json) {
    int depth = 0;
    size_t values = 1;
    for (size_t at = 0; at < json.size(); ++at) {
        const char letter = json[at];
        if (letter == '"') {
            while (++at < json.size() && json[at] != '"') at += json[at] == '\\';
        } else if (letter == '[' || letter == '{') {
            ++values;
            if (++depth > limits::JsonDepth) return false;
        } else if (letter == ']' || letter == '}') {
            --depth;
        } else if (letter == ',' && ++values > limits::JsonValues) {
            return false;
        }
    }
    return values <= limits::JsonValues;
}

/// Parses a JSON text from outside the server. Use this for all such texts, since it also rejects those that
/// could do harm (see IsWithinLimits()). For invalid or harmful texts, throws a JSON exception, or returns a
/// discarded value if `throws` is false.
template <class Form = Json>
Form ParseJson(std::string_view text, bool throws = true) {
    return Form::parse(IsWithinLimits(text) ? text : "", nullptr, throws);
}

/// Sends `json` as the whole response. Texts of users may contain invalid UTF-8: it is replaced by U+FFFD, so
/// that the response still succeeds.
inline void Send(const Reply& reply, const Json& json) {
    reply.Send(json.dump(-1, ' ', false, Json::error_handler_t::replace), "application/json");
}

}  // namespace outside
