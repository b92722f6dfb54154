#include "outside/server/Request.h"

#include "outside/server/Text.h"

#include <algorithm>

namespace outside {

std::string Request::Header(std::string_view name) const { return FindHeader(headers, name); }

std::string Request::Query(std::string_view name) const {
    const size_t questionMark = target.find('?');
    if (questionMark == std::string::npos) return {};

    constexpr bool PlusIsSpace = true;
    for (const std::string& parameter : Split(target.substr(questionMark + 1), '&')) {
        const size_t equals = parameter.find('=');
        if (DecodePercent(parameter.substr(0, equals), PlusIsSpace) != name) continue;

        const bool hasValue = equals != std::string::npos;
        return hasValue ? DecodePercent(parameter.substr(equals + 1), PlusIsSpace) : "";
    }
    return {};
}

std::string Request::Cookie(std::string_view name) const {
    for (const std::string& part : Split(Header("Cookie"), ';')) {
        // The header is like "a=1; b=2", so there is a space before most cookies.
        std::string_view cookie = part;
        cookie.remove_prefix(std::min(cookie.find_first_not_of(' '), cookie.size()));

        const bool hasName =
            cookie.size() > name.size() && cookie.starts_with(name) && cookie[name.size()] == '=';
        if (hasName) return std::string(cookie.substr(name.size() + 1));
    }
    return {};
}

}  // namespace outside
