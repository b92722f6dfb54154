#pragma once

#include "engine/ui/RectangleTransform.h"

namespace Hotfix {

/// Puts a panel's card to the screen's left side, or to its usual place at the right one. For the menu, which
/// says it in each frame.
inline void StandLeft(engine::SceneObject& card, bool left) {
    constexpr float Margin = 32;
    engine::RectangleTransform& place = *engine::RectangleTransform::Of(card);
    const float screen = engine::RectangleTransform::Of(*card.Parent())->Rect().width;
    const float x = left ? Margin + place.Rect().width - screen : -Margin;
    if (place.AnchoredPosition().x != x) place.SetAnchoredPosition({x, place.AnchoredPosition().y});
}

}  // namespace Hotfix
