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

    void SetTouchID(int32_t fingerId) { m_fingerId = fingerId; }
    /// Returns the current touch of the tracked finger, or `std::nullopt` while this finger isn't on the
    /// screen.
    std::optional<Touch> CurrentTouch();

    // The next three functions return whether the finger touched the screen in this frame, is on the screen,
    // or was lifted in this frame. `useMouse`: pass true to use the mouse as the first finger.
    bool TriggerPressDown(bool useMouse);
    bool TriggerPressing(bool useMouse);
    bool TriggerPressUp(bool useMouse);
    void Clear() {
        m_currentTouch.reset();
        m_mouseTouch.reset();
    }

private:
    std::optional<Touch> ReadTouch(bool useMouse);
    std::optional<Touch> FindFinger() const;
    void SimulateTouch();

    /// `m_currentTouch`: what CurrentTouch() has returned last. `m_mouseTouch`: the touch that the mouse
    /// stands for, from the press of its button to the release.
    std::optional<Touch> m_currentTouch, m_mouseTouch;
    /// The frame in which SimulateTouch() ran last.
    uint64_t m_lastMouseFrame = 1;
    int32_t m_fingerId = 0;
    /// Whether the mouse acts as the first finger.
    bool m_usesMouse = false;
};

}  // namespace Telvo::VR
