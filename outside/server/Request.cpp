#include "outside/server/Request.h"

#include "outside/server/Text.h"

#include <algorithm>

namespace outside {

std::string Request::Header(std::string_view name) const { return FindHeader(headers, name); }

std::string Request::Query(std::string_view name) const {
    size_t mark = target.find('?');
    if (mark == std::string::npos) return {};
    for (const std::string& part : Split(target.substr(mark + 1), '&')) {
        size_t equals = part.find('=');
        if (DecodePercent(part.substr(0, equals), true) != name) continue;
        return equals == std::string::npos ? "" : DecodePercent(part.substr(equals + 1), true);
    }
    return {};
}

std::string Request::Cookie(std::string_view name) const {
    for (const std::string& part : Split(Header("Cookie"), ';')) {
        const std::string_view pair =
            std::string_view(part).substr(std::min(part.find_first_not_of(' '), part.size()));
        if (pair.size() > name.size() && pair.starts_with(name) && pair[name.size()] == '=')
            return std::string(pair.substr(name.size() + 1));
    }
    return {};
}

}  // namespace outside
