#pragma once

#include <algorithm>

#include "engine/scene/Tween.h"
#include "engine/ui/widgets/Image.h"

namespace Telvo::Zuzi::QEL::BeginnerGuide {

class DoTweenExtension {
public:
    /// Fills an image from where it is to `endValue`, 0 to 1, in so many seconds. Ends with the image.
    static engine::Sequence DOFillAmount(engine::ui::Image& image, float endValue, double duration) {
        const float from = image.FillAmount(), way = std::clamp(endValue, 0.f, 1.f) - from;
        return engine::Sequence(&image).Append(engine::Tween::Over(
            duration, [=, image = &image](float part) { image->SetFillAmount(from + way * part); }));
    }
};

}  // namespace Telvo::Zuzi::QEL::BeginnerGuide
