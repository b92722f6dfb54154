#include "client/entrance/guide/BeginnerGuideVR.h"

#include "client/core/Lang.h"
#include "client/core/Utils.h"
#include "engine/ui/widgets/Label.h"

namespace Telvo::Zuzi::QEL::BeginnerGuide {

using MetaCore::Utils;
using State = BeginnerGuideVR::VRGuideState;

engine::ui::Button& BeginnerGuideVR::ButtonAt(Part part) const {
    return *Utils::Get(part, this)->GetComponent<engine::ui::Button>();
}

void BeginnerGuideVR::OnCreated() {
    ButtonAt(Next).onClick += {this, &BeginnerGuideVR::NextButtonClick};
    ButtonAt(Skip).onClick += {this, &BeginnerGuideVR::SkipButtonClick};
    ButtonAt(Back).onClick += {this, &BeginnerGuideVR::BackButtonClick};
    audioTTS = GetComponent<MetaCore::AudioTTS>();
    showContent();
    PlayPrompt();
}

void BeginnerGuideVR::PlayPrompt() {
    audioTTS->Play(engine::Format("vr_guide1_step_{0}", static_cast<int>(vRGuideState)));
}

void BeginnerGuideVR::showContent() {
    for (const State page : {State::LEFT, State::RIGHT, State::MENU}) {
        const int place = FirstPage + static_cast<int>(page) - 1;
        Utils::Get(place, this)->SetActive(page == vRGuideState);
    }
    isFinished = vRGuideState == State::MENU;
    ButtonAt(Back).Owner().SetActive(vRGuideState != State::LEFT);
    ButtonAt(Next).Owner().GetComponentBelow<engine::ui::TextGraphic>(true)->SetText(
        MetaCore::Lang::Instance().FormatString(isFinished ? "close_btn" : "next_btn"));
}

void BeginnerGuideVR::NextButtonClick() {
    if (isFinished) return onComplete.Raise();
    vRGuideState = State(static_cast<int>(vRGuideState) + 1);
    PlayPrompt();
    showContent();
}

void BeginnerGuideVR::BackButtonClick() {
    if (vRGuideState != State::LEFT) vRGuideState = State(static_cast<int>(vRGuideState) - 1);
    showContent();
}

}  // namespace Telvo::Zuzi::QEL::BeginnerGuide
