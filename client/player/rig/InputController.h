#pragma once

#include <optional>
#include <string>

#include "client/player/rig/InputVocabulary.h"
#include "client/player/rig/Teleport.h"

namespace Telvo::VR {

/// Where the rig reads the buttons and axes of the headset and its controllers: the base, which knows no
/// device and answers that nothing is pressed.
class InputController : public engine::Component {
public:
    using GazeType = Teleport::GazeType;

    /// The device's own name for a KeyEnums or AxisEnums value; none when it has none.
    virtual std::optional<std::string> getKeyEnumName(int /*e*/) const { return std::nullopt; }
    virtual std::optional<std::string> getAxisEnumName(int /*e*/) const { return std::nullopt; }
    virtual void NotifyHandDetected(const std::string& /*name*/, GazeType) {}
    virtual void NotifyHandLost(const std::string& /*name*/, GazeType) {}
    // Held, went down in this frame, went up in this frame.
    virtual bool GetButton(HeadEnums) const { return false; }
    virtual bool GetButtonDown(HeadEnums) const { return false; }
    virtual bool GetButtonUp(HeadEnums) const { return false; }
    virtual bool GetButton(KeyEnums) const { return false; }
    virtual bool GetButtonDown(KeyEnums) const { return false; }
    virtual bool GetButtonUp(KeyEnums) const { return false; }
    virtual float GetAxis(AxisEnums) const { return 0; }
    virtual bool TriggerHapticPulse(GazeType, uint16_t /*durationMicroSec*/) { return false; }
    /// A frozen one leaves the hands where they are.
    virtual void SetFreeze(bool freeze) { freezed = freeze; }

    /// Whether it stands for the buttons of both hands. Also true for their count.
    static bool CompoundKeyEnums(KeyEnums e);
    // Of either hand, the left one asked first; false for what stands for no pair.
    bool GetCompoundButton(KeyEnums e) const;
    bool GetCompoundButtonDown(KeyEnums e) const;
    bool GetCompoundButtonUp(KeyEnums e) const;

    BOOST_DESCRIBE_CLASS(InputController, (engine::Component), (), (), ())

protected:
    bool freezed = false;
};

/// The left and the right button of a compound one; none for others.
std::optional<std::pair<KeyEnums, KeyEnums>> ButtonsOf(KeyEnums compound);

}  // namespace Telvo::VR
