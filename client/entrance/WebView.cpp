#include "client/entrance/WebView.h"

#include "client/backend/IEnvironmentManager.h"
#include "client/core/GlobalData.h"
#include "client/framework/ServiceManager.h"
#include "engine/net/Url.h"

namespace Telvo::Zuzi::QEL::MetaEntrance {

using engine::WebPage;
using engine::WebStore;
using Environment::Protocol::EnvironmentConfig;
using Environment::Protocol::IEnvironmentManager;

namespace {

/// Whether one of the environment's servers has this name.
bool IsOurs(const std::string& host) {
    const auto servers = APPFramework::ServiceManager::Get<IEnvironmentManager>()->CurEnvironmentConfig();
    if (!servers) return false;
    bool found = false;
    boost::mp11::mp_for_each<
        boost::describe::describe_members<EnvironmentConfig, boost::describe::mod_public>>([&](auto member) {
        const auto& value = (*servers).*member.pointer;
        if constexpr (std::is_same_v<std::remove_cvref_t<decltype(value)>, std::string>) {
            const auto server = engine::Url::Parse(value);
            found |= server && server->host == host;
        }
    });
    return found;
}

}  // namespace

std::string WebView::CookieFor(int32_t type, const std::string& url) {
    const MetaCore::GlobalData& data = MetaCore::GlobalData::Instance();
    const auto& value = type == Token ? data.vr_token : data.vr_account_id;
    if ((type != Token && type != AccountId) || value.value_or("").empty()) return "";
    // Browsers take a "\\" for a "/", and so may see another host.
    const auto address = engine::Url::Parse(url);
    if (!address || !address->IsSecure() || url.find('\\') != url.npos || !IsOurs(address->host)) return "";
    return (type == Token ? "X-telvovr-auth-token=" : "vr-account-id=") + *value;
}

void WebView::SetWebViewCookie(int32_t type, const std::string& url, bool) {
    const std::string cookie = CookieFor(type, url);
    if (!cookie.empty()) WebPage::SetCookie(WebStore::Panels, url, cookie);
}

void WebView::ClearWebViewCookie() { WebPage::ClearCookies(WebStore::Panels); }

void WebView::InvalidateCookies(const std::vector<engine::WebCookie>& cookies) {
    engine::LogError("cookies.Length:{0}", cookies.size());
    for (const engine::WebCookie& cookie : cookies) engine::LogError("cookie: {0}", cookie.name);
}

}  // namespace Telvo::Zuzi::QEL::MetaEntrance
