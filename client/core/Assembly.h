#pragma once

namespace Telvo::Zuzi::QEL::MetaCore {

/// This folder's component types.
void RegisterCoreTypes();

}  // namespace Telvo::Zuzi::QEL::MetaCore
