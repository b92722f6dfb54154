#pragma once

namespace Telvo::VR::IME {

/// Registers the component types of the text fields that the headset's keyboard writes into.
void RegisterEditingTypes();

}  // namespace Telvo::VR::IME
