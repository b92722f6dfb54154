#pragma once

#include <boost/container/small_vector.hpp>

#include "engine/base/Log.h"
#include "engine/ui/events/PointerData.h"

// Implement one or more of these interfaces in a component to receive pointer events:
//
//     class Bell : public engine::Component, public engine::ui::ClickHandler {
//     public:
//         void OnPointerClick(engine::ui::PointerData& data) override { Ring(); }
//     };
//
// Enter and Exit are sent to the object under the pointer and to all its parents. Down, Move, Scroll and Drop
// are sent only to the nearest object that handles them, searching upwards from the object under the pointer.
//
// Up and Click are sent to the object that got Down; if none did, to the nearest one that handles Click. So
// an object that handles only Up gets nothing. All drag events are sent to the nearest object that handles
// Drag.

namespace engine::ui {

#define ENGINE_UI_HANDLER(Name, Data, Method)                                 \
    struct Name {                                                             \
        virtual ~Name() = default;                                            \
        virtual void Method(Data& data) = 0;                                  \
        static void Call(Name& handler, Data& data) { handler.Method(data); } \
    };

ENGINE_UI_HANDLER(EnterHandler, PointerData, OnPointerEnter)
ENGINE_UI_HANDLER(ExitHandler, PointerData, OnPointerExit)
ENGINE_UI_HANDLER(DownHandler, PointerData, OnPointerDown)
ENGINE_UI_HANDLER(UpHandler, PointerData, OnPointerUp)
ENGINE_UI_HANDLER(ClickHandler, PointerData, OnPointerClick)
/// Sent when the pointer moves over the object.
ENGINE_UI_HANDLER(MoveHandler, PointerData, OnPointerMove)
ENGINE_UI_HANDLER(ScrollHandler, PointerData, OnScroll)
/// Sent on a press that may become a drag. A handler can set PointerData::useDragThreshold to false, so that
/// the drag starts with the first movement.
ENGINE_UI_HANDLER(PotentialDragHandler, PointerData, OnPotentialDrag)
ENGINE_UI_HANDLER(BeginDragHandler, PointerData, OnBeginDrag)
ENGINE_UI_HANDLER(DragHandler, PointerData, OnDrag)
ENGINE_UI_HANDLER(EndDragHandler, PointerData, OnEndDrag)
ENGINE_UI_HANDLER(DropHandler, PointerData, OnDrop)
/// Sent when the object is selected; see EventSystem::SetSelected().
ENGINE_UI_HANDLER(SelectHandler, EventData, OnSelect)
/// Sent when the object is no longer selected.
ENGINE_UI_HANDLER(DeselectHandler, EventData, OnDeselect)
/// Sent in every frame while the object is selected.
ENGINE_UI_HANDLER(UpdateSelectedHandler, EventData, OnUpdateSelected)

#undef ENGINE_UI_HANDLER

/// Returns whether an enabled component of the object implements this handler.
template <typename Handler>
bool Handles(const SceneObject& object) {
    if (!object.ActiveInHierarchy()) return false;
    for (Component* component : object.Components()) {
        if (component->Enabled() && dynamic_cast<Handler*>(component)) return true;
    }
    return false;
}

/// Sends an event to this object only. Returns whether any component there handles it. If a handler throws,
/// the error is logged.
template <typename Handler, typename Data>
bool Send(SceneObject* object, Data& data) {
    if (!object || !object->ActiveInHierarchy()) return false;
    // Copy the list first, since a handler may add or remove components.
    boost::container::small_vector<Ref<Handler>, 4> handlers;
    for (Component* component : object->Components()) {
        if (!component->Enabled()) continue;
        if (auto* handler = dynamic_cast<Handler*>(component)) handlers.emplace_back(handler);
    }
    for (const Ref<Handler>& handler : handlers) {
        if (handler) CatchAndLog(TypeName<Handler>(), [&] { Handler::Call(*handler, data); });
    }
    return !handlers.empty();
}

/// Returns the nearest object that handles this event: `object` itself, or one above it. Null if there is
/// none. Doesn't send anything.
template <typename Handler>
SceneObject* FindHandler(SceneObject* object) {
    while (object && !Handles<Handler>(*object)) object = object->Parent();
    return object;
}

/// Sends an event to the nearest object that handles it: `object` itself, or one above it. Returns the object
/// that got the event; null if there is none.
template <typename Handler, typename Data>
SceneObject* Bubble(SceneObject* object, Data& data) {
    SceneObject* handler = FindHandler<Handler>(object);
    if (handler) Send<Handler>(handler, data);
    return handler;
}

}  // namespace engine::ui
