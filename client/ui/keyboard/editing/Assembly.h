#pragma once

namespace Telvo::VR::IME {

/// The component types of the text fields that the headset's keyboard writes into.
void RegisterEditingTypes();

}  // namespace Telvo::VR::IME
