#pragma once

#include "client/framework/ServiceManager.h"

namespace Telvo::APPFramework {

/// Returns the factories of this folder's services. At its start, the client registers them with
/// ServiceManager.
Assembly FrameworkServices();
/// Registers this folder's component classes, so that scene data can contain such components. Also registers
/// an asset kind for render pipeline settings.
void RegisterFrameworkTypes();

}  // namespace Telvo::APPFramework
