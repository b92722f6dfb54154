#pragma once

#include <functional>

namespace outside {

/// Runs the action on the one thread of the device SDKs, after all that came before. From any thread.
void OnSdkThread(std::function<void()> action);

}  // namespace outside
