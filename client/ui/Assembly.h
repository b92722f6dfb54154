#pragma once

namespace Telvo::Zuzi::QEL::UI {

/// This folder's component types.
void RegisterUiTypes();

}  // namespace Telvo::Zuzi::QEL::UI
