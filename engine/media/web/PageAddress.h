#pragma once

#include <optional>
#include <string>
#include <string_view>

/// What pages may be asked for, and what the browser calls it.
///
/// The browser knows no scheme of ours. A shipped page is one of a host that never leaves the device, whose
/// requests the client answers itself; so its pictures and links work as they do on the web.
namespace engine::pages {

/// None for what is neither a web address nor a shipped page.
std::optional<std::string> ForBrowser(std::string_view address);
std::string FromBrowser(std::string_view address);

/// Whether the browser asks for something shipped.
bool IsShipped(std::string_view browserAddress);
/// The shipped file that it asks for; none when the path leaves the folder, or there is no such file.
struct ShippedFile {
    std::string_view type;
    std::string bytes;
};
std::optional<ShippedFile> ReadShipped(std::string_view browserAddress);

/// The message that a page sends by going there; none for other addresses.
std::optional<std::string> Message(std::string_view address);

}  // namespace engine::pages
