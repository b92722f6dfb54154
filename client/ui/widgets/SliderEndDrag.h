#pragma once

#include "engine/ui/widgets/Slider.h"

namespace Telvo::Zuzi::QEL::UI::Protocol {

/// A slider with additional events for presses, drags, and pointers that enter or leave it. The events for
/// presses and drags pass the slider's current value.
class SliderEndDrag : public engine::ui::Slider,
                      public engine::ui::BeginDragHandler,
                      public engine::ui::EndDragHandler {
    using Data = engine::ui::PointerData;

public:
    using SliderEndDragEvent = engine::Event<float>;
    using SliderStartDragEvent = engine::Event<float>;
    using SliderPointerDownEvent = engine::Event<float>;
    using SliderPointerUpEvent = engine::Event<float>;
    using SliderPointerEnterEvent = engine::Event<>;
    using SliderPointerExitEvent = engine::Event<>;

    SliderEndDragEvent sliderEndDragEvent;
    SliderStartDragEvent sliderStartDragEvent;
    SliderPointerDownEvent sliderPointerDownEvent;
    SliderPointerUpEvent sliderPointerUpEvent;
    SliderPointerEnterEvent sliderPointerEnterEvent;
    SliderPointerExitEvent sliderPointerExitEvent;

    void OnPointerDown(Data& data) override {
        Slider::OnPointerDown(data);
        sliderPointerDownEvent.Raise(Value());
    }
    void OnPointerUp(Data& data) override {
        Slider::OnPointerUp(data);
        sliderPointerUpEvent.Raise(Value());
    }
    void OnPointerEnter(Data& data) override {
        Slider::OnPointerEnter(data);
        sliderPointerEnterEvent.Raise();
    }
    void OnPointerExit(Data& data) override {
        Slider::OnPointerExit(data);
        sliderPointerExitEvent.Raise();
    }
    void OnBeginDrag(Data&) override { sliderStartDragEvent.Raise(Value()); }
    void OnEndDrag(Data&) override { sliderEndDragEvent.Raise(Value()); }

    BOOST_DESCRIBE_CLASS(SliderEndDrag, (engine::ui::Slider),
                         (sliderEndDragEvent, sliderStartDragEvent, sliderPointerDownEvent,
                          sliderPointerUpEvent, sliderPointerEnterEvent, sliderPointerExitEvent),
                         (), ())
};

}  // namespace Telvo::Zuzi::QEL::UI::Protocol
