#pragma once

#include "client/core/BaseXRBehaviour.h"
#include "client/voice/AudioTTS.h"
#include "engine/base/Event.h"
#include "engine/ui/widgets/Selectable.h"

namespace Telvo::Zuzi::QEL::BeginnerGuide {

/// The headset's guide: three pages about what the controllers do, to leaf through.
class BeginnerGuideVR : public MetaCore::BaseXRBehaviour {
public:
    enum class VRGuideState : int32_t { LEFT = 1, RIGHT = 2, MENU = 3 };

    /// The user has seen the last page, or skips the rest.
    engine::Event<> onComplete;

    void NextButtonClick();
    void SkipButtonClick() { onComplete.Raise(); }
    void BackButtonClick();

    void OnCreated() override;

    BOOST_DESCRIBE_CLASS(BeginnerGuideVR, (MetaCore::BaseXRBehaviour),
                         (onComplete, NextButtonClick, SkipButtonClick, BackButtonClick), (), ())

private:
    /// Places in ExtralDatas; the pages stand in the order of their states.
    enum Part { Next, Skip, Back, FirstPage };

    engine::ui::Button& ButtonAt(Part part) const;
    void showContent();
    void Speak();

    VRGuideState vRGuideState = VRGuideState::LEFT;
    bool isFinished = false;
    engine::Ref<MetaCore::AudioTTS> audioTTS;
};

}  // namespace Telvo::Zuzi::QEL::BeginnerGuide
