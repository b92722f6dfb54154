#pragma once

#include "client/ui/keyboard/VRKeyboard.h"
#include "client/ui/keyboard/editing/DefaultCaret.h"
#include "client/ui/keyboard/editing/VrInputField.h"
#include "engine/ui/widgets/InputField.h"

namespace Hotfix {

/// What stands in a field that a window has in two forms: one for keys, and one for the headset's keyboard.
inline std::string TextIn(const engine::SceneObject& field) {
    if (const auto input = field.GetComponent<engine::ui::InputField>()) return input->Text();
    return field.GetComponent<Telvo::VR::IME::VrInputField>()->TextValue();
}

/// Whoever is writing goes on behind it.
inline void SetTextIn(const engine::SceneObject& field, const std::string& text) {
    if (const auto input = field.GetComponent<engine::ui::InputField>()) {
        input->SetText(text);
        return input->MoveCaret(static_cast<int>(text.size()));
    }
    const auto input = field.GetComponent<Telvo::VR::IME::VrInputField>();
    input->SetTextValue(text);
    // All of it is selected now: whoever is writing would replace it with the next letter.
    input->ProcessEvent({engine::ui::KeyCode::End});
}

/// For whoever takes what was written there: letters that wait for a word to be chosen count as they stand.
inline void FinishWord(const engine::SceneObject& field) {
    const auto& keyboard = Telvo::VR::IME::Keyboard::VRKeyboard::Instance;
    if (!keyboard || !keyboard->IsComposing()) return;
    // "Done" would close the keyboard.
    if (keyboard->GetInputField() == field.GetComponent<Telvo::VR::IME::VrInputField>().Get())
        keyboard->FinishInput(Telvo::VR::IME::FinishAction::Search);
}

/// The field takes no more letters than that: of what was just written, before the caret, the end goes.
inline void HoldLength(const engine::SceneObject& field, size_t most) {
    const std::string text = TextIn(field);
    if (text.size() <= most) return;
    std::u32string letters = engine::ToCodePoints(text);
    const int surplus = static_cast<int>(letters.size()) - static_cast<int>(most);
    if (surplus <= 0) return;
    constexpr engine::ui::KeyEvent Erase{engine::ui::KeyCode::Backspace};
    if (const auto input = field.GetComponent<engine::ui::InputField>()) {
        const int end = std::max(input->CaretIndex(), surplus);
        input->MoveCaret(end);
        input->MoveCaret(end - surplus, true);
        input->ProcessKey(Erase);
    } else if (const auto caret = field.GetComponentBelow<Telvo::VR::IME::DefaultCaret>(true)) {
        const int end = std::max(caret->GetIndex(), surplus);
        caret->MoveTo(end, false);
        caret->MoveTo(end - surplus, true);
        const auto typed = field.GetComponent<Telvo::VR::IME::VrInputField>();
        if (typed->IsInteractive()) return typed->ProcessEvent(Erase);
        // It takes no keys once the user has finished.
        letters.erase(static_cast<size_t>(end - surplus), static_cast<size_t>(surplus));
        SetTextIn(field, engine::ToUtf8(letters));
    }
}

}  // namespace Hotfix
