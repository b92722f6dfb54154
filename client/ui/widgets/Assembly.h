#pragma once

namespace Telvo::Zuzi::QEL::UI {

/// The component types of lists, event senders and small widgets.
void RegisterWidgetTypes();

}  // namespace Telvo::Zuzi::QEL::UI
