#pragma once

#include "client/player/laser/VRBaseInputModule.h"
#include "client/player/rig/InputVocabulary.h"

namespace Telvo::APPFramework::InputSDK {

/// The rig's input module: only the pointers that the user works with have a trigger, and each its own
/// device's. It serves headsets.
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
