#pragma once

#include "client/core/BaseXRBehaviour.h"
#include "client/voice/AudioTTS.h"
#include "engine/base/Event.h"
#include "engine/ui/widgets/Selectable.h"

namespace Telvo::Zuzi::QEL::BeginnerGuide {

/// The guide for new users with a headset: three pages about the controllers. The user can go forward and
/// back.
class BeginnerGuideVR : public MetaCore::BaseXRBehaviour {
public:
    enum class VRGuideState : int32_t { LEFT = 1, RIGHT = 2, MENU = 3 };

    /// Raised when the user closes the last page or skips the rest.
    engine::Event<> onComplete;

    void NextButtonClick();
    void SkipButtonClick() { onComplete.Raise(); }
    void BackButtonClick();

    void OnCreated() override;

    BOOST_DESCRIBE_CLASS(BeginnerGuideVR, (MetaCore::BaseXRBehaviour),
                         (onComplete, NextButtonClick, SkipButtonClick, BackButtonClick), (), ())

private:
    /// Indices in ExtralDatas, a list of objects from the guide's template file. The pages begin at
    /// FirstPage, in the order of VRGuideState.
    enum Part { Next, Skip, Back, FirstPage };

    engine::ui::Button& ButtonAt(Part part) const;
    void showContent();
    void PlayPrompt();

    VRGuideState m_page = VRGuideState::LEFT;
    bool m_isLastPage = false;
    engine::Ref<MetaCore::AudioTTS> m_voice;
};

}  // namespace Telvo::Zuzi::QEL::BeginnerGuide
