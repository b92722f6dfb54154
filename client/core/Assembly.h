#pragma once

namespace Telvo::Zuzi::QEL::MetaCore {

/// Registers the component types of this folder and its subfolders. Scene data can only contain registered
/// types.
void RegisterCoreTypes();

}  // namespace Telvo::Zuzi::QEL::MetaCore
