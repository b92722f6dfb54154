#pragma once

#include <algorithm>

#include "engine/scene/Tween.h"
#include "engine/ui/widgets/Image.h"

namespace Telvo::Zuzi::QEL::BeginnerGuide {

class DoTweenExtension {
public:
    /// Returns a tween that changes the image's fill amount from its current value to `endValue`, between 0
    /// and 1, in `duration` seconds. If the image is destroyed, the tween ends.
    static engine::Sequence DOFillAmount(engine::ui::Image& image, float endValue, double duration) {
        const float start = image.FillAmount();
        const float change = std::clamp(endValue, 0.f, 1.f) - start;
        const auto setProgress = [start, change, image = &image](float progress) {
            image->SetFillAmount(start + change * progress);
        };
        return engine::Sequence(&image).Append(engine::Tween::Animate(duration, setProgress));
    }
};

}  // namespace Telvo::Zuzi::QEL::BeginnerGuide
