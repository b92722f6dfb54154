#pragma once

namespace Telvo::APPFramework::InputSDK {

/// This folder's component types.
void RegisterRigTypes();

}  // namespace Telvo::APPFramework::InputSDK
