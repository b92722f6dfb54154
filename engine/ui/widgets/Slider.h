#pragma once

#include "engine/ui/widgets/Selectable.h"

namespace engine::ui {

/// A control for a number, which the user drags along a track.
///
/// Subclasses can override the pointer handlers, but must call the base class first.
class Slider : public Selectable, public PotentialDragHandler, public DragHandler {
public:
    Event<float> onValueChanged;

    float Value() const { return value; }
    /// Sets the value, limited to the range from MinValue() to MaxValue().
    void SetValue(float newValue) { Set(newValue, /*notify=*/true); }
    void SetValueWithoutNotify(float newValue) { Set(newValue, /*notify=*/false); }
    float MinValue() const { return minValue; }
    float MaxValue() const { return maxValue; }
    /// Returns the position of the value in its range: 0 for MinValue(), 1 for MaxValue().
    float NormalisedValue() const;

    void OnPointerDown(PointerData& data) override;
    void OnPotentialDrag(PointerData& data) override { data.useDragThreshold = false; }
    void OnDrag(PointerData& data) override;

    BOOST_DESCRIBE_CLASS(Slider, (Selectable), (onValueChanged, SetValue), (),
                         (value, minValue, maxValue, wholeNumbers, axis, fill, handle))

protected:
    void OnJoin() override;

private:
    void Set(float newValue, bool notify);
    void ShowValue();
    void SetValueFromPointer(const PointerData& data, bool isPress);

    float value = 0, minValue = 0, maxValue = 1;
    bool wholeNumbers = false;
    Axis axis = Axis::Horizontal;
    /// `handle` stands at the current value, and `fill` ends there. Both are children of the track.
    Ref<RectangleTransform> fill, handle;
    /// Distance from the pointer to the middle of the handle, which stays the same during a drag.
    float m_handleOffset = 0;
};

}  // namespace engine::ui
