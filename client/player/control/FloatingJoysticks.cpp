#include "client/player/control/FloatingJoysticks.h"

namespace Telvo::Zuzi::QEL::MetaCore {

using engine::Vector2;
using engine::ui::PointerData;

// ---- FloatingJoystick

void FloatingJoystick::OnStarted() {
    Joystick::OnStarted();
    Base().Owner().SetActive(false);
}

void FloatingJoystick::OnPointerDown(PointerData& data) {
    Base().SetAnchoredPosition(ScreenPointToAnchoredPosition(data.position));
    Base().Owner().SetActive(true);
    Joystick::OnPointerDown(data);
}

void FloatingJoystick::OnPointerUp(PointerData& data) {
    Base().Owner().SetActive(false);
    Joystick::OnPointerUp(data);
}

// ---- DynamicJoystick

void DynamicJoystick::OnStarted() {
    // A value from a scene hasn't passed the setter, which makes it positive.
    SetMoveThreshold(moveThreshold);
    FloatingJoystick::OnStarted();
}

void DynamicJoystick::HandleInput(float magnitude, Vector2 normalised, Vector2 radius,
                                  engine::Camera* camera) {
    PullBase(moveThreshold, magnitude, normalised, radius);
    FloatingJoystick::HandleInput(magnitude, normalised, radius, camera);
}

// ---- VariableJoystick

void VariableJoystick::OnStarted() {
    Joystick::OnStarted();
    // The scene may have set a negative value. The setter makes it positive.
    SetMoveThreshold(moveThreshold);
    fixedPosition = Base().AnchoredPosition();  // SetMode() puts a fixed joystick there
    SetMode(joystickType);
}

void VariableJoystick::SetMode(JoystickType type) {
    joystickType = type;
    const bool isFixed = type == JoystickType::Fixed;
    // The other types are hidden until a finger goes down.
    if (isFixed) Base().SetAnchoredPosition(fixedPosition);
    Base().Owner().SetActive(isFixed);
}

void VariableJoystick::OnPointerDown(PointerData& data) {
    if (joystickType != JoystickType::Fixed) {
        // Let the joystick appear where the finger went down.
        Base().SetAnchoredPosition(ScreenPointToAnchoredPosition(data.position));
        Base().Owner().SetActive(true);
    }
    Joystick::OnPointerDown(data);
}

void VariableJoystick::OnPointerUp(PointerData& data) {
    if (joystickType != JoystickType::Fixed) Base().Owner().SetActive(false);
    Joystick::OnPointerUp(data);
}

void VariableJoystick::HandleInput(float magnitude, Vector2 normalised, Vector2 radius,
                                   engine::Camera* camera) {
    if (joystickType == JoystickType::Dynamic) PullBase(moveThreshold, magnitude, normalised, radius);
    Joystick::HandleInput(magnitude, normalised, radius, camera);
}

}  // namespace Telvo::Zuzi::QEL::MetaCore
