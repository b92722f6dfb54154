#include "engine/media/web/PageAddress.h"

#include <algorithm>
#include <utility>

#include "engine/base/Errors.h"
#include "engine/base/Text.h"
#include "engine/device/Files.h"
#include "engine/device/Folders.h"
#include "engine/media/web/WebPage.h"
#include "engine/net/Url.h"

namespace engine::pages {

namespace {

/// How the addresses of shipped files begin: for the client, and for the browser.
constexpr std::string_view ClientPrefix = "streaming-assets://",
                           BrowserPrefix = "http://streaming-assets.localhost/";

/// MIME types by file extension.
constexpr std::pair<std::string_view, std::string_view> MimeTypes[] = {{"html", "text/html; charset=utf-8"},
                                                                       {"css", "text/css; charset=utf-8"},
                                                                       {"js", "text/javascript"},
                                                                       {"json", "application/json"},
                                                                       {"svg", "image/svg+xml"},
                                                                       {"png", "image/png"},
                                                                       {"jpg", "image/jpeg"}};

/// Returns the path of a shipped file, relative to the folder of shipped content. `pathAndQuery` is the
/// part of the file's address behind ClientPrefix or BrowserPrefix. Returns `std::nullopt` if the path is
/// invalid or leads out of the folder.
std::optional<std::string> ShippedPath(std::string_view pathAndQuery) {
    const std::string path = PercentDecode(pathAndQuery.substr(0, pathAndQuery.find_first_of("?#")));
    const bool isValid =
        !path.empty() && path.find('\0') == std::string::npos && path.find('\\') == std::string::npos;
    if (!isValid) return std::nullopt;

    const std::vector<std::string> names = Split(path, "/");
    const bool leadsUpwards = std::find(names.begin(), names.end(), "..") != names.end();
    if (leadsUpwards) return std::nullopt;
    return path;
}

/// Returns the MIME type for the file's extension.
std::string_view MimeType(std::string_view path) {
    const std::string fileExtension = ToLower(path.substr(path.rfind('.') + 1));
    for (const auto& [extension, type] : MimeTypes) {
        if (extension == fileExtension) return type;
    }
    return "application/octet-stream";
}

}  // namespace

std::optional<std::string> ToBrowserAddress(std::string_view address) {
    if (address.starts_with(ClientPrefix)) {
        const std::string_view pathAndQuery = address.substr(ClientPrefix.size());
        if (!ShippedPath(pathAndQuery)) return std::nullopt;
        return std::string(BrowserPrefix) + EscapeAddress(pathAndQuery);
    }

    const std::string escaped = EscapeAddress(address);
    const std::optional<Url> url = Url::Parse(escaped);
    const bool isWebAddress = url && (url->scheme == "http" || url->scheme == "https");
    if (!isWebAddress) return std::nullopt;
    return escaped;
}

std::string FromBrowserAddress(std::string_view address) {
    if (!IsShipped(address)) return std::string(address);
    return std::string(ClientPrefix) + std::string(address.substr(BrowserPrefix.size()));
}

bool IsShipped(std::string_view browserAddress) { return browserAddress.starts_with(BrowserPrefix); }

std::optional<ShippedFile> ReadShipped(std::string_view browserAddress) {
    const auto path = ShippedPath(browserAddress.substr(BrowserPrefix.size()));
    if (!path) return std::nullopt;
    try {
        return ShippedFile{MimeType(*path), files::Read(folders::Content() + "/" + *path)};
    } catch (const FileError&) {
        return std::nullopt;
    }
}

std::optional<std::string> ParseMessage(std::string_view address) {
    static const std::string scheme = std::string(WebPage::MessageScheme) + "://";
    if (!address.starts_with(scheme)) return std::nullopt;
    std::string_view path = address.substr(scheme.size());
    path = path.substr(0, path.find_first_of("?#"));
    // A final slash isn't part of the message.
    if (path.ends_with('/')) path.remove_suffix(1);
    return std::string(path);
}

}  // namespace engine::pages
