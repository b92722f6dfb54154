#pragma once

#include "engine/ui/widgets/Selectable.h"

namespace engine::ui {

/// A value that is dragged along a track.
///
/// A subclass may add to any of the pointer's events; it calls the slider's own handling first.
class Slider : public Selectable, public PotentialDragHandler, public DragHandler {
public:
    Event<float> onValueChanged;

    float Value() const { return value; }
    /// Held within the bounds.
    void SetValue(float wanted) { Set(wanted, true); }
    void SetValueWithoutNotify(float wanted) { Set(wanted, false); }
    float MinValue() const { return minValue; }
    float MaxValue() const { return maxValue; }
    /// 0 to 1 between the bounds.
    float NormalisedValue() const;

    void OnPointerDown(PointerData& data) override;
    void OnPotentialDrag(PointerData& data) override { data.useDragThreshold = false; }
    void OnDrag(PointerData& data) override;

    BOOST_DESCRIBE_CLASS(Slider, (Selectable), (onValueChanged, SetValue), (),
                         (value, minValue, maxValue, wholeNumbers, axis, fill, handle))

protected:
    void OnJoin() override;

private:
    void Set(float wanted, bool notify);
    void ShowValue();
    void Follow(const PointerData& data, bool jump);

    float value = 0, minValue = 0, maxValue = 1;
    bool wholeNumbers = false;
    Axis axis = Axis::Horizontal;
    /// Both lie in the track; the fill ends where the handle stands.
    Ref<RectangleTransform> fill, handle;
    /// From the pointer to the handle's middle.
    float m_grip = 0;
};

}  // namespace engine::ui
