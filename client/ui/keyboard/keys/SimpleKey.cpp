#include "client/ui/keyboard/keys/SimpleKey.h"

#include "engine/base/Text.h"
#include "engine/ui/widgets/Selectable.h"

namespace Telvo::VR::IME::Keyboard {
namespace {

char32_t FirstCharacter(const std::string& text) {
    const std::u32string characters = engine::ToCodePoints(text);
    return characters.empty() ? 0 : characters[0];
}

}  // namespace

void SimpleKey::OnCreated() {
    if (!_text) _text = Owner().GetComponentBelow<engine::ui::TextGraphic>(/*withInactive=*/true);
}

char32_t SimpleKey::GetChar() const { return FirstCharacter(_char); }

char32_t SimpleKey::FirstLetter() const { return _text ? FirstCharacter(_text->Text()) : 0; }

uint32_t SimpleKey::GetModifiers() const {
    return Keyboard && Keyboard->IsCapsLock() ? engine::ui::CapsLockOn : engine::ui::NoModifier;
}

SupportedInputMethod SimpleKey::CurrentMethod() {
    return Keyboard ? Keyboard->GetCurrentInputMethod() : SupportedInputMethod::NONE;
}

void SimpleKey::OnPointerEnter(engine::ui::PointerData&) { ShowColour(_highlightedColor); }

void SimpleKey::OnPointerExit(engine::ui::PointerData&) { ShowColour(RestColour()); }

void SimpleKey::ShowColour(engine::Colour colour) {
    if (_text) _text->SetColour(colour);
    if (_icon) _icon->SetColour(colour);
}

void SimpleKey::OnPointerClick(engine::ui::PointerData& data) {
    constexpr int PrimaryButton = 0;
    if (data.button != PrimaryButton || !Keyboard) return;

    // The key's button or toggle can be switched off, such as that of the language key while the pinyin
    // engine isn't running.
    const auto control = GetComponent<engine::ui::Selectable>();
    const bool isSwitchedOff = control && !(control->Enabled() && control->IsInteractable());
    if (isSwitchedOff) return;

    Click();
}

void SimpleKey::Click() { Keyboard->ProcessKeyDown(GetKeyCode(), GetChar(), GetModifiers()); }

}  // namespace Telvo::VR::IME::Keyboard
