#pragma once

#include <nlohmann/json.hpp>

#include <string>
#include <string_view>

#include "outside/server/Limits.h"
#include "outside/server/Reply.h"

namespace outside {

using Json = nlohmann::ordered_json;

/// Whoever reads, copies or writes JSON goes down it level by level, and through all earlier keys for each
/// new one. This looks at a text's brackets and commas only, so a damaged one may pass.
inline bool IsHarmless(std::string_view json) {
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

/// A text from outside: all of them come through here. One that would cost too much counts as damaged: that
/// throws a JSON exception, or gives a discarded value.
template <class Form = Json>
Form ParseJson(std::string_view text, bool throws = true) {
    return Form::parse(IsHarmless(text) ? text : "", nullptr, throws);
}

/// The whole answer to a request. It may hold what somebody has typed or said: a damaged letter there costs
/// that letter, which arrives as U+FFFD, and not the answer.
inline void Send(const Reply& reply, const Json& json) {
    reply.Send(json.dump(-1, ' ', false, Json::error_handler_t::replace), "application/json");
}

}  // namespace outside
