#pragma once

#include "client/framework/ServiceManager.h"

namespace Telvo::Zuzi::QEL::Avatar {

/// The component types of faces and of what is worn.
void RegisterAvatarTypes();

/// The services that move and shape avatars, and the one behind their editor.
APPFramework::Assembly AvatarServices();

}  // namespace Telvo::Zuzi::QEL::Avatar
