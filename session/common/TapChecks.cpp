#include "session/common/TapChecks.h"

#include <optional>

#include "client/facade/PlayerControls.h"
#include "engine/scene/Scenes.h"
#include "engine/ui/events/EventSystem.h"
#include "engine/ui/events/InputSource.h"

namespace Hotfix {

using engine::Vector2;
using engine::ui::InputSource;
using engine::ui::TouchPhase;

namespace {

/// Returns the finger that has just touched the screen; std::nullopt if the mouse was pressed instead.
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

Press ReadPress(std::optional<int> finger, Vector2 last) {
    const InputSource& input = InputSource::Current();
    if (!finger) return {input.MousePosition(), input.ButtonHeld(0)};
    for (const auto& touch : input.Touches()) {
        if (touch.finger == *finger) return {touch.position, touch.phase < TouchPhase::Ended};
    }
    return {last, false};
}

}  // namespace

bool IsInFront(const engine::SceneObject& tapped, Teleport::GazeType pointer) {
    using Telvo::VR::Vask::Global::Event::TeleportEventListener;
    const auto view = engine::Scenes::Get().FindFirst<Telvo::VR::Vask::PlayerThirdCamera>();
    const auto camera = view ? view->GetThirdCamera() : nullptr;
    // Only presses on the screen have to be checked, because they can also reach an object behind another
    // one. Lasers and hands can't.
    if (!camera || pointer != Teleport::GazeType::Touch) return true;
    const Vector2 place = InputSource::Current().TapPosition();
    for (const engine::RayHit& hit : engine::physics::RaycastAll(camera->ScreenPointToRay(place))) {
        if (hit.Object().GetComponent<TeleportEventListener>()) return &hit.Object() == &tapped;
    }
    return true;
}

bool IsPressStale() {
    const auto events = engine::ui::EventSystem::Current();
    return events && events->ActiveModule() && events->ActiveModule()->PressWasStale();
}

engine::Task<bool> AwaitTap() {
    if (IsPressStale()) co_return false;
    const std::optional<int> finger = NewFinger();
    const Vector2 start = InputSource::Current().TapPosition();
    const auto events = engine::ui::EventSystem::Current();
    const float farthest = events ? events->dragThreshold : 10;
    // In a slow frame, the press may be over already. It then counts as a tap, wherever the pointer is now.
    for (Press press = ReadPress(finger, start); press.isHeld;) {
        co_await engine::NextFrame();
        press = ReadPress(finger, press.place);
        if ((press.place - start).Length() > farthest) co_return false;
    }
    co_return true;
}

}  // namespace Hotfix
