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
        webView->finished += {this, &ProtocolWebView::OnPageFinished};
        webView->failed += {this, [this](const std::string& failed) {
                                if (webView) Spheral::ErrorPage::Show(*webView, failed);
                            }};
    }
    refreshBtn->onClick += {this, [this] {
                                if (onRefresh) onRefresh();
                            }};
    closeBtn->onClick += {this, [this] {
                              Close();
                              // Call a copy of the callback, because it may destroy this view and `onClose`
                              // with it.
                              if (const Action close = onClose) close();
                          }};
}

void ProtocolWebView::OnStarted() {
    textItemList = {txtHead, txtEnd};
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

engine::Task<> ProtocolWebView::FetchAndShow(engine::Ref<ProtocolWebView> view, std::string address) {
    const auto request = engine::HttpRequest::Send({.url = address});
    co_await request;
    if (!view) co_return;
    const engine::HttpAnswer& answer = request->Answer();
    if (!answer.Succeeded()) engine::LogWarning("Can't load the text of an agreement: {0}", answer.error);
    const bool isPage = answer.headers["Content-Type"].starts_with("text/html");
    // Show web pages in the web view. If the request has failed and no text is visible yet, use the web view
    // as well: it shows the reason.
    if (isPage || (!answer.Succeeded() && view->textList[0].empty())) co_return view->ShowPage(address);
    if (!answer.Succeeded()) co_return;
    view->Show(answer.body);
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

void ProtocolWebView::Show(const std::string& text) {
    if (webView) webView->Owner().SetActive(false);
    if (const auto coming = Owner().Find("Dialog/Page/Coming")) coming->SetActive(false);
    const size_t second = std::min(text.find("5.1."), text.size());
    textList = {text.substr(0, second), text.substr(second)};
    for (size_t i = 0; i < textList.size(); ++i) {
        if (!textItemList[i]) continue;
        // Set the text even if it's empty, to clear the previous one.
        textItemList[i]->SetText(textList[i]);
        const auto fitter = textItemList[i]->GetComponent<SizeFitter>();
        if (fitter && !textList[i].empty()) fitter->SetEnabled(true);
    }
}

}  // namespace Telvo::Vask::Internal::UI
