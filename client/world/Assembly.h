#pragma once

#include "client/framework/ServiceManager.h"

namespace Telvo::Zuzi::QEL::World {

/// The services of the native core and of the world servers.
APPFramework::Assembly WorldServices();

}  // namespace Telvo::Zuzi::QEL::World
