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

/// Adds the parameter "time" with a new number to an address, so that the page is loaded from the server and
/// not from a cache.
std::string WithCacheBuster(std::string url, int newNumber) {
    // Parameters belong in front of the fragment, which begins with a "#".
    const size_t fragment = std::min(url.find('#'), url.size());
    const bool hasParameters = url.find('?') < fragment;
    const char* separator = hasParameters ? "&" : "?";
    return url.insert(fragment, engine::Format("{0}time={1}", separator, newNumber));
}

}  // namespace

void CommonWebView::OnCreated() { m_firstNetwork = CurrentReachability(); }

void CommonWebView::OnStarted() {
    if (closeBtn) closeBtn->onClick += {this, &CommonWebView::Close};
    if (refreshBtn) refreshBtn->onClick += {this, &CommonWebView::Refresh};

    if (_webView->Initialised())
        OnPageInitialised();
    else
        _webView->initialised += {this, &CommonWebView::OnPageInitialised};
}

void CommonWebView::OnPageInitialised() {
    engine::LogInfo("loginWindowPC initialized.");
    _webView->failed += {this, [this](const std::string& failed) { OnLoadFailed(failed); }};
}

void CommonWebView::OnLoadFailed(const std::string& failed) {
    const bool showsErrorPage = ErrorPage::Show(*_webView, failed);
    if (showsErrorPage)
        engine::LogInfo("loginWindowPC load failed, redirect to customized error page: {0}", ErrorPageURL);
}

/// Loads a page, and stores its address for Refresh().
void CommonWebView::LoadUrl(const std::string& url) {
    engine::LogInfo("LoadURL +{0}", engine::WithoutSecrets(url));
    baseUrl = url;
    // If the web view isn't initialised yet, it loads this address as soon as it is.
    _webView->initialAddress = url;
    if (_webView->Initialised()) _webView->Load(url);
}

void CommonWebView::Close() {
    engine::LogInfo("##### CommonWebView Close :{0}", DescribeActions(closeClickEvent));
    closeClickEvent.Raise();
}

/// Called when the user presses the refresh button.
void CommonWebView::Refresh() {
    engine::LogInfo("##### CommonWebView Refresh{0}", DescribeActions(refreshClickEvent));
    // If the web view isn't initialised yet, it loads this address as soon as it is, and Reload() does
    // nothing. Otherwise, Reload() loads the page that is shown.
    _webView->initialAddress = WithCacheBuster(baseUrl, engine::Random::Range(0, INT_MAX));
    _webView->Reload();
    refreshClickEvent.Raise();
}

void CommonWebView::OnFocus(bool) {
    const bool hadNetwork = m_firstNetwork != engine::Reachability::None;
    if (hadNetwork) return;
    const bool hasNetwork = CurrentReachability() != engine::Reachability::None;
    if (!hasNetwork) return;

    engine::LogInfo("##### CommonWebView Refresh becouse network available, renew webview.");
    m_firstNetwork = CurrentReachability();
    // Nobody has pressed the button, but the event's handler loads the page.
    refreshClickEvent.Raise();
}

}  // namespace Telvo::Spheral
