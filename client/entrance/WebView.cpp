#include "client/entrance/WebView.h"

#include "client/backend/HttpProtocol.h"
#include "client/core/GlobalData.h"
#include "engine/net/Url.h"

namespace Telvo::Zuzi::QEL::MetaEntrance {

using engine::WebPage;
using engine::WebStore;
using RestApi::Protocol::HttpProtocol;

namespace {

/// Returns whether this host serves our own pages, which may have the user's cookies. Our other servers don't
/// count, because they also serve files that anybody can upload.
bool HasOurPages(const std::string& host) {
    for (const std::string& domain :
         {HttpProtocol::SHOP_DOMAIN(), HttpProtocol::VRFE_DOMAIN(), HttpProtocol::VR_WEB_DOMAIN()}) {
        const auto server = engine::Url::Parse(domain);
        if (server && server->host == host) return true;
    }
    return false;
}

/// Returns whether the page at this address may have the cookies of the signed-in user.
bool IsTrustedPage(const std::string& url) {
    // Refuse addresses with a backslash. Browsers treat it as a slash, so they may contact another host than
    // the one that Url::Parse() returns.
    const bool hasBackslash = url.find('\\') != url.npos;
    if (hasBackslash) return false;

    const auto address = engine::Url::Parse(url);
    return address && address->IsSecure() && HasOurPages(address->host);
}

}  // namespace

std::string WebView::CookieFor(int32_t type, const std::string& url) {
    const MetaCore::GlobalData& data = MetaCore::GlobalData::Instance();
    const std::string token = data.vr_token.value_or("");
    const std::string accountId = data.vr_account_id.value_or("");

    std::string cookie;
    if (type == Token && !token.empty()) {
        // HttpOnly prevents scripts on the page from reading the token.
        cookie = "X-telvovr-auth-token=" + token + "; HttpOnly";
    } else if (type == AccountId && !accountId.empty()) {
        cookie = "vr-account-id=" + accountId;
    }
    return !cookie.empty() && IsTrustedPage(url) ? cookie : "";
}

void WebView::SetWebViewCookie(int32_t type, const std::string& url, bool) {
    const std::string cookie = CookieFor(type, url);
    if (!cookie.empty()) WebPage::SetCookie(WebStore::Panels, url, cookie);
}

void WebView::ClearWebViewCookie() { WebPage::ClearCookies(WebStore::Panels); }

/// Despite its name, leaves the cookies as they are.
void WebView::InvalidateCookies(const std::vector<engine::WebCookie>& cookies) {
    engine::LogError("cookies.Length:{0}", cookies.size());
    for (const engine::WebCookie& cookie : cookies) engine::LogError("cookie: {0}", cookie.name);
}

}  // namespace Telvo::Zuzi::QEL::MetaEntrance
