#pragma once

namespace Telvo::Zuzi::QEL::UI {

/// Registers all component types of the UI, so that scenes and templates can contain them.
void RegisterUiTypes();

}  // namespace Telvo::Zuzi::QEL::UI
