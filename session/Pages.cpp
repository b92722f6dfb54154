#include "session/Pages.h"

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

void Pages::OnCreated() {
    engine::MessageBus& bus = engine::MessageBus::Get();
    bus.Subscribe(Message::Type::OpenWeb, {this, &Pages::OnOpenWeb}, true);
    const auto changed = [this](const std::shared_ptr<Message::CoreEvent>& event) {
        if (event->type == Message::CoreEventType::CoinOstrelUpd) TellCoins();
        if (event->type == Message::CoreEventType::Logout) Forget();
        // With a headset on, the way to another space lies beside an open page. A lost line leads back to
        // where the user was, who goes on there.
        if (event->type != Message::CoreEventType::EnterWorldSpaceSuccessed) return;
        const uint64_t before = std::exchange(m_space, SidePanel::Here());
        if (before != m_space) Close();
    };
    bus.Subscribe(Message::Type::InternalCoreEvent, {this, changed}, true);
}

void Pages::OnOpenWeb(const engine::Message& message) {
    const auto order = message.payload.Record<Message::OpenWeb>();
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

void Pages::Close() {
    for (auto* window : engine::Scenes::Get().FindAll<Telvo::Spheral::PanowebTopBar>(true)) window->OnClose();
}

/// The next account has nothing of this one's.
void Pages::Forget() {
    m_coins.reset();
    Close();
    for (const auto store : {engine::WebStore::Windows, engine::WebStore::Panels})
        engine::WebPage::ClearCookies(store);
}

void Pages::TellCoins() {
    const uint64_t coins = GlobalData::Instance().coinOstrel;
    if (!m_coins || *m_coins == coins) return;
    m_coins = coins;
    Telvo::Zuzi::QEL::UI::Utils::ShowTips("coins_now", coins);
}

}  // namespace Hotfix
