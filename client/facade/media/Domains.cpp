#include "client/facade/media/Domains.h"

#include <algorithm>
#include <cctype>

#include "client/facade/GlobalData.h"
#include "engine/base/Text.h"

namespace Telvo::VR::Vask {

namespace {

std::string LowerCase(std::string text) {
    std::ranges::transform(text, text.begin(),
                           [](unsigned char c) { return static_cast<char>(std::tolower(c)); });
    return text;
}

/// "host/path" of an address, and its host alone. The host is empty for one that hides behind a user's name.
struct Place {
    std::string whole, host;

    explicit Place(const std::string& url) {
        const size_t scheme = url.find("://");
        whole = scheme == url.npos ? url : url.substr(scheme + 3);
        std::ranges::replace(whole, '\\', '/');
        const std::string authority = whole.substr(0, whole.find_first_of("/?#"));
        if (authority.find('@') != authority.npos) return;
        host = authority.substr(0, authority.find(':', authority.starts_with("[") ? authority.find(']') : 0));
        // A name may be written with a dot at its end.
        while (host.ends_with(".")) host.pop_back();
    }
};

bool IsWithin(const Place& place, std::string entry) {
    entry = LowerCase(std::string(engine::Trim(entry)));
    if (entry.empty() || place.host.empty()) return false;
    const Place listed(entry);
    if (listed.host.empty() || (place.host != listed.host && !place.host.ends_with("." + listed.host)))
        return false;
    // An entry with a path means that path and what lies below.
    const auto pathOf = [](const Place& of) {
        const size_t slash = of.whole.find('/');
        std::string path = slash == of.whole.npos ? "" : of.whole.substr(slash);
        while (path.ends_with("/")) path.pop_back();
        return path;
    };
    const std::string path = pathOf(listed), asked = pathOf(place);
    return path.empty() ||
           (asked.find("/..") == asked.npos && asked.starts_with(path) &&
            (asked.size() == path.size() || asked[path.size()] == '/' || asked[path.size()] == '?'));
}

bool Climbs(const std::string& path) {
    const auto steps = engine::Split(path, "/");
    return path.starts_with("/") || std::ranges::find(steps, "..") != steps.end();
}

}  // namespace

bool IsAllowedToPlay(const std::string& url) {
    if (url.empty()) return false;
    const std::string lower = LowerCase(url);
    if (lower.starts_with("file://")) return true;
    if (lower.find("://") == lower.npos && !lower.starts_with("//")) return !Climbs(url);
    const std::vector<std::string>& domains = GlobalData::Instance().PlayerWhiteDomains;
    const Place place(lower);
    return domains.empty() ||
           std::ranges::any_of(domains, [&](const std::string& entry) { return IsWithin(place, entry); });
}

}  // namespace Telvo::VR::Vask
