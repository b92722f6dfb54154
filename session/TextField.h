#pragma once

#include "client/ui/keyboard/VRKeyboard.h"
#include "client/ui/keyboard/editing/DefaultCaret.h"
#include "client/ui/keyboard/editing/VrInputField.h"
#include "engine/ui/widgets/InputField.h"

namespace Hotfix {

/// Returns the text of an input field. There are two kinds of fields: InputField for real keyboards, and
/// VrInputField for the headset's virtual keyboard. All functions in this file accept both.
inline std::string TextIn(const engine::SceneObject& field) {
    if (const auto input = field.GetComponent<engine::ui::InputField>()) return input->Text();
    return field.GetComponent<Telvo::VR::IME::VrInputField>()->TextValue();
}

/// Sets the text of an input field, and moves the caret to its end, so that the user can go on typing there.
inline void SetTextIn(const engine::SceneObject& field, const std::string& text) {
    if (const auto input = field.GetComponent<engine::ui::InputField>()) {
        input->SetText(text);
        input->MoveCaret(static_cast<int>(text.size()));
        return;
    }

    const auto input = field.GetComponent<Telvo::VR::IME::VrInputField>();
    input->SetTextValue(text);
    // The whole text is selected now, so the next letter would replace it. Move the caret to the end.
    input->ProcessEvent({engine::ui::KeyCode::End});
}

/// Call this before you use the text of an input field. If the headset's keyboard is still waiting for the
/// user to choose a word, adds the typed letters to the text as they are.
inline void CommitComposition(const engine::SceneObject& field) {
    const auto& keyboard = Telvo::VR::IME::Keyboard::VRKeyboard::Instance;
    if (!keyboard || !keyboard->IsComposing()) return;
    // FinishAction::Search only ends the input. FinishAction::Done would also close the keyboard.
    if (keyboard->GetInputField() == field.GetComponent<Telvo::VR::IME::VrInputField>().Get())
        keyboard->FinishInput(Telvo::VR::IME::FinishAction::Search);
}

/// Limits the text of an input field to `maxLength` characters. If it's too long, deletes characters in front
/// of the caret, because the user has just typed these.
inline void LimitLength(const engine::SceneObject& field, size_t maxLength) {
    const std::string text = TextIn(field);
    // A text has at least as many bytes as characters, so this one is short enough.
    if (text.size() <= maxLength) return;
    std::u32string characters = engine::ToCodePoints(text);
    const int surplus = static_cast<int>(characters.size()) - static_cast<int>(maxLength);
    if (surplus <= 0) return;

    // Select the surplus characters in front of the caret, and press the Backspace key. If there are too few
    // characters in front of the caret, start at the beginning of the text.
    constexpr engine::ui::KeyEvent Backspace{engine::ui::KeyCode::Backspace};
    if (const auto input = field.GetComponent<engine::ui::InputField>()) {
        const int end = std::max(input->CaretIndex(), surplus);
        input->MoveCaret(end);
        input->MoveCaret(end - surplus, /*extend=*/true);
        input->ProcessKey(Backspace);
    } else if (const auto caret =
                   field.GetComponentBelow<Telvo::VR::IME::DefaultCaret>(/*withInactive=*/true)) {
        const int end = std::max(caret->GetIndex(), surplus);
        caret->MoveTo(end, /*withSelection=*/false);
        caret->MoveTo(end - surplus, /*withSelection=*/true);
        const auto vrInput = field.GetComponent<Telvo::VR::IME::VrInputField>();
        if (vrInput->IsInteractive()) {
            vrInput->ProcessEvent(Backspace);
        } else {
            // After the user has finished the input, the field ignores the Backspace key: set the shorter
            // text.
            characters.erase(static_cast<size_t>(end - surplus), static_cast<size_t>(surplus));
            SetTextIn(field, engine::ToUtf8(characters));
        }
    }
}

}  // namespace Hotfix
