#include "outside/server/Request.h"

#include "outside/server/Text.h"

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

}  // namespace outside
