#pragma once

#include "client/framework/ServiceManager.h"

namespace Telvo::Zuzi::QEL::SCSceneLoader {

/// Registers the component types of scenes, such as SCLauncher and PrefabHandler.
void RegisterSceneTypes();

APPFramework::Assembly SceneServices();

}  // namespace Telvo::Zuzi::QEL::SCSceneLoader
