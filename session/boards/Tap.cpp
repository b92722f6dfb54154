#include "session/boards/Tap.h"

#include "client/facade/events/Events.h"
#include "session/common/TapChecks.h"

namespace Hotfix {

using Telvo::VR::Vask::Global::Event::TeleportEventListener;

void Tap::OnCreated() {
    const auto onPressed = [this](Teleport::GazeType pointer) {
        if (IsFrontmost(Owner(), pointer)) StartTask(AwaitRelease());
    };
    Owner().GetOrAddComponent<TeleportEventListener>()->onTriggerClick += {this, onPressed};
}

/// Waits for the end of the press that has just begun, and raises onTap if it was a tap.
engine::Task<> Tap::AwaitRelease() {
    const bool tapped = co_await AwaitTap();
    if (tapped) onTap.Raise();
}

}  // namespace Hotfix
