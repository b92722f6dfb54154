#pragma once

#include <string>

#include "client/framework/Singleton.h"

namespace Telvo::APPFramework::Utility {

/// Lives as long as the application: the host of tasks that belong to no scene component, and the answer to
/// what this build is. `App::Instance()->StartTask(...)` runs a task that outlives scenes.
class App : public VR::SingletonDontDestroy<App> {
public:
    enum Type { VR = 1, ANDROID = 2, IOS = 3, WINDOWS = 4, OSX = 5 };

    // Facts of the build profile (the setting `profile`).
    static int Platform();
    /// The platform's folder in content paths.
    static std::string Target();
    /// The platform's name as services hear it.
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
