#pragma once

#include "client/ui/events/BaseUIEvent.h"
#include "engine/base/Event.h"
#include "engine/scene/MessageBus.h"
#include "engine/ui/events/Handlers.h"

namespace Telvo::Zuzi::QEL::UI::Protocol {

// What the pointer does, as named events for the views above.

class UIClickEvent : public BaseUIEvent, public engine::ui::ClickHandler {
public:
    void OnPointerClick(engine::ui::PointerData&) override { BubbleEvent(EventType, Owner()); }
    /// A ray from a hand ends here; the click itself comes as any other.
    void OnTeleporClick() {}

    BOOST_DESCRIBE_CLASS(UIClickEvent, (BaseUIEvent), (OnTeleporClick), (), ())
};

/// A button that makes itself known, so that others can hang their views on it.
class UIEntryButton : public UIClickEvent {
public:
    static constexpr engine::Topic<engine::Ref<UIEntryButton>> Register{"UIEntryButtonRegister"};

    /// For whoever listens.
    engine::Ref<engine::SceneObject> root;

    void OnCreated() override { engine::MessageBus::Get().Post(Register, this); }

    BOOST_DESCRIBE_CLASS(UIEntryButton, (UIClickEvent), (root), (), ())
};

/// "StartList" and "EndList" for the type "List". Stands beside what is dragged, such as a scroll view.
class UIDragEvent : public BaseUIEvent,
                    public engine::ui::BeginDragHandler,
                    public engine::ui::EndDragHandler {
public:
    void OnBeginDrag(engine::ui::PointerData&) override { BubbleEvent("Start" + EventType, Owner()); }
    void OnEndDrag(engine::ui::PointerData&) override { BubbleEvent("End" + EventType, Owner()); }

    BOOST_DESCRIBE_CLASS(UIDragEvent, (BaseUIEvent), (), (), ())
};

class UTriggerPointEnter : public BaseUIEvent, public engine::ui::EnterHandler {
public:
    void OnPointerEnter(engine::ui::PointerData&) override { BubbleEvent(EventType, Owner()); }

    BOOST_DESCRIBE_CLASS(UTriggerPointEnter, (BaseUIEvent), (), (), ())
};

class UTriggerPointExit : public BaseUIEvent, public engine::ui::ExitHandler {
public:
    void OnPointerExit(engine::ui::PointerData&) override { BubbleEvent(EventType, Owner()); }

    BOOST_DESCRIBE_CLASS(UTriggerPointExit, (BaseUIEvent), (), (), ())
};

/// Presses stop at its object.
class UIVRDragEvent : public BaseUIEvent,
                      public engine::ui::DownHandler,
                      public engine::ui::UpHandler,
                      public engine::ui::BeginDragHandler,
                      public engine::ui::DragHandler,
                      public engine::ui::EndDragHandler {
public:
    engine::Event<engine::ui::PointerData&> onBeginDrag, onDrag, onEndDrag;

    void OnPointerDown(engine::ui::PointerData&) override {}
    void OnPointerUp(engine::ui::PointerData&) override {}
    void OnBeginDrag(engine::ui::PointerData& data) override { onBeginDrag.Raise(data); }
    void OnDrag(engine::ui::PointerData& data) override {
        BubbleEvent(EventType, Owner());
        onDrag.Raise(data);
    }
    void OnEndDrag(engine::ui::PointerData& data) override { onEndDrag.Raise(data); }

    BOOST_DESCRIBE_CLASS(UIVRDragEvent, (BaseUIEvent), (onBeginDrag, onDrag, onEndDrag), (), ())
};

}  // namespace Telvo::Zuzi::QEL::UI::Protocol
