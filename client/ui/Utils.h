#pragma once

#include <functional>
#include <string>

#include "client/core/Localization.h"
#include "client/ui/UIManager.h"
#include "engine/scene/Tween.h"

namespace Telvo::Zuzi::QEL::UI {

/// Short ways to views and tips.
class Utils {
public:
    static void OpenWindow(const std::string& path, const UIManager::ViewCallback& callback,
                           bool absolutePath = false);
    static void Close(BaseUI& ui);
    /// Has no effect: kept for scripts that call it.
    static void ShowVRMainPanel(bool /*isOpen*/) {}

    /// A toast with the text of this key in the client's language, filled with `args`. Several come one after
    /// the other.
    template <typename... Args>
    static void ShowTips(const std::string& key, const Args&... args) {
        Enqueue([=] { return engine::Format(MetaCore::Localization::Get(key), args...); });
    }
    /// Every so many seconds, the first time after as many; -1 goes on for ever.
    static engine::TweenHandle InvokeRepeat(float delayedTimer, std::function<void()> callback,
                                            int32_t loopTimes);

private:
    static void Enqueue(std::function<std::string()> text);
};

}  // namespace Telvo::Zuzi::QEL::UI
