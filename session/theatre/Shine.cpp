#include "session/theatre/Shine.h"

#include "client/facade/PlayerControls.h"
#include "client/facade/events/Events.h"
#include "engine/ui/events/InputSource.h"

namespace Hotfix::Custom {

using Telvo::VR::Vask::PlayerThirdCamera;
using Telvo::VR::Vask::Global::Event::TeleportEventListener;

void Shine::OnCreated() {
    using TelvoVR::HighlightRendering::Highlighter;
    m_glow = Owner().GetOrAddComponent<Highlighter>();
    // Not on the heads before it.
    m_glow->HighlightMode = Highlighter::Mode::HighlightVisible;
    const auto listener = Owner().GetOrAddComponent<TeleportEventListener>();
    listener->onHoverEnter += {this, [this](auto) { Glow(true); }};
    listener->onHoverExit += {this, [this](auto) { Glow(false); }};
    StartTask(FollowMouse());
}

void Shine::Glow(bool on) {
    if (!m_glow) return;
    if (on)
        m_glow->On();
    else
        m_glow->Off();
}

/// Where the picture is the user's own eyes, hands do the pointing.
engine::Task<> Shine::FollowMouse() {
    constexpr double Interval = 0.1;
    const engine::Ref<PlayerThirdCamera> view = engine::Scenes::Get().FindFirst<PlayerThirdCamera>();
    bool shines = false;
    while (view && view->GetThirdCamera()) {
        co_await engine::Seconds(Interval);
        const auto body = GetComponent<engine::Collider>();
        if (!view || !view->GetThirdCamera() || !body) continue;
        const auto ray =
            view->GetThirdCamera()->ScreenPointToRay(engine::ui::InputSource::Current().MousePosition());
        engine::RayHit hit;
        const bool met = body->Raycast(ray, hit);
        if (std::exchange(shines, met) != met) Glow(met);
    }
}

}  // namespace Hotfix::Custom
