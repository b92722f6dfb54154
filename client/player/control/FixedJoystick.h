#pragma once

#include <functional>

#include "client/player/control/Joystick.h"

namespace Telvo::Zuzi::QEL::MetaCore {

/// A joystick that stays in its place. It is pale until a finger touches it, and then shows its knob and an
/// arrow in the direction of the push.
class FixedJoystick : public Joystick {
public:
    /// `pointerDown` is called when a finger touches the joystick, `pointerUp` when the finger lets go. Both
    /// can be empty.
    std::function<void()> pointerDown, pointerUp;

    void OnEnabled() override;
    void OnPointerDown(engine::ui::PointerData& data) override;
    void OnPointerUp(engine::ui::PointerData& data) override;
    /// Releases the joystick when the client loses the focus, since no event then reports the finger's
    /// release.
    void OnFocus(bool focused) override;

    BOOST_DESCRIBE_CLASS(FixedJoystick, (Joystick), (), (), ())

protected:
    virtual void ReceivePointerDownData();
    virtual void ReceivePointerUpData();

private:
    engine::Task<> TurnArrow();

    engine::TaskHandle m_arrow;
};

}  // namespace Telvo::Zuzi::QEL::MetaCore
