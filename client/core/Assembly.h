#pragma once

namespace Telvo::Zuzi::QEL::MetaCore {

/// Registers the component types of this folder and its subfolders.
void RegisterCoreTypes();

}  // namespace Telvo::Zuzi::QEL::MetaCore
