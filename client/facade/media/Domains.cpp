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

/// Returns whether `path` is `folder` or lies below it. An empty `folder` contains all paths.
bool IsInFolder(const std::string& path, std::string folder) {
    while (folder.ends_with("/")) folder.pop_back();
    if (folder.empty()) return true;
    if (!path.starts_with(folder)) return false;
    // The folder "/free" doesn't contain "/freedom".
    return path.size() == folder.size() || path[folder.size()] == '/';
}

/// Returns whether an entry of GlobalData::PlayerWhiteDomains allows the address. Entries are hosts, with or
/// without a scheme and a path.
bool MatchesEntry(const engine::Url& url, const std::string& entry) {
    std::string allowed = engine::ToLower(engine::Trim(entry));
    // Ignore a dot at the beginning: ".example.com" is a common way to write a domain with its subdomains.
    allowed.erase(0, allowed.find_first_not_of('.'));
    if (allowed.empty()) return false;

    const bool hasScheme = allowed.find("://") != allowed.npos;
    const auto allowedUrl = ParseUrl(hasScheme ? allowed : "https://" + allowed);
    if (!allowedUrl) return false;

    const bool isSameHost = url.host == allowedUrl->host;
    const bool isSubdomain = url.host.ends_with("." + allowedUrl->host);
    if (!isSameHost && !isSubdomain) return false;

    // An entry with a path allows only that path and the paths below it.
    return IsInFolder(engine::ToLower(url.path), allowedUrl->path);
}

/// Returns whether a relative path may lead out of the folder of shipped content.
bool LeavesFolder(const std::string& path) {
    const std::vector<std::string> parts = engine::Split(path, "/");
    return path.starts_with("/") || std::ranges::find(parts, "..") != parts.end();
}

/// Returns whether a video screen may play `url`. `domains`: GlobalData::PlayerWhiteDomains.
bool IsAllowed(const std::string& url, const std::vector<std::string>& domains) {
    if (url.empty()) return false;

    const std::string lower = engine::ToLower(url);
    if (lower.starts_with("file://")) return true;
    // Addresses without a host are paths in the folder of shipped content.
    const bool isShippedPath = lower.find("://") == lower.npos && !lower.starts_with("//");
    if (isShippedPath) return !LeavesFolder(url);

    // An empty list allows all web hosts.
    if (domains.empty()) return true;
    const std::optional<engine::Url> parsed = ParseUrl(url);
    if (!parsed) return false;
    const auto allowsUrl = [&](const std::string& entry) { return MatchesEntry(*parsed, entry); };
    return std::ranges::any_of(domains, allowsUrl);
}

}  // namespace

engine::AddressCheck ScreenAddressCheck() {
    // Copy the list, because downloads call the check on other threads.
    return [domains = GlobalData::Instance().PlayerWhiteDomains](const std::string& url) {
        return IsAllowed(url, domains);
    };
}

}  // namespace Telvo::VR::Vask
