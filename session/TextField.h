#pragma once

#include "client/ui/keyboard/editing/VrInputField.h"
#include "engine/ui/widgets/InputField.h"

namespace Hotfix {

/// What stands in a field that a window has in two forms: one for keys, and one for the headset's keyboard.
inline std::string TextIn(const engine::SceneObject& field) {
    if (const auto input = field.GetComponent<engine::ui::InputField>()) return input->Text();
    return field.GetComponent<Telvo::VR::IME::VrInputField>()->TextValue();
}

inline void SetTextIn(const engine::SceneObject& field, const std::string& text) {
    if (const auto input = field.GetComponent<engine::ui::InputField>()) return input->SetText(text);
    field.GetComponent<Telvo::VR::IME::VrInputField>()->SetTextValue(text);
}

/// The field takes no more letters than that.
inline void HoldLength(const engine::SceneObject& field, size_t most) {
    const std::string text = TextIn(field);
    if (text.size() <= most) return;
    const std::u32string letters = engine::ToCodePoints(text);
    if (letters.size() > most) SetTextIn(field, engine::ToUtf8(letters.substr(0, most)));
}

}  // namespace Hotfix
