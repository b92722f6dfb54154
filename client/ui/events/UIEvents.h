#pragma once

#include "client/ui/events/BaseUIEvent.h"
#include "engine/base/Event.h"
#include "engine/scene/MessageBus.h"
#include "engine/ui/events/Handlers.h"

namespace Telvo::Zuzi::QEL::UI::Protocol {

// Components that report pointer input as named events, to their own object and to the objects above it in
// the hierarchy.

class UIClickEvent : public BaseUIEvent, public engine::ui::ClickHandler {
public:
    void OnPointerClick(engine::ui::PointerData&) override { BubbleEvent(EventType, Owner()); }
    /// Does nothing: kept for scenes that name it as the handler for clicks with a hand's ray. These clicks
    /// also arrive in OnPointerClick().
    void OnTeleporClick() {}

    BOOST_DESCRIBE_CLASS(UIClickEvent, (BaseUIEvent), (OnTeleporClick), (), ())
};

/// A button that posts itself on the topic `Register` when it's created, so that other code can attach views
/// to it.
class UIEntryButton : public UIClickEvent {
public:
    static constexpr engine::Topic<engine::Ref<UIEntryButton>> Register{"UIEntryButtonRegister"};

    /// An optional object for the code that gets this button through the topic `Register`. The button itself
    /// doesn't use it.
    engine::Ref<engine::SceneObject> root;

    void OnCreated() override { engine::MessageBus::Get().Post(Register, this); }

    BOOST_DESCRIBE_CLASS(UIEntryButton, (UIClickEvent), (root), (), ())
};

/// Reports the beginning and the end of a drag: as "StartList" and "EndList" if EventType is "List". Belongs
/// on the object that is dragged, such as a scroll view.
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

/// Reports every movement while its object is dragged. Also handles presses on the object, so that they don't
/// reach the objects above it in the hierarchy.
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
