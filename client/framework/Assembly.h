#pragma once

#include "client/framework/ServiceManager.h"

namespace Telvo::APPFramework {

/// This folder's services and component types.
Assembly FrameworkServices();
void RegisterFrameworkTypes();

}  // namespace Telvo::APPFramework
