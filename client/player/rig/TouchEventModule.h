#pragma once

#include <optional>

#include "client/framework/Singleton.h"
#include "engine/ui/events/InputSource.h"

namespace Telvo::VR {

/// The finger that a touch pointer follows, and its trigger.
///
/// For trying on a desktop the mouse can stand for the first finger: the queries say so by `orbixEditor`.
class TouchEventModule : public Singleton<TouchEventModule> {
public:
    using Touch = engine::ui::TouchPoint;

    void SetTouchID(int32_t fingerId) { curFingerId = fingerId; }
    /// None while that finger is away.
    std::optional<Touch> CurrentTouch();

    // Came down in this frame, is down, left in this frame.
    bool TriggerPressDown(bool orbixEditor);
    bool TriggerPressing(bool orbixEditor);
    bool TriggerPressUp(bool orbixEditor);
    void Clear() {
        currentTouch.reset();
        simulatorTouch.reset();
    }

private:
    std::optional<Touch> Ask(bool orbixEditor);
    void Simulate();

    std::optional<Touch> currentTouch, simulatorTouch;
    uint64_t lastUpdateFrame = 1;
    int32_t curFingerId = 0;
    bool orbixEditorMode = false;
};

}  // namespace Telvo::VR
