#pragma once

#include <functional>
#include <string>

#include "engine/base/Delegate.h"
#include "engine/scene/SceneObject.h"

namespace Telvo::Zuzi::QEL::UI {

/// Tips other than toasts.
class TipsManager {
public:
    /// From any thread; all else is for the main one.
    static TipsManager& Instance();

    /// In a headset: a message that stays until the user closes it.
    void ShowVRTips(const std::string& message);
    /// Shows nothing: kept for scripts that call it.
    void ShowVRTips(engine::SceneObject* obj, float time);
    /// A view of its own, by its path below the shipped assets. Whoever shows it takes it away.
    void ShowCustomTips(const std::string& assetsPath, bool isAutoDestroy,
                        const engine::Delegate<void(engine::SceneObject&)>& extraAction = {});
    /// Counts whole milliseconds.
    static void DelayInvoke(float delay, std::function<void()> action);
};

}  // namespace Telvo::Zuzi::QEL::UI
