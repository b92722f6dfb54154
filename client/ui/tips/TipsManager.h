#pragma once

#include <functional>
#include <string>

#include "engine/base/Delegate.h"
#include "engine/scene/SceneObject.h"

namespace Telvo::Zuzi::QEL::UI {

/// Shows messages to users with a headset, and opens views whose template the caller names. For toasts, see
/// Tips.
class TipsManager {
public:
    /// Can be called on any thread. All other functions are for the main thread only.
    static TipsManager& Instance();

    /// Shows a message in a headset until the user closes it.
    void ShowVRTips(const std::string& message);
    /// Shows nothing: kept for scripts that call it.
    void ShowVRTips(engine::SceneObject* obj, float time);
    /// Opens the view with the catalog key "mobile/" + `assetsPath`, and calls `extraAction` with its object.
    /// The caller has to destroy the object: `isAutoDestroy` has no effect.
    void ShowCustomTips(const std::string& assetsPath, bool isAutoDestroy,
                        const engine::Delegate<void(engine::SceneObject&)>& extraAction = {});
    /// Calls `action` after `delay` seconds, rounded down to whole milliseconds.
    static void DelayInvoke(float delay, std::function<void()> action);
};

}  // namespace Telvo::Zuzi::QEL::UI
