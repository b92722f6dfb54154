#pragma once

#include <optional>

#include "client/framework/Singleton.h"
#include "engine/ui/events/InputSource.h"

namespace Telvo::VR {

/// Tracks the finger that a touch pointer follows, and reports its touches as presses of a trigger.
///
/// For tests on a desktop, the mouse can act as the first finger.
class TouchEventModule : public Singleton<TouchEventModule> {
public:
    using Touch = engine::ui::TouchPoint;

    void SetTouchID(int32_t fingerId) { curFingerId = fingerId; }
    /// Returns the current touch of the tracked finger, or `std::nullopt` while this finger isn't on the
    /// screen.
    std::optional<Touch> CurrentTouch();

    // The next three functions return whether the finger touched the screen in this frame, is on the screen,
    // or was lifted in this frame. `orbixEditor`: pass true to use the mouse as the first finger.
    bool TriggerPressDown(bool orbixEditor);
    bool TriggerPressing(bool orbixEditor);
    bool TriggerPressUp(bool orbixEditor);
    void Clear() {
        currentTouch.reset();
        simulatorTouch.reset();
    }

private:
    std::optional<Touch> ReadTouch(bool orbixEditor);
    void SimulateTouch();

    std::optional<Touch> currentTouch, simulatorTouch;
    uint64_t lastUpdateFrame = 1;
    int32_t curFingerId = 0;
    bool orbixEditorMode = false;
};

}  // namespace Telvo::VR
