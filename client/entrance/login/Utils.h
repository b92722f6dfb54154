#pragma once

#include <functional>
#include <memory>
#include <string>

#include "client/entrance/login/ILoginService.h"
#include "engine/scene/SceneObject.h"
#include "engine/scene/Tween.h"
#include "engine/ui/CanvasPart.h"

namespace Telvo::Zuzi::QEL::Login {

/// What providers and login windows have in common.
class Utils {
public:
    /// None while nobody provides it.
    static std::shared_ptr<ILoginService> Service();

    /// From the opacity that the group has.
    static engine::TweenHandle Fade(engine::ui::CanvasGroup& group, float alpha, double seconds,
                                    std::function<void()> onComplete = nullptr);

    /// A login window by its name, "UI/LoginWindow"; none, with a log line, when it isn't there. It belongs
    /// to whoever asked.
    static engine::SceneObject* MakeWindow(const std::string& name);
    /// Closes it where it was opened, and ends it. None is no mistake.
    static void CloseWindow(engine::SceneObject* window);
};

}  // namespace Telvo::Zuzi::QEL::Login
