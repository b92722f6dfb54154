#pragma once

#include "client/framework/ServiceManager.h"

namespace Telvo::Zuzi::QEL::World {

/// Returns the list of factories for the services that use the native libraries: IFrameService,
/// IWorldService, IFriendService, IMessageService and IPhoneService.
APPFramework::Assembly WorldServices();

}  // namespace Telvo::Zuzi::QEL::World
