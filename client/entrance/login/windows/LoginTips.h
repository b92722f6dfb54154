#pragma once

#include <string>
#include <vector>

#include "engine/scene/SceneObject.h"
#include "engine/scene/Tween.h"

namespace Telvo::Zuzi::QEL::Login {

/// The notes of a login window, of which one is shown at a time. Each is an object with a CanvasGroup.
class LoginTips {
public:
    /// Hides the others. One that can still be seen takes the new text.
    void Show(engine::SceneObject& tip, const std::string& text = "");
    void Hide(engine::SceneObject& tip);

private:
    struct Shown {
        engine::Ref<engine::SceneObject> tip;
        engine::TweenHandle fade;
        bool leaving = false;
    };

    void Hide(Shown& shown);

    std::vector<Shown> tipsList;
};

}  // namespace Telvo::Zuzi::QEL::Login
