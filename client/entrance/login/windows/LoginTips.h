#pragma once

#include <string>
#include <vector>

#include "engine/scene/SceneObject.h"
#include "engine/scene/Tween.h"

namespace Telvo::Zuzi::QEL::Login {

/// Shows and hides the tips of a login window, one at a time. Each tip is an object with a CanvasGroup.
class LoginTips {
public:
    /// Fades in the tip and hides all others. Sets the tip's text if `text` isn't empty, even if the tip was
    /// visible already.
    void Show(engine::SceneObject& tip, const std::string& text = "");
    void Hide(engine::SceneObject& tip);

private:
    struct Shown {
        engine::Ref<engine::SceneObject> tip;
        engine::TweenHandle fade;
        /// Whether the tip is fading out, or has already disappeared.
        bool isHidden = false;
    };

    void Hide(Shown& shown);

    /// The tips that have been shown.
    std::vector<Shown> m_tips;
};

}  // namespace Telvo::Zuzi::QEL::Login
