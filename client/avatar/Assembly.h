#pragma once

#include "client/framework/ServiceManager.h"

namespace Telvo::Zuzi::QEL::Avatar {

/// Registers this folder's components, such as BlendShapeModel, so that scenes and templates can name them.
void RegisterAvatarTypes();

/// Returns the list of factories for this folder's services: IAvatarService, which animates and shapes
/// avatars, and ICustomizeAvatarService, for the avatar editor.
APPFramework::Assembly AvatarServices();

}  // namespace Telvo::Zuzi::QEL::Avatar
