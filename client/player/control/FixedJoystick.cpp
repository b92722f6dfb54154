#include "client/player/control/FixedJoystick.h"

namespace Telvo::Zuzi::QEL::MetaCore {

using engine::ui::PointerData;

void FixedJoystick::OnEnabled() { HideHandle(); }

void FixedJoystick::OnPointerDown(PointerData& data) {
    Joystick::OnPointerDown(data);
    // Call the callback for touches.
    ReceivePointerDownData();
    ShowHandle();
    if (direction) direction->Owner().SetActive(true);
    m_arrow.Stop();
    m_arrow = StartTask(TurnArrow());
}

void FixedJoystick::OnPointerUp(PointerData& data) {
    Joystick::OnPointerUp(data);
    ReceivePointerUpData();
    HideHandle();
    m_arrow.Stop();
}

void FixedJoystick::OnFocus(bool focused) {
    if (focused || !Enabled()) return;
    engine::LogInfo("Application lost focus.");
    PointerData noPointer;
    OnPointerUp(noPointer);
}

engine::Task<> FixedJoystick::TurnArrow() {
    // Degrees by which the arrow in the image points to the left of straight up.
    constexpr float Slant = 26;
    while (pointDown) {
        co_await engine::EndOfFrame();
        const float angle = std::atan2(Horizontal(), Vertical()) * engine::RadiansToDegrees;
        if (direction) direction->SetLocalEuler({0, 0, -(engine::WrapDegrees(angle) + Slant)});
    }
}

void FixedJoystick::ReceivePointerDownData() {
    if (pointerDown) engine::CatchAndLog("Joystick", pointerDown);
}
void FixedJoystick::ReceivePointerUpData() {
    if (pointerUp) engine::CatchAndLog("Joystick", pointerUp);
}

}  // namespace Telvo::Zuzi::QEL::MetaCore
