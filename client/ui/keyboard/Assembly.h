#pragma once

namespace Telvo::VR::IME::Keyboard {

/// Registers the component types of the headset's keyboard and its keys.
void RegisterKeyboardTypes();

}  // namespace Telvo::VR::IME::Keyboard
