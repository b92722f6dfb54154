#pragma once

#include <functional>
#include <memory>
#include <string>

#include "client/entrance/login/ILoginService.h"
#include "engine/scene/SceneObject.h"
#include "engine/scene/Tween.h"
#include "engine/ui/CanvasPart.h"

namespace Telvo::Zuzi::QEL::Login {

/// Functions that login services and login windows share.
class Utils {
public:
    /// Returns the login service; null if none is registered.
    static std::shared_ptr<ILoginService> Service();

    /// Fades the group from its current opacity to `alpha`.
    static engine::TweenHandle Fade(engine::ui::CanvasGroup& group, float alpha, double seconds,
                                    std::function<void()> onComplete = nullptr);

    /// Creates a login window from a template, for example "UI/LoginWindow". The caller owns the window. If
    /// there is no such template, logs an error and returns null.
    static engine::SceneObject* MakeWindow(const std::string& name);
    /// Closes a window that is open in VaskUI or UIManager, and destroys it. Does nothing if it's null.
    static void CloseWindow(engine::SceneObject* window);
};

}  // namespace Telvo::Zuzi::QEL::Login
