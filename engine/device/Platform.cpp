#include "engine/device/Platform.h"

#include <atomic>

#include "engine/base/Errors.h"
#include "engine/base/Settings.h"

namespace engine {

namespace {
std::atomic<HostPlatform> g_host{HostPlatform::Linux};
}

BuildProfile GetBuildProfile() {
    const std::string& profile = Settings::Get().profile;
    if (profile == "phone") return BuildProfile::Phone;
    if (profile == "desktop") return BuildProfile::Desktop;
    if (profile == "headset") return BuildProfile::Headset;
    throw InvalidArgumentError("\"" + profile + "\" is no build profile: phone, desktop or headset");
}

HostPlatform GetHostPlatform() { return g_host; }
void SetHostPlatform(HostPlatform platform) { g_host = platform; }

}  // namespace engine
