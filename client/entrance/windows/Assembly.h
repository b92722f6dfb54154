#pragma once

namespace Telvo::Vask::Internal::UI {

/// Registers the component types of the windows that open before the user enters the first space.
void RegisterEntryWindows();

}  // namespace Telvo::Vask::Internal::UI
