#pragma once

#include "client/ui/events/BaseUIEvent.h"
#include "engine/ui/widgets/Toggle.h"

namespace Telvo::Zuzi::QEL::UI::Protocol {

/// A toggle with three looks: on, off, and off with a pointer over it. It hears of the pointer by the events
/// "PointEnter" and "PointExit", which a UTriggerPointEnter and a UTriggerPointExit below send it.
class ToggleSelect : public BaseUIEvent, public APPFramework::Utility::IUIEventListener {
public:
    /// The looks; `hover` may be missing.
    engine::Ref<engine::SceneObject> selected, normal, hover;
    engine::Ref<engine::ui::Toggle> toggle;
    /// Sent when it goes on and off.
    std::string selectEventType, unSelectedEventType;

    void OnCreated() override;
    bool OnUIEventListener(const std::string& EventType, engine::SceneObject& go) override;
    void OnToggleChange();

    BOOST_DESCRIBE_CLASS(ToggleSelect, (BaseUIEvent),
                         (selected, normal, hover, toggle, selectEventType, unSelectedEventType), (), ())
};

}  // namespace Telvo::Zuzi::QEL::UI::Protocol
