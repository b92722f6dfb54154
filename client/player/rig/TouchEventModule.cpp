#include "client/player/rig/TouchEventModule.h"

#include <algorithm>

#include "engine/scene/Application.h"

namespace Telvo::VR {

using engine::ui::InputSource;
using engine::ui::TouchPhase;

std::optional<TouchEventModule::Touch> TouchEventModule::CurrentTouch() {
    if (!m_usesMouse) {
        m_currentTouch = FindFinger();
        return m_currentTouch;
    }

    // In tests on a desktop, the mouse acts as the first finger, whose id is 0.
    if (m_fingerId != 0) return std::nullopt;
    // Callers can ask several times in a frame, but the simulated touch advances only once.
    const uint64_t frame = engine::Application::Get().clock.FrameCount();
    const bool isNewFrame = frame != m_lastMouseFrame;
    m_lastMouseFrame = frame;
    if (isNewFrame) SimulateTouch();
    return m_currentTouch;
}

std::optional<TouchEventModule::Touch> TouchEventModule::FindFinger() const {
    const auto& touches = InputSource::Current().Touches();
    const auto found = std::find_if(touches.begin(), touches.end(),
                                    [&](const Touch& touch) { return touch.finger == m_fingerId; });
    if (found == touches.end()) return std::nullopt;
    return *found;
}

namespace {

/// Returns the phase that follows `phase` in a touch that the mouse stands for. If the button is released in
/// the frame after the press, the touch is cancelled.
TouchPhase NextPhase(TouchPhase phase, bool isButtonHeld) {
    if (isButtonHeld) return TouchPhase::Moved;
    return phase == TouchPhase::Moved ? TouchPhase::Ended : TouchPhase::Cancelled;
}

}  // namespace

/// Simulates a touch with the mouse. `m_mouseTouch` lasts while the button is held, `m_currentTouch` is what
/// callers get in this frame. Must run only once per frame.
void TouchEventModule::SimulateTouch() {
    constexpr int LeftButton = 0;
    const InputSource& input = InputSource::Current();
    const bool isHeld = input.ButtonHeld(LeftButton);

    // Continue or end the touch of the last frame.
    m_currentTouch.reset();
    if (m_mouseTouch) {
        m_mouseTouch->phase = NextPhase(m_mouseTouch->phase, isHeld);
        m_mouseTouch->position = input.MousePosition();
        // A touch that has lasted only one frame is cancelled. Report no touch then.
        const bool isCancelled = m_mouseTouch->phase == TouchPhase::Cancelled;
        if (!isCancelled) m_currentTouch = m_mouseTouch;
        if (!isHeld) m_mouseTouch.reset();
    }

    // Begin a new touch, even if the button was pressed and released within this frame.
    const bool isPressed = isHeld || input.ButtonWentDown(LeftButton);
    if (!m_currentTouch && isPressed) {
        m_mouseTouch = Touch{.finger = 0, .phase = TouchPhase::Began, .position = input.MousePosition()};
        m_currentTouch = m_mouseTouch;
    }
}

/// Chooses between the mouse and the touchscreen, then returns the current touch.
std::optional<TouchEventModule::Touch> TouchEventModule::ReadTouch(bool useMouse) {
    m_usesMouse = useMouse;
    return CurrentTouch();
}

bool TouchEventModule::TriggerPressDown(bool useMouse) {
    const auto touch = ReadTouch(useMouse);
    return touch && touch->phase == TouchPhase::Began;
}
bool TouchEventModule::TriggerPressing(bool useMouse) {
    const auto touch = ReadTouch(useMouse);
    return touch && touch->phase != TouchPhase::Ended && touch->phase != TouchPhase::Cancelled;
}
bool TouchEventModule::TriggerPressUp(bool useMouse) {
    const auto touch = ReadTouch(useMouse);
    return touch && touch->phase == TouchPhase::Ended;
}

}  // namespace Telvo::VR
