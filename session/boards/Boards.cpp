#include "session/boards/Boards.h"

#include "client/backend/HttpProtocol.h"
#include "client/core/Message.h"
#include "client/voice/Ears.h"
#include "session/boards/Tap.h"

namespace Hotfix {

using Telvo::Zuzi::QEL::RestApi::Protocol::HttpProtocol;
namespace Message = Telvo::Zuzi::QEL::MetaCore::Message;

namespace {

/// Opens a web page in a window on top of the space.
void OpenPage(const std::string& address) {
    const auto order = std::make_shared<Message::OpenWeb>();
    order->url = address;
    order->hor = true;
    engine::MessageBus::Get().Post(Message::Type::OpenWeb, order);
}

}  // namespace

void ShopSign::OnCreated() {
    const auto open = [] { OpenPage(HttpProtocol::SHOP_DOMAIN() + "/shop"); };
    Owner().GetOrAddComponent<Tap>()->onTap += {this, open};
}

void NewsBoard::OnCreated() {
    page->failed += {this, [this](const std::string&) {
                         page->Owner().SetActive(false);
                         if (!m_loading.Running()) m_loading = StartTask(LoadAgain());
                     }};
    m_loading = StartTask(LoadWhenNear());
    Owner().GetOrAddComponent<Tap>()->onTap += {this, [] { OpenPage(HttpProtocol::NEWS_URL()); }};
}

engine::Task<> NewsBoard::LoadWhenNear() {
    // Starting a browser keeps several processor cores busy for half a second. So don't start it for users
    // who have just arrived or only walk past.
    constexpr double Interval = 0.5, LongEnough = 2;
    for (double stays = 0; stays < LongEnough;) {
        co_await engine::Seconds(Interval);
        const auto ears = Telvo::Zuzi::QEL::Rtc::Ears::Find();
        const bool near = ears && engine::Distance(ears->place, Transform().Position()) < readDistance;
        stays = near ? stays + Interval : 0;
    }
    page->Owner().SetActive(true);
    page->Load(HttpProtocol::NEWS_URL());
}

engine::Task<> NewsBoard::LoadAgain() {
    co_await engine::Seconds(60);
    co_await LoadWhenNear();
}

}  // namespace Hotfix
