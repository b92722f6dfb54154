#include "session/boards/Tap.h"

#include "client/facade/events/Events.h"
#include "client/player/camera/PlayerThirdCamera.h"
#include "engine/scene/Scenes.h"
#include "engine/ui/events/InputSource.h"
#include "session/common/Lifting.h"

namespace Hotfix {

using Telvo::VR::Vask::Global::Event::TeleportEventListener;

void Tap::OnCreated() {
    Owner().GetOrAddComponent<TeleportEventListener>()->onTriggerClick +=
        {this, [this](Teleport::GazeType type) {
             // Lasers and hands only meet what is in front.
             if (type != Teleport::GazeType::Touch || IsInFront()) StartTask(AwaitRelease());
         }};
}

bool Tap::IsInFront() const {
    const auto view = engine::Scenes::Get().FindFirst<Telvo::Zuzi::QEL::MetaCore::PlayerThirdCamera>();
    const auto camera = view ? view->GetThirdCamera() : nullptr;
    if (!camera) return true;
    const engine::Vector2 place = engine::ui::InputSource::Current().TapPosition();
    for (const engine::RayHit& hit : engine::physics::RaycastAll(camera->ScreenPointToRay(place))) {
        if (const auto first = hit.Object().GetComponent<Tap>()) return &*first == this;
    }
    return true;
}

engine::Task<> Tap::AwaitRelease() {
    const bool tapped = co_await LiftsInPlace();
    if (tapped) onTap.Raise();
}

}  // namespace Hotfix
