#include "client/entrance/windows/ProtocolWebView.h"

#include "client/framework/App.h"
#include "client/framework/LoggerUtils.h"
#include "client/media/web/ErrorPage.h"
#include "engine/net/HttpRequest.h"

namespace Telvo::Vask::Internal::UI {

using engine::ui::SizeFitter;

void ProtocolWebView::Init(std::string address, Action refresh, Action close) {
    url = std::move(address);
    onRefresh = std::move(refresh);
    onClose = std::move(close);
}

void ProtocolWebView::OnCreated() {
    if (webView) {
        const auto onFailed = [this](const std::string& failedAddress) {
            if (webView) Spheral::ErrorPage::Show(*webView, failedAddress);
        };
        webView->finished += {this, &ProtocolWebView::OnPageFinished};
        webView->failed += {this, onFailed};
    }

    const auto onRefreshClick = [this] {
        if (onRefresh) onRefresh();
    };
    const auto onCloseClick = [this] {
        Close();
        // Call a copy of the callback, because it may destroy this view and `onClose` with it.
        const Action callback = onClose;
        if (callback) callback();
    };
    refreshBtn->onClick += {this, onRefreshClick};
    closeBtn->onClick += {this, onCloseClick};
}

void ProtocolWebView::OnStarted() {
    m_labels = {txtHead, txtEnd};
    Load(url);
}

void ProtocolWebView::Load(const std::string& address) {
    if (address.empty()) return;
    m_loading.Stop();
    // Start the task on App, which is always active. A task on this component would end when another window
    // hides this one.
    m_loading = APPFramework::Utility::App::Instance()->StartTask(FetchAndShow(this, address));
}

void ProtocolWebView::Close() {
    if (webView) {
        webView->finished -= {this, &ProtocolWebView::OnPageFinished};
        webView->Stop();
        webView = nullptr;
    }
    m_loading.Stop();
}

void ProtocolWebView::OnPageFinished(std::string) {
    APPFramework::Utility::LoggerUtils::Log("webView OnPageFinished", "ProtocolWebView");
}

/// Requests the address, and shows the response in the labels or in the web view.
engine::Task<> ProtocolWebView::FetchAndShow(engine::Ref<ProtocolWebView> view, std::string address) {
    const auto request = engine::HttpRequest::Send({.url = address});
    co_await request;
    if (!view) co_return;

    const engine::HttpAnswer& response = request->Answer();
    const bool hasFailed = !response.Succeeded();
    if (hasFailed) engine::LogWarning("Can't load the text of an agreement: {0}", response.error);

    // Show web pages in the web view. If the request has failed and no earlier text is visible, use the web
    // view as well: if it fails, too, it shows an error page with a button to try again.
    const bool isWebPage = response.headers["Content-Type"].starts_with("text/html");
    const bool isTextVisible = !view->m_texts[0].empty();
    if (isWebPage || (hasFailed && !isTextVisible)) {
        view->ShowPage(address);
        co_return;
    }
    if (hasFailed) co_return;

    view->ShowText(response.body);
    // The labels get their new sizes at the end of the frame. Then adapt the scrolled area to them.
    co_await engine::EndOfFrame();
    if (!view || !view->scrollContent) co_return;
    view->scrollContent->SetEnabled(true);
    view->scrollContent->RebuildNow();
}

void ProtocolWebView::ShowPage(const std::string& address) {
    if (!webView) return;
    webView->Owner().SetActive(true);
    // If the page is already open, reload it: Load() with the same address does nothing if the address
    // contains a "#".
    if (webView->Address() == address)
        webView->Reload();
    else
        webView->Load(address);
}

void ProtocolWebView::ShowText(const std::string& text) {
    if (webView) webView->Owner().SetActive(false);
    // Hide the message that the text is being loaded.
    if (const auto coming = Owner().Find("Dialog/Page/Coming")) coming->SetActive(false);

    // The second label shows the text from chapter 5.1 on; nothing if there is no such chapter.
    const size_t secondPart = std::min(text.find("5.1."), text.size());
    m_texts = {text.substr(0, secondPart), text.substr(secondPart)};
    for (size_t i = 0; i < m_texts.size(); ++i) {
        if (!m_labels[i]) continue;
        // Set the text even if it's empty, to clear the previous one.
        m_labels[i]->SetText(m_texts[i]);
        const auto fitter = m_labels[i]->GetComponent<SizeFitter>();
        if (fitter && !m_texts[i].empty()) fitter->SetEnabled(true);
    }
}

}  // namespace Telvo::Vask::Internal::UI
