#include "session/boards/Boards.h"

#include "client/backend/HttpProtocol.h"
#include "client/core/Message.h"
#include "client/media/web/ErrorPage.h"
#include "client/voice/Ears.h"
#include "session/boards/Tap.h"

namespace Hotfix {

using Telvo::Zuzi::QEL::RestApi::Protocol::HttpProtocol;
namespace Message = Telvo::Zuzi::QEL::MetaCore::Message;

void ShopSign::OnCreated() {
    const auto open = [] {
        const auto order = std::make_shared<Message::OpenWeb>();
        order->domain = HttpProtocol::SHOP_DOMAIN();
        order->url = "/shop";
        order->hor = true;
        engine::MessageBus::Get().Post(Message::Type::OpenWeb, order);
    };
    Owner().GetOrAddComponent<Tap>()->onTap += {this, open};
}

engine::Task<> NewsBoard::Follow() {
    constexpr double Interval = 0.5;
    while (true) {
        const auto ears = Telvo::Zuzi::QEL::Rtc::Ears::Find();
        if (ears && engine::Distance(ears->place, Transform().Position()) < readDistance) break;
        co_await engine::Seconds(Interval);
    }
    page->failed +=
        {this, [this](const std::string& failed) { Telvo::Spheral::ErrorPage::Show(*page, failed); }};
    page->Owner().SetActive(true);
    page->Load(HttpProtocol::VR_WEB_DOMAIN() + "/news");
}

}  // namespace Hotfix
