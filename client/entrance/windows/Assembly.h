#pragma once

namespace Telvo::Vask::Internal::UI {

/// This folder's component types.
void RegisterEntryWindows();

}  // namespace Telvo::Vask::Internal::UI
