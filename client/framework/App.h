#pragma once

#include <string>

#include "client/framework/Singleton.h"

namespace Telvo::APPFramework::Utility {

/// Runs tasks that must not end when the scene changes: `App::Instance()->StartTask(...)`. The static
/// functions tell whether this is the client for phones, desktops or headsets.
class App : public VR::SingletonDontDestroy<App> {
public:
    enum Type { VR = 1, ANDROID = 2, IOS = 3, WINDOWS = 4, OSX = 5 };

    // All functions below depend on the setting `profile`, not on the real platform. Platform() returns
    // WINDOWS, VR or ANDROID.
    static int Platform();
    /// Returns the platform's folder in the web addresses of content packages: "Windows" or "Android".
    static std::string Target();
    /// Returns the platform's name as it's sent to the back end.
    static std::string InternalTarget();
    static bool IsPico() { return false; }
    static bool IsOrbixEditor() { return false; }
    static bool IsVR() { return Platform() == VR; }
    static bool IsAndroid() { return Platform() == ANDROID || Platform() == VR; }
    static bool IsIOS() { return false; }
    static bool IsWindows() { return Platform() == WINDOWS; }
    static bool IsOSX() { return false; }
    static bool IsStandalone() { return IsWindows(); }
    static bool IsPC() { return IsWindows(); }
    static bool IsMobile() { return Platform() == ANDROID; }
    static bool IsEditor() { return false; }
};

}  // namespace Telvo::APPFramework::Utility
