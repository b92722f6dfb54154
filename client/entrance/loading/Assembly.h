#pragma once

#include "client/framework/ServiceManager.h"

namespace Telvo::Zuzi::QEL::Loading {

/// Registers the component types of loading screens.
void RegisterLoadingTypes();
APPFramework::Assembly LoadingServices();

}  // namespace Telvo::Zuzi::QEL::Loading
