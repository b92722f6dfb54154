#pragma once

#include "client/framework/ServiceManager.h"

namespace Telvo::APPFramework {

/// Returns the list of factories for this folder's services.
Assembly FrameworkServices();
/// Registers this folder's component types, and an asset kind for render pipeline settings.
void RegisterFrameworkTypes();

}  // namespace Telvo::APPFramework
