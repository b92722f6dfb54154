#pragma once

namespace Telvo::APPFramework::InputSDK {

/// Registers this folder's components, such as MoveTeleport, so that scenes and templates can refer to them
/// by name.
void RegisterTeleportTypes();

}  // namespace Telvo::APPFramework::InputSDK
