#pragma once

namespace Telvo::Zuzi::QEL::MetaCore {

/// The component types of the own body: rig, controls, view, ways to move.
void RegisterPlayerTypes();

}  // namespace Telvo::Zuzi::QEL::MetaCore
