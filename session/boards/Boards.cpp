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
void OpenPage(const std::string& url) {
    const auto message = std::make_shared<Message::OpenWeb>();
    message->url = url;
    // Show the page in landscape format.
    message->hor = true;
    engine::MessageBus::Get().Post(Message::Type::OpenWeb, message);
}

}  // namespace

void ShopSign::OnCreated() {
    const auto openShop = [] { OpenPage(HttpProtocol::SHOP_DOMAIN() + "/shop"); };
    Owner().GetOrAddComponent<Tap>()->onTap += {this, openShop};
}

void NewsBoard::OnCreated() {
    const auto onFailed = [this](const std::string&) {
        // Hide the page. Behind it, the board has printed news.
        page->Owner().SetActive(false);
        if (!m_loading.Running()) m_loading = StartTask(LoadAgainLater());
    };
    page->failed += {this, onFailed};
    m_loading = StartTask(LoadWhenNear());

    const auto openNews = [] { OpenPage(HttpProtocol::NEWS_URL()); };
    Owner().GetOrAddComponent<Tap>()->onTap += {this, openNews};
}

/// Loads the page as soon as the user has stayed near the board for a while.
engine::Task<> NewsBoard::LoadWhenNear() {
    // Starting a browser keeps several processor cores busy for half a second. So don't start it for users
    // who have just arrived or only walk past.
    constexpr double Interval = 0.5, RequiredSeconds = 2;
    double secondsNear = 0;
    while (secondsNear < RequiredSeconds) {
        co_await engine::Seconds(Interval);
        const auto userHead = Telvo::Zuzi::QEL::Rtc::Ears::Find();
        const bool isNear =
            userHead && engine::Distance(userHead->place, Transform().Position()) < readDistance;
        secondsNear = isNear ? secondsNear + Interval : 0;
    }

    page->Owner().SetActive(true);
    page->Load(HttpProtocol::NEWS_URL());
}

/// Tries again a minute after the page couldn't be loaded. Until then, the board shows its printed news.
engine::Task<> NewsBoard::LoadAgainLater() {
    constexpr double Pause = 60;
    co_await engine::Seconds(Pause);
    co_await LoadWhenNear();
}

}  // namespace Hotfix
