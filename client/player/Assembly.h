#pragma once

namespace Telvo::Zuzi::QEL::MetaCore {

/// The component types of the own player's controls and view.
void RegisterPlayerTypes();

}  // namespace Telvo::Zuzi::QEL::MetaCore
