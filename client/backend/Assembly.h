#pragma once

#include "client/framework/ServiceManager.h"

namespace Telvo::Zuzi::QEL::RestApi {

/// Returns the list of factories for the services that give access to the product's own servers:
/// IEnvironmentManager, IRestApiManager and ICloudControllerManager.
APPFramework::Assembly BackendServices();

}  // namespace Telvo::Zuzi::QEL::RestApi
