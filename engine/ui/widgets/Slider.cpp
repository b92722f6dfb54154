#include "engine/ui/widgets/Slider.h"

#include <algorithm>
#include <cmath>

#include "engine/render/Texture.h"
#include "engine/ui/ScreenSpace.h"

namespace engine::ui {

float Slider::NormalisedValue() const {
    return maxValue == minValue ? 0 : Clamp01((value - minValue) / (maxValue - minValue));
}

void Slider::Set(float newValue, bool notify) {
    // std::clamp() would let NaN pass, and needs its limits in ascending order.
    if (std::isnan(newValue)) return;
    newValue = std::clamp(newValue, std::min(minValue, maxValue), std::max(minValue, maxValue));
    if (wholeNumbers) newValue = std::round(newValue);
    if (newValue == value) return;
    value = newValue;
    ShowValue();
    if (notify) onValueChanged.Raise(value);
}

/// Moves the handle and the end of the fill to the current value.
void Slider::ShowValue() {
    // Anchors are positions on the track, too: from 0 at its start to 1 at its end.
    const float position = NormalisedValue();
    const auto moveToValue = [&](Vector2 anchor) {
        return axis == Axis::Horizontal ? Vector2{position, anchor.y} : Vector2{anchor.x, position};
    };
    if (fill) fill->SetAnchorMax(moveToValue(fill->AnchorMax()));
    if (handle) handle->SetAnchors(moveToValue(handle->AnchorMin()), moveToValue(handle->AnchorMax()));
}

/// Sets the value to which the pointer points on the track. `isPress`: whether the pointer was just pressed,
/// so that a drag may begin.
void Slider::SetValueFromPointer(const PointerData& data, bool isPress) {
    // The track is the parent of the handle and of the fill.
    const RectangleTransform* partOnTrack = handle ? handle.Get() : fill.Get();
    const SceneObject* parent = partOnTrack ? partOnTrack->Owner().Parent() : nullptr;
    const RectangleTransform* track = parent ? RectangleTransform::Of(*parent) : nullptr;
    if (!track) return;

    const std::optional<Vector2> point = ScreenToLocal(*track, data.position, data.PressCamera());
    if (!point) return;
    const engine::Rectangle rect = track->Rect();
    const bool isHorizontal = axis == Axis::Horizontal;
    const float trackStart = isHorizontal ? rect.x : rect.y;
    const float trackLength = isHorizontal ? rect.width : rect.height;
    const float pointerPosition = isHorizontal ? point->x : point->y;
    if (trackLength <= 0) return;

    if (isPress) {
        // If the handle is pressed, it keeps its distance from the pointer. If the track is pressed, the
        // handle jumps to the pointer.
        const bool isOnHandle = handle && ScreenPointInside(*handle, data.position, data.PressCamera());
        m_handleOffset = isOnHandle ? trackStart + NormalisedValue() * trackLength - pointerPosition : 0;
    }
    const float newPosition = Clamp01((pointerPosition + m_handleOffset - trackStart) / trackLength);
    SetValue(minValue + newPosition * (maxValue - minValue));
}

void Slider::OnPointerDown(PointerData& data) {
    Selectable::OnPointerDown(data);
    if (data.button == 0 && IsInteractable()) SetValueFromPointer(data, /*isPress=*/true);
}

void Slider::OnDrag(PointerData& data) {
    if (data.button == 0 && IsInteractable()) SetValueFromPointer(data, /*isPress=*/false);
}

void Slider::OnJoin() {
    Selectable::OnJoin();
    ShowValue();
}

}  // namespace engine::ui
