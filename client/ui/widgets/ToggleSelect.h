#pragma once

#include "client/ui/events/BaseUIEvent.h"
#include "engine/ui/widgets/Toggle.h"

namespace Telvo::Zuzi::QEL::UI::Protocol {

/// A toggle with three looks: on, off, and off with a pointer over it. To notice the pointer, it needs a
/// UTriggerPointEnter and a UTriggerPointExit on objects below it, which send the events "PointEnter" and
/// "PointExit".
class ToggleSelect : public BaseUIEvent, public APPFramework::Utility::IUIEventListener {
public:
    /// The objects for the three looks: on, off, and off with a pointer over the toggle. `hover` may be null.
    engine::Ref<engine::SceneObject> selected, normal, hover;
    engine::Ref<engine::ui::Toggle> toggle;
    /// Types of the events that are sent when the toggle is switched on and off.
    std::string selectEventType, unSelectedEventType;

    void OnCreated() override;
    bool OnUIEventListener(const std::string& EventType, engine::SceneObject& go) override;
    void OnToggleChange();

    BOOST_DESCRIBE_CLASS(ToggleSelect, (BaseUIEvent),
                         (selected, normal, hover, toggle, selectEventType, unSelectedEventType), (), ())
};

}  // namespace Telvo::Zuzi::QEL::UI::Protocol
