#pragma once

#include "client/player/control/Joystick.h"

// Joysticks that appear where the finger goes down.

namespace Telvo::Zuzi::QEL::MetaCore {

/// A joystick that appears where the finger goes down, and stays there until the finger is lifted.
class FloatingJoystick : public Joystick {
public:
    void OnStarted() override;
    void OnPointerDown(engine::ui::PointerData& data) override;
    void OnPointerUp(engine::ui::PointerData& data) override;

    BOOST_DESCRIBE_CLASS(FloatingJoystick, (Joystick), (), (), ())
};

/// A joystick that appears where the finger goes down, and follows the finger if it moves further away than
/// MoveThreshold() times the radius of the base.
class DynamicJoystick : public FloatingJoystick {
public:
    float MoveThreshold() const { return moveThreshold; }
    void SetMoveThreshold(float value) { moveThreshold = std::abs(value); }

    void OnStarted() override;

    BOOST_DESCRIBE_CLASS(DynamicJoystick, (FloatingJoystick), (), (moveThreshold), ())

protected:
    void HandleInput(float magnitude, engine::Vector2 normalised, engine::Vector2 radius,
                     engine::Camera* camera) override;

private:
    float moveThreshold = 1;
};

BOOST_DEFINE_ENUM_CLASS(JoystickType, Fixed, Floating, Dynamic)

/// A joystick that can be switched between fixed, floating and dynamic at any time.
class VariableJoystick : public Joystick {
public:
    float MoveThreshold() const { return moveThreshold; }
    void SetMoveThreshold(float value) { moveThreshold = std::abs(value); }
    void SetMode(JoystickType type);

    void OnStarted() override;
    void OnPointerDown(engine::ui::PointerData& data) override;
    void OnPointerUp(engine::ui::PointerData& data) override;

    BOOST_DESCRIBE_CLASS(VariableJoystick, (Joystick), (), (moveThreshold, joystickType), ())

protected:
    void HandleInput(float magnitude, engine::Vector2 normalised, engine::Vector2 radius,
                     engine::Camera* camera) override;

private:
    float moveThreshold = 1;
    JoystickType joystickType = JoystickType::Fixed;
    /// Anchored position of the base while the type is Fixed.
    engine::Vector2 fixedPosition;
};

}  // namespace Telvo::Zuzi::QEL::MetaCore
