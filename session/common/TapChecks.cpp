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

/// The state of a press on the screen, by a finger or with the mouse.
struct Press {
    /// Position of the pointer on the screen.
    Vector2 position;
    bool isHeld;
};

/// Returns the current state of a press with `finger`; std::nullopt stands for the left mouse button. If the
/// finger has left the screen, its position is `lastPosition`.
Press ReadPress(std::optional<int> finger, Vector2 lastPosition) {
    const InputSource& input = InputSource::Current();
    constexpr int LeftButton = 0;
    if (!finger) return {input.MousePosition(), input.ButtonHeld(LeftButton)};
    for (const auto& touch : input.Touches()) {
        if (touch.finger != *finger) continue;
        const bool hasEnded = touch.phase == TouchPhase::Ended || touch.phase == TouchPhase::Cancelled;
        return {touch.position, !hasEnded};
    }
    return {lastPosition, /*isHeld=*/false};
}

}  // namespace

bool IsFrontmost(const engine::SceneObject& tapped, Teleport::GazeType pointer) {
    using Telvo::VR::Vask::Global::Event::TeleportEventListener;
    const auto view = engine::Scenes::Get().FindFirst<Telvo::VR::Vask::PlayerThirdCamera>();
    const auto camera = view ? view->GetThirdCamera() : nullptr;
    // Only presses on the screen have to be checked, because they can also reach an object behind another
    // one. Lasers and hands can't.
    if (!camera || pointer != Teleport::GazeType::Touch) return true;

    // The hits are sorted by distance, so the first object that reacts to taps is the one in front.
    const Vector2 position = InputSource::Current().TapPosition();
    for (const engine::RayHit& hit : engine::physics::RaycastAll(camera->ScreenPointToRay(position))) {
        const bool reactsToTaps = static_cast<bool>(hit.Object().GetComponent<TeleportEventListener>());
        if (reactsToTaps) return &hit.Object() == &tapped;
    }
    // Nothing else under the pointer reacts to taps.
    return true;
}

bool IsPressStale() {
    const auto events = engine::ui::EventSystem::Current();
    return events && events->ActiveModule() && events->ActiveModule()->PressWasStale();
}

engine::Task<bool> AwaitTap() {
    // Ignore a press that was meant for something that the previous click had just closed.
    if (IsPressStale()) co_return false;

    const std::optional<int> finger = NewFinger();
    const Vector2 start = InputSource::Current().TapPosition();
    const auto events = engine::ui::EventSystem::Current();
    // The distance from which on a press moves the view, in pixels.
    constexpr float DefaultThreshold = 10;
    const float dragThreshold = events ? events->dragThreshold : DefaultThreshold;

    // In a slow frame, the press may be over already. It then counts as a tap, wherever the pointer is now.
    Press press = ReadPress(finger, start);
    while (press.isHeld) {
        co_await engine::NextFrame();
        press = ReadPress(finger, press.position);
        const bool hasMovedAway = (press.position - start).Length() > dragThreshold;
        if (hasMovedAway) co_return false;
    }
    co_return true;
}

}  // namespace Hotfix
