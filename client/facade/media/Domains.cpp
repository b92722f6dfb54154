#include "client/facade/media/Domains.h"

#include <algorithm>
#include <optional>

#include "client/facade/GlobalData.h"
#include "engine/base/Text.h"

namespace Telvo::VR::Vask {

namespace {

/// Read as the transfers read it, so that the host checked is the host called. None when the address hides
/// its host behind a user's name, or writes it so that others read another one.
std::optional<engine::Url> Read(const std::string& address) {
    if (address.find_first_of("\\@") < address.find_first_of("?#")) return std::nullopt;
    auto url = engine::Url::Parse(address);
    // A name may be written with a dot at its end.
    while (url && url->host.ends_with(".")) url->host.pop_back();
    return url;
}

bool IsWithin(const engine::Url& url, const std::string& entry) {
    std::string place = engine::ToLower(engine::Trim(entry));
    // ".example.com" is a common way to write a domain with all below it.
    place.erase(0, place.find_first_not_of('.'));
    if (place.empty()) return false;
    const auto listed = Read(place.find("://") == place.npos ? "https://" + place : place);
    if (!listed || (url.host != listed->host && !url.host.ends_with("." + listed->host))) return false;
    // An entry with a path means that path and what lies below.
    std::string path = listed->path;
    while (path.ends_with("/")) path.pop_back();
    const std::string asked = engine::ToLower(url.path);
    return path.empty() ||
           (asked.starts_with(path) && (asked.size() == path.size() || asked[path.size()] == '/'));
}

bool Climbs(const std::string& path) {
    const auto steps = engine::Split(path, "/");
    return path.starts_with("/") || std::ranges::find(steps, "..") != steps.end();
}

bool IsAllowed(const std::string& url, const std::vector<std::string>& domains) {
    if (url.empty()) return false;
    const std::string lower = engine::ToLower(url);
    if (lower.starts_with("file://")) return true;
    if (lower.find("://") == lower.npos && !lower.starts_with("//")) return !Climbs(url);
    if (domains.empty()) return true;
    const auto place = Read(url);
    return place &&
           std::ranges::any_of(domains, [&](const std::string& entry) { return IsWithin(*place, entry); });
}

}  // namespace

engine::AddressCheck AllowedToPlay() {
    // Transfers ask it on their own thread.
    return [domains = GlobalData::Instance().PlayerWhiteDomains](const std::string& url) {
        return IsAllowed(url, domains);
    };
}

}  // namespace Telvo::VR::Vask
