#pragma once

#include "client/core/BaseXRBehaviour.h"
#include "engine/base/Event.h"

namespace Telvo::Zuzi::QEL::BeginnerGuide {

/// A single page with a button to go on. What skips the guide is bound by the template.
class BeginnerGuideWindow : public MetaCore::BaseXRBehaviour {
public:
    engine::Event<> onConfirmClick, onSkipGuideClick;

    void NextButtonClick() { onConfirmClick.Raise(); }
    void SkipButtonClick() { onSkipGuideClick.Raise(); }

    void OnCreated() override;

    BOOST_DESCRIBE_CLASS(BeginnerGuideWindow, (MetaCore::BaseXRBehaviour),
                         (onConfirmClick, onSkipGuideClick, NextButtonClick, SkipButtonClick), (), ())
};

}  // namespace Telvo::Zuzi::QEL::BeginnerGuide
