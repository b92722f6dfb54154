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
    // Don't let the glow cover the heads of people in front of the object.
    m_glow->HighlightMode = Highlighter::Mode::HighlightVisible;
    const auto listener = Owner().GetOrAddComponent<TeleportEventListener>();
    listener->onHoverEnter += {this, [this](auto) { Glow(true); }};
    listener->onHoverExit += {this, [this](auto) { Glow(false); }};
    StartTask(GlowUnderMouse());
}

void Shine::Glow(bool on) {
    if (!m_glow) return;
    if (on)
        m_glow->On();
    else
        m_glow->Off();
}

/// Makes the object glow while the mouse is over it. Does nothing in a headset, where there is no
/// third-person camera, and users point with their hands.
engine::Task<> Shine::GlowUnderMouse() {
    constexpr double Interval = 0.1;
    const engine::Ref<PlayerThirdCamera> view = engine::Scenes::Get().FindFirst<PlayerThirdCamera>();
    bool wasUnderMouse = false;
    while (view && view->GetThirdCamera()) {
        co_await engine::Seconds(Interval);
        // The camera may have been destroyed during the wait. The loop then ends.
        const auto collider = GetComponent<engine::Collider>();
        if (!view || !view->GetThirdCamera() || !collider) continue;

        const engine::Vector2 mouse = engine::ui::InputSource::Current().MousePosition();
        engine::RayHit hit;
        const bool isUnderMouse = collider->Raycast(view->GetThirdCamera()->ScreenPointToRay(mouse), hit);
        const bool hasChanged = isUnderMouse != wasUnderMouse;
        wasUnderMouse = isUnderMouse;
        if (hasChanged) Glow(isUnderMouse);
    }
}

}  // namespace Hotfix::Custom
