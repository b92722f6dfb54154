#include "client/player/rig/InputController.h"

namespace Telvo::VR {

std::optional<std::pair<KeyEnums, KeyEnums>> ButtonsOf(KeyEnums compound) {
    if (compound < KeyEnums::Select || compound > KeyEnums::Back) return std::nullopt;
    // The values from Select to Back have the same order as the pairs of left and right buttons at the
    // beginning of KeyEnums.
    const int left = (int(compound) - int(KeyEnums::Select)) * 2;
    return std::pair(KeyEnums(left), KeyEnums(left + 1));
}

/// Returns whether `e` means the same button on both hands.
bool InputController::CompoundKeyEnums(KeyEnums e) {
    // The buttons X, Y, A and B exist only once, although their values follow KeyCount.
    const bool isLetterButton = e >= KeyEnums::X && e <= KeyEnums::B;
    return e >= KeyEnums::KeyCount && !isLetterButton;
}

bool InputController::GetCompoundButton(KeyEnums e) const {
    const auto buttons = ButtonsOf(e);
    return buttons && (GetButton(buttons->first) || GetButton(buttons->second));
}

bool InputController::GetCompoundButtonDown(KeyEnums e) const {
    const auto buttons = ButtonsOf(e);
    return buttons && (GetButtonDown(buttons->first) || GetButtonDown(buttons->second));
}

bool InputController::GetCompoundButtonUp(KeyEnums e) const {
    const auto buttons = ButtonsOf(e);
    return buttons && (GetButtonUp(buttons->first) || GetButtonUp(buttons->second));
}

}  // namespace Telvo::VR
