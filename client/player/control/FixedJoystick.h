#pragma once

#include <functional>

#include "client/player/control/Joystick.h"

namespace Telvo::Zuzi::QEL::MetaCore {

/// A joystick that stays in its place: pale until a finger holds it, then with knob and an arrow that shows
/// where it points.
class FixedJoystick : public Joystick {
public:
    /// A finger took it or let it go; may be empty.
    std::function<void()> pointerDown, pointerUp;

    void OnEnabled() override;
    void OnPointerDown(engine::ui::PointerData& data) override;
    void OnPointerUp(engine::ui::PointerData& data) override;
    /// A finger that leaves the screen while the client has no focus is never reported.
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
