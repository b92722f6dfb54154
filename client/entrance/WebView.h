#pragma once

#include <string>
#include <vector>

#include "engine/media/web/WebPage.h"

namespace Telvo::Zuzi::QEL::MetaEntrance {

/// The account's cookies for web pages. They are its rights, so only the hosts of our own pages get them.
class WebView {
public:
    enum CookieType : int32_t { Token = 0, AccountId = 1 };

    /// "name=value", with attributes, for a page at this address; empty when it may not have it, and for any
    /// other type.
    static std::string CookieFor(int32_t type, const std::string& url);

    /// For the panels' pages. Nothing happens where CookieFor is empty; the last flag changes nothing.
    static void SetWebViewCookie(int32_t type, const std::string& url, bool skipEncoding);
    /// All of them.
    static void ClearWebViewCookie();
    /// Has no effect: kept for scripts that call it.
    static void ClearWebVewCookie() {}
    /// Writes their names to the log.
    static void InvalidateCookies(const std::vector<engine::WebCookie>& cookies);
};

}  // namespace Telvo::Zuzi::QEL::MetaEntrance
