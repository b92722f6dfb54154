#include "engine/ui/widgets/Slider.h"

#include <algorithm>
#include <cmath>

#include "engine/render/Texture.h"
#include "engine/ui/ScreenSpace.h"

namespace engine::ui {

float Slider::NormalisedValue() const {
    return maxValue == minValue ? 0 : Clamp01((value - minValue) / (maxValue - minValue));
}

void Slider::Set(float wanted, bool notify) {
    if (std::isnan(wanted)) return;
    wanted = std::clamp(wanted, std::min(minValue, maxValue), std::max(minValue, maxValue));
    if (wholeNumbers) wanted = std::round(wanted);
    if (wanted == value) return;
    value = wanted;
    ShowValue();
    if (notify) onValueChanged.Raise(value);
}

void Slider::ShowValue() {
    const float position = NormalisedValue();
    const auto moveToValue = [&](Vector2 anchor) {
        return axis == Axis::Horizontal ? Vector2{position, anchor.y} : Vector2{anchor.x, position};
    };
    if (fill) fill->SetAnchorMax(moveToValue(fill->AnchorMax()));
    if (handle) handle->SetAnchors(moveToValue(handle->AnchorMin()), moveToValue(handle->AnchorMax()));
}

void Slider::FollowPointer(const PointerData& data, bool isPress) {
    // The track is the parent of the handle and of the fill.
    const RectangleTransform* part = handle ? handle.Get() : fill.Get();
    const SceneObject* parent = part ? part->Owner().Parent() : nullptr;
    const RectangleTransform* track = parent ? RectangleTransform::Of(*parent) : nullptr;
    if (!track) return;

    const std::optional<Vector2> point = ScreenToLocal(*track, data.position, data.PressCamera());
    if (!point) return;
    const engine::Rectangle rect = track->Rect();
    const bool isHorizontal = axis == Axis::Horizontal;
    const float start = isHorizontal ? rect.x : rect.y;
    const float length = isHorizontal ? rect.width : rect.height;
    const float pointer = isHorizontal ? point->x : point->y;
    if (length <= 0) return;

    if (isPress) {
        // If the handle is pressed, it keeps its distance from the pointer. If the track is pressed, the
        // handle jumps to the pointer.
        const bool isOnHandle = handle && ScreenPointInside(*handle, data.position, data.PressCamera());
        m_grip = isOnHandle ? start + NormalisedValue() * length - pointer : 0;
    }
    const float position = Clamp01((pointer + m_grip - start) / length);
    SetValue(minValue + position * (maxValue - minValue));
}

void Slider::OnPointerDown(PointerData& data) {
    Selectable::OnPointerDown(data);
    if (data.button == 0 && IsInteractable()) FollowPointer(data, /*isPress=*/true);
}

void Slider::OnDrag(PointerData& data) {
    if (data.button == 0 && IsInteractable()) FollowPointer(data, /*isPress=*/false);
}

void Slider::OnJoin() {
    Selectable::OnJoin();
    ShowValue();
}

}  // namespace engine::ui
