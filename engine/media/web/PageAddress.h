#pragma once

#include <optional>
#include <string>
#include <string_view>

/// Converts the addresses of pages between the client's form and the browser's.
///
/// The browser doesn't know the scheme "streaming-assets". So shipped pages get http addresses with a made-up
/// host, and the client itself answers requests to this host. That way, images and links work as on the web.
namespace engine::pages {

/// Converts an address for the browser. A shipped page gets an http address with a made-up host. Returns
/// `std::nullopt` if `address` is neither a web address nor the address of a shipped page.
std::optional<std::string> ToBrowserAddress(std::string_view address);
std::string FromBrowserAddress(std::string_view address);

/// Returns true if an address from the browser or from ToBrowserAddress() belongs to a shipped file.
bool IsShipped(std::string_view browserAddress);
/// A file that is shipped with the client: its MIME type and its content.
struct ShippedFile {
    std::string_view type;
    std::string bytes;
};
/// Reads the shipped file for an address for which IsShipped() returns true. Returns `std::nullopt` if the
/// file doesn't exist or isn't in the folder of shipped content.
std::optional<ShippedFile> ReadShipped(std::string_view browserAddress);

/// Returns the message that a page sends by opening this address (see WebPage::MessageScheme), or
/// `std::nullopt` if it is no message.
std::optional<std::string> ParseMessage(std::string_view address);

}  // namespace engine::pages
