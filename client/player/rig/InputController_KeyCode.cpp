#include "client/player/rig/InputController_KeyCode.h"

#include "engine/input/Input.h"

namespace Telvo::APPFramework::InputSDK {

using engine::Input;
using engine::ui::KeyCode;
using VR::KeyEnums;

/// Returns the key for a button, or KeyCode::None if `e` isn't the button of one particular hand.
KeyCode InputController_KeyCode::CodeOf(KeyEnums e) const {
    const auto index = static_cast<size_t>(e);
    return index < Codes.size() ? Codes[index] : KeyCode::None;
}

bool InputController_KeyCode::GetButton(KeyEnums e) const {
    return CompoundKeyEnums(e) ? GetCompoundButton(e) : Input::Get().KeyHeld(CodeOf(e));
}

bool InputController_KeyCode::GetButtonDown(KeyEnums e) const {
    return CompoundKeyEnums(e) ? GetCompoundButtonDown(e) : Input::Get().KeyWentDown(CodeOf(e));
}

bool InputController_KeyCode::GetButtonUp(KeyEnums e) const {
    return CompoundKeyEnums(e) ? GetCompoundButtonUp(e) : Input::Get().KeyWentUp(CodeOf(e));
}

std::optional<std::string> InputController_KeyCode::getKeyEnumName(int e) const {
    const bool hasKey = e >= 0 && e < static_cast<int>(Codes.size());
    if (!hasKey) return std::nullopt;
    return engine::EnumName(Codes[static_cast<size_t>(e)]);
}

}  // namespace Telvo::APPFramework::InputSDK
