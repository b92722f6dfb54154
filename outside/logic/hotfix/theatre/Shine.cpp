#include "outside/logic/hotfix/theatre/Shine.h"

#include "client/framework/App.h"
#include "client/player/camera/PlayerThirdCamera.h"
#include "client/player/rig/TeleportEventListener.h"
#include "engine/ui/events/InputSource.h"

namespace Hotfix {

using Telvo::APPFramework::InputSDK::Player;
using Telvo::APPFramework::Utility::App;
using Telvo::Zuzi::QEL::MetaCore::PlayerThirdCamera;
using Telvo::Zuzi::QEL::MetaCore::Event::TeleportEventListener;

void Shine::OnCreated() {
    m_glow = Owner().GetOrAddComponent<TelvoVR::HighlightRendering::Highlighter>();
    const auto listener = Owner().GetOrAddComponent<TeleportEventListener>();
    listener->onHoverEnter += {this, [this](auto) { Glow(true); }};
    listener->onHoverExit += {this, [this](auto) { Glow(false); }};
    if (!App::IsVR()) StartTask(FollowMouse());
}

void Shine::Glow(bool on) {
    if (!m_glow) return;
    if (on)
        m_glow->On();
    else
        m_glow->Off();
}

engine::Task<> Shine::FollowMouse() {
    constexpr double Interval = 0.1;
    bool shines = false;
    for (;;) {
        co_await engine::Seconds(Interval);
        const auto view = Player::Instance()->GetComponent<PlayerThirdCamera>();
        const auto body = GetComponent<engine::Collider>();
        if (!view || !view->thirdCamera || !body) continue;
        const auto ray =
            view->thirdCamera->ScreenPointToRay(engine::ui::InputSource::Current().MousePosition());
        engine::RayHit hit;
        const bool met = body->Raycast(ray, hit);
        if (std::exchange(shines, met) != met) Glow(met);
    }
}

}  // namespace Hotfix
