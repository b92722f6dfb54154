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
    // Landscape format.
    order->hor = true;
    engine::MessageBus::Get().Post(Message::Type::OpenWeb, order);
}

}  // namespace

void ShopSign::OnCreated() {
    const auto openShop = [] { OpenPage(HttpProtocol::SHOP_DOMAIN() + "/shop"); };
    Owner().GetOrAddComponent<Tap>()->onTap += {this, openShop};
}

void NewsBoard::OnCreated() {
    const auto onFailed = [this](const std::string&) {
        // Hide the page, so that the board shows its printed news.
        page->Owner().SetActive(false);
        if (!m_loading.Running()) m_loading = StartTask(LoadAgain());
    };
    page->failed += {this, onFailed};
    m_loading = StartTask(LoadWhenNear());

    const auto openNews = [] { OpenPage(HttpProtocol::NEWS_URL()); };
    Owner().GetOrAddComponent<Tap>()->onTap += {this, openNews};
}

engine::Task<> NewsBoard::LoadWhenNear() {
    // Starting a browser keeps several processor cores busy for half a second. So don't start it for users
    // who have just arrived or only walk past.
    constexpr double Interval = 0.5, RequiredSeconds = 2;
    double secondsNear = 0;
    while (secondsNear < RequiredSeconds) {
        co_await engine::Seconds(Interval);
        const auto ears = Telvo::Zuzi::QEL::Rtc::Ears::Find();
        const bool isNear = ears && engine::Distance(ears->place, Transform().Position()) < readDistance;
        secondsNear = isNear ? secondsNear + Interval : 0;
    }

    page->Owner().SetActive(true);
    page->Load(HttpProtocol::NEWS_URL());
}

engine::Task<> NewsBoard::LoadAgain() {
    constexpr double Pause = 60;
    co_await engine::Seconds(Pause);
    co_await LoadWhenNear();
}

}  // namespace Hotfix
