#pragma once

#include <string>
#include <vector>

#include "engine/media/web/WebPage.h"

namespace Telvo::Zuzi::QEL::MetaEntrance {

/// Gives web pages the cookies with which they can act as the signed-in user. Only pages on our own hosts get
/// these cookies.
class WebView {
public:
    enum CookieType : int32_t { Token = 0, AccountId = 1 };

    /// Returns the cookie for a page at this address, as "name=value" with attributes. Returns an empty text
    /// if the page isn't allowed to have it, if `type` isn't a CookieType, or if nobody is signed in.
    static std::string CookieFor(int32_t type, const std::string& url);

    /// Sets the cookie from CookieFor() for the web pages that panels show. Does nothing if CookieFor()
    /// returns an empty text. `skipEncoding` has no effect.
    static void SetWebViewCookie(int32_t type, const std::string& url, bool skipEncoding);
    /// Deletes all cookies of the web pages that panels show, not only those of the account.
    static void ClearWebViewCookie();
    /// Does nothing. Only exists for scripts that call it.
    static void ClearWebVewCookie() {}
    /// Only writes the names of the cookies to the log, despite the function's name.
    static void InvalidateCookies(const std::vector<engine::WebCookie>& cookies);
};

}  // namespace Telvo::Zuzi::QEL::MetaEntrance
