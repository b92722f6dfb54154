#pragma once

namespace Telvo::VR::IME::Keyboard {

/// The component types of the headset's keyboard and its keys.
void RegisterKeyboardTypes();

}  // namespace Telvo::VR::IME::Keyboard
