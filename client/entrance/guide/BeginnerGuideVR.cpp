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
    m_voice = GetComponent<MetaCore::AudioTTS>();
    showContent();
    PlayPrompt();
}

/// Speaks the text for the current page.
void BeginnerGuideVR::PlayPrompt() {
    m_voice->Play(engine::Format("vr_guide1_step_{0}", static_cast<int>(m_page)));
}

/// Shows the current page, and sets up the buttons for it.
void BeginnerGuideVR::showContent() {
    // The pages are about the left controller, the right one and the menu. The guide's list of objects
    // contains them in this order.
    for (const State page : {State::LEFT, State::RIGHT, State::MENU}) {
        const int index = FirstPage + static_cast<int>(page) - static_cast<int>(State::LEFT);
        Utils::Get(index, this)->SetActive(page == m_page);
    }

    // On the last page, the button for the next page closes the guide.
    m_isLastPage = m_page == State::MENU;
    ButtonAt(Back).Owner().SetActive(m_page != State::LEFT);
    const auto nextLabel =
        ButtonAt(Next).Owner().GetComponentBelow<engine::ui::TextGraphic>(/*withInactive=*/true);
    nextLabel->SetText(MetaCore::Lang::Instance().FormatString(m_isLastPage ? "close_btn" : "next_btn"));
}

void BeginnerGuideVR::NextButtonClick() {
    if (m_isLastPage) {
        onComplete.Raise();
        return;
    }

    m_page = State(static_cast<int>(m_page) + 1);
    PlayPrompt();
    showContent();
}

/// Shows the previous page, without its spoken text.
void BeginnerGuideVR::BackButtonClick() {
    if (m_page != State::LEFT) m_page = State(static_cast<int>(m_page) - 1);
    showContent();
}

}  // namespace Telvo::Zuzi::QEL::BeginnerGuide
