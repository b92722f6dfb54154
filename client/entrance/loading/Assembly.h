#pragma once

#include "client/framework/ServiceManager.h"

namespace Telvo::Zuzi::QEL::Loading {

/// What loading screens are made of.
void RegisterLoadingTypes();
APPFramework::Assembly LoadingServices();

}  // namespace Telvo::Zuzi::QEL::Loading
