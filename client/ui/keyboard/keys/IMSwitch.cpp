#include "client/ui/keyboard/keys/IMSwitch.h"

#include "engine/ui/widgets/Selectable.h"

namespace Telvo::VR::IME::Keyboard {

void IMSwitch::OnCreated() {
    SimpleKey::OnCreated();
    KeyboardEventListeners::IMSwitchListeners += {this, &IIMSwitchListener::OnIMSwitch};
}

void IMSwitch::OnIMSwitch(SupportedInputMethod method) {
    if (!_text || method == SupportedInputMethod::NONE) return;
    _text->SetText(method == SupportedInputMethod::PINYIN ? CH_LABEL : EN_LABEL);
}

void IMSwitch::SetUsable(bool usable) {
    m_usable = usable;
    if (const auto button = GetComponent<engine::ui::Button>()) button->SetInteractable(usable);
    ShowColour(RestColour());
}

void IMSwitch::OnPointerEnter(engine::ui::PointerData& data) {
    if (m_usable) SimpleKey::OnPointerEnter(data);
}

engine::Colour IMSwitch::RestColour() const {
    return m_usable ? _normalColor.value : _normalColor.value * (1 - DISABLE_STATE_ALPHA);
}

}  // namespace Telvo::VR::IME::Keyboard
