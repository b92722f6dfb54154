#include "session/WebPages.h"

#include "client/core/GlobalData.h"
#include "client/core/Message.h"
#include "client/entrance/WebView.h"
#include "client/media/web/PanowebHandler.h"
#include "client/ui/Utils.h"
#include "session/SidePanel.h"

namespace Hotfix {

using namespace Telvo::Zuzi::QEL::MetaCore;
using Telvo::Spheral::PanowebHandler;
using Telvo::Zuzi::QEL::MetaEntrance::WebView;

void WebPages::OnCreated() {
    engine::MessageBus& bus = engine::MessageBus::Get();
    bus.Subscribe(Message::Type::OpenWeb, {this, &WebPages::OnOpenWeb}, engine::Immediately);
    bus.Subscribe(Message::Type::InternalCoreEvent, {this, &WebPages::OnCoreEvent}, engine::Immediately);
}

void WebPages::OnCoreEvent(const std::shared_ptr<Message::CoreEvent>& event) {
    using Event = Message::CoreEventType;
    if (event->type == Event::CoinOstrelUpd) {
        ShowCoinToast();
    } else if (event->type == Event::Logout) {
        ClearUserData();
    } else if (event->type == Event::EnterWorldSpaceSuccessed) {
        // Close the pages if the user has gone to another space, which is possible in a headset while a page
        // is open. After a lost connection, the user comes back to the same space, and the pages stay open.
        const uint64_t lastSpace = std::exchange(m_space, SidePanel::CurrentSpaceId());
        if (m_space != lastSpace) Close();
    }
}

/// Opens a web page in a window, as the user who has signed in.
void WebPages::OnOpenWeb(const engine::Message& message) {
    const auto order = message.payload.GetShared<Message::OpenWeb>();
    if (!order) return;
    const bool isWholeAddress = order->url.find("://") != std::string::npos;
    const std::string url = isWholeAddress ? order->url : order->domain + order->url;

    // Sign the user in to the page, if it's allowed to know them.
    for (const auto type : {WebView::Token, WebView::AccountId}) {
        const std::string cookie = WebView::CookieFor(type, url);
        if (!cookie.empty()) PanowebHandler::SetCookie(url, cookie);
    }

    // The page may be a shop, so tell the user from now on when the number of coins changes.
    m_knownCoins = GlobalData::Instance().coinOstrel;
    PanowebHandler::Instance()->LoadUrl(url);
}

void WebPages::Close() {
    // Each window with a page has such a bar, whose close button calls OnClose().
    for (auto* bar : engine::Scenes::Get().FindAll<Telvo::Spheral::PanowebTopBar>(/*withInactive=*/true))
        bar->OnClose();
}

/// Closes all pages and deletes their cookies, so that the next account can't use them.
void WebPages::ClearUserData() {
    m_knownCoins.reset();
    Close();
    for (const auto store : {engine::WebStore::Windows, engine::WebStore::Panels})
        engine::WebPage::ClearCookies(store);
}

/// Shows the user's number of coins if it has changed since they opened a web page, which may be a shop.
void WebPages::ShowCoinToast() {
    const uint64_t coins = GlobalData::Instance().coinOstrel;
    const bool hasOpenedPage = m_knownCoins.has_value();
    if (!hasOpenedPage || *m_knownCoins == coins) return;

    m_knownCoins = coins;
    Telvo::Zuzi::QEL::UI::Utils::ShowTips("coins_now", coins);
}

}  // namespace Hotfix
