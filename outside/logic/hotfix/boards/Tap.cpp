#include "outside/logic/hotfix/boards/Tap.h"

#include <optional>

#include "client/facade/events/Events.h"
#include "engine/ui/events/EventSystem.h"
#include "engine/ui/events/InputSource.h"

namespace Hotfix {

using engine::Vector2;
using engine::ui::InputSource;
using engine::ui::TouchPhase;
using Telvo::VR::Vask::Global::Event::TeleportEventListener;

namespace {

/// The finger that has just come down; none means the mouse.
std::optional<int> NewFinger() {
    for (const auto& touch : InputSource::Current().Touches()) {
        if (touch.phase == TouchPhase::Began) return touch.finger;
    }
    return std::nullopt;
}

struct Press {
    Vector2 place;
    bool isHeld;
};

Press Follow(std::optional<int> finger, Vector2 last) {
    const InputSource& input = InputSource::Current();
    if (!finger) return {input.MousePosition(), input.ButtonHeld(0)};
    for (const auto& touch : input.Touches()) {
        if (touch.finger == *finger) return {touch.position, touch.phase < TouchPhase::Ended};
    }
    return {last, false};
}

}  // namespace

void Tap::OnCreated() {
    Owner().GetOrAddComponent<TeleportEventListener>()->onTriggerClick +=
        {this, [this](Teleport::GazeType) { StartTask(AwaitRelease()); }};
}

engine::Task<> Tap::AwaitRelease() {
    const std::optional<int> finger = NewFinger();
    const Vector2 start = InputSource::Current().TapPosition();
    const auto events = engine::ui::EventSystem::Current();
    const float farthest = events ? events->dragThreshold : 10;
    for (Press press{start, true}; press.isHeld;) {
        co_await engine::NextFrame();
        press = Follow(finger, press.place);
        if ((press.place - start).Length() > farthest) co_return;
    }
    onTap.Raise();
}

}  // namespace Hotfix
