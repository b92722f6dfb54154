#pragma once

namespace Telvo::Zuzi::QEL::UI {

/// Registers the component types of lists, UI events and small widgets.
void RegisterWidgetTypes();

}  // namespace Telvo::Zuzi::QEL::UI
