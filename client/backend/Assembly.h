#pragma once

#include "client/framework/ServiceManager.h"

namespace Telvo::Zuzi::QEL::RestApi {

/// The services behind which the product's own servers are: environments, requests and cloud control.
APPFramework::Assembly BackendServices();

}  // namespace Telvo::Zuzi::QEL::RestApi
