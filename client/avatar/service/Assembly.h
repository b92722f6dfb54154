#pragma once

#include "client/framework/ServiceManager.h"

namespace Telvo::Zuzi::QEL::Avatar {

/// The services that move and shape avatars, and the one behind their editor.
APPFramework::Assembly AvatarServices();

}  // namespace Telvo::Zuzi::QEL::Avatar
