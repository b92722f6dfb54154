#pragma once

namespace Telvo::APPFramework::InputSDK {

/// This folder's component types.
void RegisterTeleportTypes();

}  // namespace Telvo::APPFramework::InputSDK
