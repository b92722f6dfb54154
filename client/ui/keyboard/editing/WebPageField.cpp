#include "client/ui/keyboard/editing/WebPageField.h"

#include "client/ui/keyboard/editing/AbstractInputField.h"
#include "engine/base/Text.h"

namespace Telvo::VR::IME {

using engine::ui::KeyCode;

/// Replaces the text of the page's text field that has the focus.
void WebPageField::SetTextValue(const std::string& value) {
    // Select and delete the old text.
    m_page->ProcessKey({.code = KeyCode::A, .modifiers = engine::ui::ShortcutKey});
    m_page->ProcessKey({KeyCode::Delete});

    for (const char32_t character : engine::ToCodePoints(value))
        m_page->ProcessKey({KeyCode::None, character});
}

void WebPageField::ProcessEvent(const engine::ui::KeyEvent& event) {
    // The keyboard types a line break as the character '\n'. Send the Return key to the page instead, because
    // it can also submit a form.
    const bool isLineBreak = event.character == U'\n';
    m_page->ProcessKey(isLineBreak ? engine::ui::KeyEvent{KeyCode::Return} : event);
}

/// Shows the keyboard, and makes it send its keys to the page.
void WebPageField::ActivateInputField() {
    const engine::Ref<IKeyboard> keyboard = AbstractInputField::Keyboard;
    if (!keyboard) return;
    if (!keyboard->IsActive()) keyboard->SetActive(true);
    keyboard->SetInputField(this);
}

void WebPageField::OnPointerDown(engine::ui::PointerData&) {
    const engine::Ref<IKeyboard> keyboard = AbstractInputField::Keyboard;
    if (!keyboard || keyboard->GetInputField() != this) return;
    // Set the keyboard's text field again. That makes the keyboard send pinyin letters that the user hasn't
    // turned into words yet. They must arrive before the press moves the focus to another text field of the
    // page.
    keyboard->SetInputField(nullptr);
    keyboard->SetInputField(this);
}

/// Shows the keyboard as soon as one of the page's text fields has the focus after a press.
void WebPageField::OnFrame() {
    const bool hasNewFocus = m_awaitsFocus && IsInteractive();
    if (!hasNewFocus) return;

    m_awaitsFocus = false;
    ActivateInputField();
}

}  // namespace Telvo::VR::IME
