#pragma once

#include <vector>

#include "client/framework/Singleton.h"
#include "client/player/rig/InputController.h"
#include "client/player/rig/LaserPointer.h"

namespace Telvo::APPFramework::InputSDK {

/// Manages the pointers that start at the user's head (gaze, mouse and touch), and reads the buttons on the
/// headset itself.
class HeadController : public VR::Singleton2<HeadController> {
public:
    using GazeType = Teleport::GazeType;
    using HeadEnums = VR::HeadEnums;

    /// The head's pointers. If the scene sets none, these are all pointers below this object.
    std::vector<engine::Ref<VR::LaserPointer>> Pointers;
    engine::Ref<VR::InputController> inputCtrl;

    /// Activates the pointer of this type and deactivates all others. GazeType::None deactivates all
    /// pointers.
    void SetType(GazeType type);
    engine::Maybe<VR::LaserPointer> GetLaserPointer(GazeType type) const;

    // The next three functions return whether the button is held, was pressed in this frame, or was released
    // in this frame.
    bool GetButton(HeadEnums key) const;
    bool GetButtonDown(HeadEnums key) const;
    bool GetButtonUp(HeadEnums key) const;
    /// Returns whether the buttons are frozen. Frozen buttons never count as held, pressed or released.
    bool Freezed() const { return freezed; }
    void SetFreezed(bool value) { freezed = value; }

    void OnCreated() override;

    BOOST_DESCRIBE_CLASS(HeadController, (VR::Singleton2<HeadController>), (Pointers, inputCtrl), (), ())

private:
    bool freezed = false;
};

}  // namespace Telvo::APPFramework::InputSDK
