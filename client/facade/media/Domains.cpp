#include "client/facade/media/Domains.h"

#include <algorithm>
#include <optional>

#include "client/facade/GlobalData.h"
#include "engine/base/Text.h"

namespace Telvo::VR::Vask {

namespace {

/// Parses an address with the same parser as the download code, so that both see the same host. Returns
/// `std::nullopt` if there is a user name or a backslash in front of the query: other parsers may read
/// another host from such an address.
std::optional<engine::Url> ParseUrl(const std::string& address) {
    if (address.find_first_of("\\@") < address.find_first_of("?#")) return std::nullopt;
    auto url = engine::Url::Parse(address);
    // Remove dots at the end of the host: "example.com." is the same host as "example.com".
    while (url && url->host.ends_with(".")) url->host.pop_back();
    return url;
}

bool MatchesEntry(const engine::Url& url, const std::string& entry) {
    std::string place = engine::ToLower(engine::Trim(entry));
    // Ignore a dot at the beginning: ".example.com" is a common way to write a domain with its subdomains.
    place.erase(0, place.find_first_not_of('.'));
    if (place.empty()) return false;
    const auto listed = ParseUrl(place.find("://") == place.npos ? "https://" + place : place);
    if (!listed || (url.host != listed->host && !url.host.ends_with("." + listed->host))) return false;
    // An entry with a path allows only that path and the paths below it.
    std::string path = listed->path;
    while (path.ends_with("/")) path.pop_back();
    const std::string asked = engine::ToLower(url.path);
    return path.empty() ||
           (asked.starts_with(path) && (asked.size() == path.size() || asked[path.size()] == '/'));
}

bool LeavesFolder(const std::string& path) {
    const auto steps = engine::Split(path, "/");
    return path.starts_with("/") || std::ranges::find(steps, "..") != steps.end();
}

bool IsAllowed(const std::string& url, const std::vector<std::string>& domains) {
    if (url.empty()) return false;
    const std::string lower = engine::ToLower(url);
    if (lower.starts_with("file://")) return true;
    if (lower.find("://") == lower.npos && !lower.starts_with("//")) return !LeavesFolder(url);
    if (domains.empty()) return true;
    const auto place = ParseUrl(url);
    return place && std::ranges::any_of(
                        domains, [&](const std::string& entry) { return MatchesEntry(*place, entry); });
}

}  // namespace

engine::AddressCheck ScreenAddressCheck() {
    // Copy the list, because downloads call the check on other threads.
    return [domains = GlobalData::Instance().PlayerWhiteDomains](const std::string& url) {
        return IsAllowed(url, domains);
    };
}

}  // namespace Telvo::VR::Vask
