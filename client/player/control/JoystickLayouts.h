#pragma once

#include "client/player/control/Joystick.h"

// Joysticks whose base comes where the finger goes down.

namespace Telvo::Zuzi::QEL::MetaCore {

/// Stays there until the finger leaves.
class FloatingJoystick : public Joystick {
public:
    void OnStarted() override;
    void OnPointerDown(engine::ui::PointerData& data) override;
    void OnPointerUp(engine::ui::PointerData& data) override;

    BOOST_DESCRIBE_CLASS(FloatingJoystick, (Joystick), (), (), ())
};

/// And follows a finger that goes farther than so many radii.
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

/// Any of these, changed while it runs.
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
    /// Of the base, while the type is Fixed.
    engine::Vector2 fixedPosition;
};

}  // namespace Telvo::Zuzi::QEL::MetaCore
