#include "client/framework/App.h"

#include "engine/device/Platform.h"

namespace Telvo::APPFramework::Utility {

int App::Platform() {
    switch (engine::GetBuildProfile()) {
        case engine::BuildProfile::Desktop:
            return WINDOWS;
        case engine::BuildProfile::Headset:
            return VR;
        default:  // BuildProfile::Phone
            return ANDROID;
    }
}

std::string App::Target() { return IsWindows() ? "Windows" : "Android"; }

std::string App::InternalTarget() { return Target(); }

}  // namespace Telvo::APPFramework::Utility
