#pragma once

#include "client/player/laser/VRBaseInputModule.h"
#include "client/player/rig/InputEnums.h"

namespace Telvo::APPFramework::InputSDK {

/// The input module for headsets. Only the pointers of the current input mode react to triggers, each one to
/// the trigger of its own device. For hands and gazes, the space bar is a trigger, too.
class VRInputModule : public VR::VRBaseInputModule {
public:
    /// The buttons that act as triggers, on the headset and on the controllers.
    VR::HeadEnums headTrigger = VR::HeadEnums::Enter;
    VR::KeyEnums handTrigger = VR::KeyEnums::Select;

    void Activate() override;
    bool GetTriggerPressDown(GazeType gazeType) const override;
    bool GetTriggerPress(GazeType gazeType) const override;
    bool GetTriggerPressUp(GazeType gazeType) const override;

    BOOST_DESCRIBE_CLASS(VRInputModule, (VR::VRBaseInputModule), (headTrigger, handTrigger), (), ())
};

}  // namespace Telvo::APPFramework::InputSDK
