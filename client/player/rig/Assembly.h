#pragma once

namespace Telvo::APPFramework::InputSDK {

/// Registers the components of this folder and of `gestures/` and `laser/`, so that scenes and templates can
/// refer to them by name.
void RegisterRigTypes();

}  // namespace Telvo::APPFramework::InputSDK
