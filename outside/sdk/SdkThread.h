#pragma once

#include <functional>

namespace outside {

/// Runs `action` on the thread that all device SDKs share, after all earlier actions. May be called on any
/// thread.
void OnSdkThread(std::function<void()> action);

}  // namespace outside
