#pragma once

#include <optional>
#include <string>

#include "client/player/rig/InputEnums.h"
#include "client/player/rig/Teleport.h"

namespace Telvo::VR {

/// Base class of the components that read the buttons and axes of the headset and its controllers. The base
/// class itself reads no device and reports that nothing is pressed.
class InputController : public engine::Component {
public:
    using GazeType = Teleport::GazeType;

    /// The next two functions return the device's own name for a KeyEnums or AxisEnums value, or
    /// `std::nullopt` if the device has no such button or axis.
    virtual std::optional<std::string> getKeyEnumName(int /*e*/) const { return std::nullopt; }
    virtual std::optional<std::string> getAxisEnumName(int /*e*/) const { return std::nullopt; }
    virtual void NotifyHandDetected(const std::string& /*name*/, GazeType) {}
    virtual void NotifyHandLost(const std::string& /*name*/, GazeType) {}
    // The next six functions return whether a button is held (GetButton), was pressed in this frame
    // (GetButtonDown) or was released in this frame (GetButtonUp).
    virtual bool GetButton(HeadEnums) const { return false; }
    virtual bool GetButtonDown(HeadEnums) const { return false; }
    virtual bool GetButtonUp(HeadEnums) const { return false; }
    virtual bool GetButton(KeyEnums) const { return false; }
    virtual bool GetButtonDown(KeyEnums) const { return false; }
    virtual bool GetButtonUp(KeyEnums) const { return false; }
    virtual float GetAxis(AxisEnums) const { return 0; }
    virtual bool TriggerHapticPulse(GazeType, uint16_t /*durationMicroSec*/) { return false; }
    /// Freezes or unfreezes the hands. Frozen hands don't follow the tracked controllers.
    virtual void SetFreeze(bool freeze) { freezed = freeze; }

    /// Returns whether `e` stands for the same button on both hands, as KeyEnums::Select does. Also returns
    /// true for KeyEnums::KeyCount.
    static bool CompoundKeyEnums(KeyEnums e);
    // The next three functions are for values that stand for a button on each hand, such as KeyEnums::Select.
    // They return true if at least one of the two buttons is held, was pressed or was released. For a value
    // that stands for a single button, they return false.
    bool GetCompoundButton(KeyEnums e) const;
    bool GetCompoundButtonDown(KeyEnums e) const;
    bool GetCompoundButtonUp(KeyEnums e) const;

    BOOST_DESCRIBE_CLASS(InputController, (engine::Component), (), (), ())

protected:
    bool freezed = false;
};

/// Returns the left hand's and the right hand's button for a value that means either of them, such as
/// KeyEnums::Select. Returns `std::nullopt` for other values.
std::optional<std::pair<KeyEnums, KeyEnums>> ButtonsOf(KeyEnums compound);

}  // namespace Telvo::VR
