#pragma once

#include <nlohmann/json.hpp>

#include <string>

#include "outside/server/Reply.h"

namespace outside {

using Json = nlohmann::ordered_json;

/// A text from a client. Whoever copies or writes JSON goes down it level by level, so one that nests deeply
/// counts as damaged: that throws a JSON exception, or gives a discarded value.
template <class Form = Json>
Form ParseJson(const std::string& text, bool throws = true) {
    constexpr int Deepest = 100;
    bool isTooDeep = false;
    const auto keep = [&](int depth, typename Form::parse_event_t, Form&) {
        isTooDeep |= depth > Deepest;
        return !isTooDeep;
    };
    Form json = Form::parse(text, keep, throws);
    return isTooDeep ? Form::parse("", nullptr, throws) : json;
}

/// The whole answer to a request. It may hold what somebody has typed or said: a damaged letter there costs
/// that letter, which arrives as U+FFFD, and not the answer.
inline void Send(const Reply& reply, const Json& json) {
    reply.Send(json.dump(-1, ' ', false, Json::error_handler_t::replace), "application/json");
}

}  // namespace outside
