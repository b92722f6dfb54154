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
    bus.Subscribe(Message::Type::OpenWeb, {this, &WebPages::OnOpenWeb}, true);
    const auto changed = [this](const std::shared_ptr<Message::CoreEvent>& event) {
        if (event->type == Message::CoreEventType::CoinOstrelUpd) ShowCoinToast();
        if (event->type == Message::CoreEventType::Logout) ClearUserData();
        // Close the pages if the user has gone to another space, which is possible in a headset while a page
        // is open. After a lost connection, the user comes back to the same space, and the pages stay open.
        if (event->type != Message::CoreEventType::EnterWorldSpaceSuccessed) return;
        const uint64_t before = std::exchange(m_space, SidePanel::CurrentSpaceId());
        if (before != m_space) Close();
    };
    bus.Subscribe(Message::Type::InternalCoreEvent, {this, changed}, true);
}

void WebPages::OnOpenWeb(const engine::Message& message) {
    const auto order = message.payload.GetShared<Message::OpenWeb>();
    if (!order) return;
    const std::string url =
        order->url.find("://") == std::string::npos ? order->domain + order->url : order->url;
    for (const auto type : {WebView::Token, WebView::AccountId}) {
        const std::string cookie = WebView::CookieFor(type, url);
        if (!cookie.empty()) PanowebHandler::SetCookie(url, cookie);
    }
    m_coins = GlobalData::Instance().coinOstrel;
    PanowebHandler::Instance()->LoadUrl(url);
}

void WebPages::Close() {
    for (auto* window : engine::Scenes::Get().FindAll<Telvo::Spheral::PanowebTopBar>(true)) window->OnClose();
}

/// Closes all pages and deletes their cookies, so that the next account can't use them.
void WebPages::ClearUserData() {
    m_coins.reset();
    Close();
    for (const auto store : {engine::WebStore::Windows, engine::WebStore::Panels})
        engine::WebPage::ClearCookies(store);
}

void WebPages::ShowCoinToast() {
    const uint64_t coins = GlobalData::Instance().coinOstrel;
    if (!m_coins || *m_coins == coins) return;
    m_coins = coins;
    Telvo::Zuzi::QEL::UI::Utils::ShowTips("coins_now", coins);
}

}  // namespace Hotfix
