#include "client/player/control/FixedJoystick.h"

namespace Telvo::Zuzi::QEL::MetaCore {

using engine::ui::PointerData;

void FixedJoystick::OnEnabled() { HideHandle(); }

void FixedJoystick::OnPointerDown(PointerData& data) {
    Joystick::OnPointerDown(data);
    ReceivePointerDownData();  // calls `pointerDown`
    ShowHandle();
    // Show the arrow, and let it point in the direction of the push until the finger lets go.
    if (direction) direction->Owner().SetActive(true);
    m_arrow.Stop();
    m_arrow = StartTask(TurnArrow());
}

void FixedJoystick::OnPointerUp(PointerData& data) {
    Joystick::OnPointerUp(data);
    ReceivePointerUpData();  // calls `pointerUp`
    HideHandle();
    m_arrow.Stop();
}

void FixedJoystick::OnFocus(bool focused) {
    if (focused || !Enabled()) return;
    engine::LogInfo("Application lost focus.");
    // Release the joystick, since no event reports the finger's release any more.
    PointerData noPointer;
    OnPointerUp(noPointer);
}

/// Turns the arrow in the direction of the push. Ends when the finger lets go.
engine::Task<> FixedJoystick::TurnArrow() {
    // The arrow in the image points this many degrees to the left of straight up.
    constexpr float Slant = 26;
    while (pointDown) {
        co_await engine::EndOfFrame();
        const float degreesToRight = std::atan2(Horizontal(), Vertical()) * engine::RadiansToDegrees;
        // Negative angles turn the arrow to the right.
        if (direction) direction->SetLocalEuler({0, 0, -(engine::WrapDegrees(degreesToRight) + Slant)});
    }
}

void FixedJoystick::ReceivePointerDownData() {
    if (pointerDown) engine::CatchAndLog("Joystick", pointerDown);
}
void FixedJoystick::ReceivePointerUpData() {
    if (pointerUp) engine::CatchAndLog("Joystick", pointerUp);
}

}  // namespace Telvo::Zuzi::QEL::MetaCore
