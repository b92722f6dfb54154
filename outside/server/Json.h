#pragma once

#include <nlohmann/json.hpp>

#include <string>
#include <string_view>
#include <utility>

#include "outside/server/Limits.h"
#include "outside/server/Reply.h"

namespace outside {

using Json = nlohmann::ordered_json;

/// Returns the position of the quotation mark that ends the string which begins at `json[start]`. If none
/// ends it, returns a position behind the text.
inline size_t FindEndOfString(std::string_view json, size_t start) {
    size_t at = start + 1;
    while (at < json.size() && json[at] != '"') {
        // Skip the character after a backslash, too: it may be a quotation mark that belongs to the string.
        const bool isEscape = json[at] == '\\';
        at += isEscape ? 2 : 1;
    }
    return at;
}

/// Returns false if a JSON text has too many levels or values. Processing JSON recurses into each level, and
/// compares each new key with all earlier ones, so such a text could crash or block the server. This function
/// only counts brackets and commas, so invalid JSON may pass.
inline bool IsWithinLimits(std::string_view json) {
    int depth = 0;
    size_t values = 1;
    for (size_t at = 0; at < json.size(); ++at) {
        const char letter = json[at];
        if (letter == '"') {
            at = FindEndOfString(json, at);
        } else if (letter == '[' || letter == '{') {
            ++depth;
            ++values;
        } else if (letter == ']' || letter == '}') {
            --depth;
        } else if (letter == ',') {
            ++values;
        }
        if (depth > limits::JsonDepth || values > limits::JsonValues) return false;
    }
    return true;
}

/// Parses a JSON text from outside the server. Use this for all such texts, since it also rejects those that
/// could do harm (see IsWithinLimits()). For invalid or harmful texts, throws a JSON exception, or returns a
/// discarded value if `throws` is false.
template <class Form = Json>
Form ParseJson(std::string_view text, bool throws = true) {
    // An empty text is invalid JSON, so parse() treats a harmful text like an invalid one.
    const std::string_view harmless = IsWithinLimits(text) ? text : "";
    return Form::parse(harmless, /*callback=*/nullptr, throws);
}

/// Sends `json` as the whole response. Texts of users may contain invalid UTF-8: it is replaced by U+FFFD, so
/// that the response still succeeds.
inline void Send(const Reply& reply, const Json& json) {
    constexpr int OnOneLine = -1;
    constexpr bool OnlyAscii = false;
    std::string text = json.dump(OnOneLine, ' ', OnlyAscii, Json::error_handler_t::replace);
    reply.Send(std::move(text), "application/json");
}

}  // namespace outside
