#pragma once

#include "client/framework/ServiceManager.h"

namespace Telvo::Zuzi::QEL::SCSceneLoader {

/// The component types of this folder.
void RegisterSceneTypes();

APPFramework::Assembly SceneServices();

}  // namespace Telvo::Zuzi::QEL::SCSceneLoader
