#pragma once

#include <vector>

#include "client/framework/Singleton.h"
#include "client/player/rig/InputController.h"
#include "client/player/rig/LaserPointer.h"

namespace Telvo::APPFramework::InputSDK {

/// The pointers that go out from the head, one for each source, and the buttons of the headset itself.
class HeadController : public VR::Singleton2<HeadController> {
public:
    using GazeType = Teleport::GazeType;
    using HeadEnums = VR::HeadEnums;

    /// Those below its object, unless the scene names others.
    std::vector<engine::Ref<VR::LaserPointer>> Pointers;
    engine::Ref<VR::InputController> inputCtrl;

    /// Shows the pointer of that source alone; None hides all.
    void SetType(GazeType type);
    engine::Maybe<VR::LaserPointer> GetLaserPointer(GazeType type) const;

    // Held, went down in this frame, went up in this frame.
    bool GetButton(HeadEnums key) const;
    bool GetButtonDown(HeadEnums key) const;
    bool GetButtonUp(HeadEnums key) const;
    /// While frozen nothing is pressed.
    bool Freezed() const { return freezed; }
    void SetFreezed(bool value) { freezed = value; }

    void OnCreated() override;

    BOOST_DESCRIBE_CLASS(HeadController, (VR::Singleton2<HeadController>), (Pointers, inputCtrl), (), ())

private:
    bool freezed = false;
};

}  // namespace Telvo::APPFramework::InputSDK
