#pragma once

#include "engine/base/Event.h"
#include "engine/ui/events/Handlers.h"

// Components that raise an event for pointer input on their own object. Add handlers to these events with
// `+=`: assigning a handler with `=` removes all others.

namespace Telvo::Zuzi::QEL::UI::Protocol {

/// Data of a UI event: the object that the event is about.
struct UIEventData {
    engine::Ref<engine::SceneObject> EventGo;
};

class UIClickHandler : public engine::Component, public engine::ui::ClickHandler {
public:
    engine::Event<engine::ui::PointerData&> onClick;

    void OnPointerClick(engine::ui::PointerData& data) override { onClick.Raise(data); }

    BOOST_DESCRIBE_CLASS(UIClickHandler, (engine::Component), (onClick), (), ())
};

class UIPointerMoveHandle : public engine::Component,
                            public engine::ui::EnterHandler,
                            public engine::ui::ExitHandler {
public:
    engine::Event<engine::ui::PointerData&> OnEnter, OnExit;

    void OnPointerEnter(engine::ui::PointerData& data) override { OnEnter.Raise(data); }
    void OnPointerExit(engine::ui::PointerData& data) override { OnExit.Raise(data); }

    BOOST_DESCRIBE_CLASS(UIPointerMoveHandle, (engine::Component), (OnEnter, OnExit), (), ())
};

}  // namespace Telvo::Zuzi::QEL::UI::Protocol

namespace Telvo::Zuzi::QEL::UI {

class UIDragHandler : public engine::Component,
                      public engine::ui::BeginDragHandler,
                      public engine::ui::DragHandler,
                      public engine::ui::EndDragHandler {
public:
    engine::Event<engine::ui::PointerData&> onBeginDrag, onDrag, onEndDrag;

    void OnBeginDrag(engine::ui::PointerData& data) override { onBeginDrag.Raise(data); }
    void OnDrag(engine::ui::PointerData& data) override { onDrag.Raise(data); }
    void OnEndDrag(engine::ui::PointerData& data) override { onEndDrag.Raise(data); }

    BOOST_DESCRIBE_CLASS(UIDragHandler, (engine::Component), (onBeginDrag, onDrag, onEndDrag), (), ())
};

/// Raises `AddEventTriggerAction` for all kinds of pointer input on its object. The event's first argument
/// tells the kind.
class UIEventListener : public engine::Component,
                        public engine::ui::EnterHandler,
                        public engine::ui::ExitHandler,
                        public engine::ui::DownHandler,
                        public engine::ui::UpHandler,
                        public engine::ui::ClickHandler,
                        public engine::ui::DragHandler,
                        public engine::ui::ScrollHandler,
                        public engine::ui::MoveHandler,
                        public engine::ui::BeginDragHandler,
                        public engine::ui::EndDragHandler {
    using Kind = engine::ui::EventKind;
    using Data = engine::ui::PointerData;

public:
    engine::Event<Kind, Data&> AddEventTriggerAction;

    void AddListener(engine::Event<Kind, Data&>::Handler action) {
        AddEventTriggerAction += std::move(action);
    }
    /// Removes all listeners.
    void RemoveListener() { AddEventTriggerAction.Clear(); }

    void OnPointerEnter(Data& data) override { AddEventTriggerAction.Raise(Kind::Enter, data); }
    void OnPointerExit(Data& data) override { AddEventTriggerAction.Raise(Kind::Exit, data); }
    void OnPointerDown(Data& data) override { AddEventTriggerAction.Raise(Kind::Down, data); }
    void OnPointerUp(Data& data) override { AddEventTriggerAction.Raise(Kind::Up, data); }
    void OnPointerClick(Data& data) override { AddEventTriggerAction.Raise(Kind::Click, data); }
    void OnDrag(Data& data) override { AddEventTriggerAction.Raise(Kind::Drag, data); }
    void OnScroll(Data& data) override { AddEventTriggerAction.Raise(Kind::Scroll, data); }
    void OnPointerMove(Data& data) override { AddEventTriggerAction.Raise(Kind::Move, data); }
    void OnBeginDrag(Data& data) override { AddEventTriggerAction.Raise(Kind::BeginDrag, data); }
    void OnEndDrag(Data& data) override { AddEventTriggerAction.Raise(Kind::EndDrag, data); }
    void OnDestroyed() override { RemoveListener(); }

    BOOST_DESCRIBE_CLASS(UIEventListener, (engine::Component), (), (), ())
};

}  // namespace Telvo::Zuzi::QEL::UI
