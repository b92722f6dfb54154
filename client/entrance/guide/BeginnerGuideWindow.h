#pragma once

#include "client/core/BaseXRBehaviour.h"
#include "engine/base/Event.h"

namespace Telvo::Zuzi::QEL::BeginnerGuide {

/// A guide for new users that has a single page with a "next" button. If users should be able to skip the
/// guide, its template file needs another button that calls SkipButtonClick().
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
