#pragma once

#include <functional>
#include <string>

#include "client/core/Localization.h"
#include "client/ui/UIManager.h"
#include "engine/scene/Tween.h"

namespace Telvo::Zuzi::QEL::UI {

/// Shortcuts for opening views and showing toasts.
class Utils {
public:
    static void OpenWindow(const std::string& path, const UIManager::ViewCallback& callback,
                           bool absolutePath = false);
    static void Close(BaseUI& ui);
    /// Has no effect: kept for scripts that call it.
    static void ShowVRMainPanel(bool /*isOpen*/) {}

    /// Shows a toast with the text that `key` has in the client's language. `args` replace the placeholders
    /// in the text. Several toasts appear one after another.
    template <typename... Args>
    static void ShowTips(const std::string& key, const Args&... args) {
        Enqueue([=] { return engine::Format(MetaCore::Localization::Get(key), args...); });
    }
    /// Calls `callback` every `delayedTimer` seconds, for the first time after that delay. Makes `loopTimes`
    /// calls in all, or calls for ever if that is -1.
    static engine::TweenHandle InvokeRepeat(float delayedTimer, std::function<void()> callback,
                                            int32_t loopTimes);

private:
    static void Enqueue(std::function<std::string()> text);
};

}  // namespace Telvo::Zuzi::QEL::UI
