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

}  // namespace Hotfix
