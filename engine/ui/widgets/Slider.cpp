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
    const float t = NormalisedValue();
    const auto along = [&](Vector2 point) {
        return axis == Axis::Horizontal ? Vector2{t, point.y} : Vector2{point.x, t};
    };
    if (fill) fill->SetAnchorMax(along(fill->AnchorMax()));
    if (handle) handle->SetAnchors(along(handle->AnchorMin()), along(handle->AnchorMax()));
}

void Slider::FollowPointer(const PointerData& data, bool jump) {
    const RectangleTransform* moved = handle ? handle.Get() : fill.Get();
    const SceneObject* holder = moved ? moved->Owner().Parent() : nullptr;
    const RectangleTransform* track = holder ? RectangleTransform::Of(*holder) : nullptr;
    if (!track) return;
    const std::optional<Vector2> point = ScreenToLocal(*track, data.position, data.PressCamera());
    if (!point) return;
    const engine::Rectangle rect = track->Rect();
    const float start = axis == Axis::Horizontal ? rect.x : rect.y;
    const float length = axis == Axis::Horizontal ? rect.width : rect.height;
    const float at = axis == Axis::Horizontal ? point->x : point->y;
    if (length <= 0) return;
    if (jump) {
        // If the handle is pressed, it keeps its distance from the pointer. If the track is pressed, the
        // handle jumps to the pointer.
        m_grip = handle && ScreenPointInside(*handle, data.position, data.PressCamera())
                     ? start + NormalisedValue() * length - at
                     : 0;
    }
    SetValue(minValue + Clamp01((at + m_grip - start) / length) * (maxValue - minValue));
}

void Slider::OnPointerDown(PointerData& data) {
    Selectable::OnPointerDown(data);
    if (data.button == 0 && IsInteractable()) FollowPointer(data, true);
}

void Slider::OnDrag(PointerData& data) {
    if (data.button == 0 && IsInteractable()) FollowPointer(data, false);
}

void Slider::OnJoin() {
    Selectable::OnJoin();
    ShowValue();
}

}  // namespace engine::ui
