#include "client/media/web/CommonWebView.h"

#include <algorithm>
#include <climits>

#include "client/framework/device/DeviceInterface.h"
#include "engine/base/Random.h"
#include "engine/net/Url.h"

namespace Telvo::Spheral {

namespace {

engine::Reachability CurrentReachability() {
    return APPFramework::Native::DeviceInterface::Instance()->CheckNet();
}

std::string DescribeActions(const engine::Event<>& actions) {
    return actions.Empty() ? "" : engine::Format("{0} actions", actions.Count());
}

/// Adds the parameter "time" to an address, so that the page is loaded from the server and not from a cache.
std::string WithCacheBuster(std::string url, int time) {
    const size_t end = std::min(url.find('#'), url.size());
    const char* before = url.find('?') < end ? "&" : "?";
    return url.insert(end, engine::Format("{0}time={1}", before, time));
}

}  // namespace

void CommonWebView::OnCreated() { netState = CurrentReachability(); }

void CommonWebView::OnStarted() {
    if (closeBtn) closeBtn->onClick += {this, &CommonWebView::Close};
    if (refreshBtn) refreshBtn->onClick += {this, &CommonWebView::Refresh};
    const auto begin = [this] {
        engine::LogInfo("loginWindowPC initialized.");
        _webView->failed +=
            {this, [this](const std::string& failed) {
                 if (ErrorPage::Show(*_webView, failed))
                     engine::LogInfo("loginWindowPC load failed, redirect to customized error page: {0}",
                                     ErrorPageURL);
             }};
    };
    if (_webView->Initialised())
        begin();
    else
        _webView->initialised += {this, begin};
}

void CommonWebView::LoadUrl(const std::string& url) {
    engine::LogInfo("LoadURL +{0}", engine::WithoutSecrets(url));
    baseUrl = url;
    _webView->initialAddress = url;
    if (_webView->Initialised()) _webView->Load(url);
}

void CommonWebView::Close() {
    engine::LogInfo("##### CommonWebView Close :{0}", DescribeActions(closeClickEvent));
    closeClickEvent.Raise();
}

void CommonWebView::Refresh() {
    engine::LogInfo("##### CommonWebView Refresh{0}", DescribeActions(refreshClickEvent));
    _webView->initialAddress = WithCacheBuster(baseUrl, engine::Random::Range(0, INT_MAX));
    _webView->Reload();
    refreshClickEvent.Raise();
}

void CommonWebView::OnFocus(bool) {
    if (netState != engine::Reachability::None || CurrentReachability() == netState) return;
    engine::LogInfo("##### CommonWebView Refresh becouse network available, renew webview.");
    netState = CurrentReachability();
    refreshClickEvent.Raise();
}

}  // namespace Telvo::Spheral
