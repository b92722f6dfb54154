#pragma once

#include <boost/container/small_vector.hpp>

#include "engine/base/Log.h"
#include "engine/ui/events/PointerData.h"

// A component hears of pointers by implementing one or more of these interfaces:
//
//     class Bell : public engine::Component, public engine::ui::ClickHandler {
//     public:
//         void OnPointerClick(engine::ui::PointerData& data) override { Ring(); }
//     };
//
// Enter and exit go to every object between the pointer and what it was over before. All other events go to
// the nearest object upwards that handles their kind.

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
/// The pointer moved over the object.
ENGINE_UI_HANDLER(MoveHandler, PointerData, OnPointerMove)
ENGINE_UI_HANDLER(ScrollHandler, PointerData, OnScroll)
/// A press that may become a drag. Clear useDragThreshold to have it begin at the first move.
ENGINE_UI_HANDLER(PotentialDragHandler, PointerData, OnPotentialDrag)
ENGINE_UI_HANDLER(BeginDragHandler, PointerData, OnBeginDrag)
ENGINE_UI_HANDLER(DragHandler, PointerData, OnDrag)
ENGINE_UI_HANDLER(EndDragHandler, PointerData, OnEndDrag)
ENGINE_UI_HANDLER(DropHandler, PointerData, OnDrop)
/// The event system's selected object changed; see EventSystem::SetSelected.
ENGINE_UI_HANDLER(SelectHandler, EventData, OnSelect)
ENGINE_UI_HANDLER(DeselectHandler, EventData, OnDeselect)
/// Every frame while selected.
ENGINE_UI_HANDLER(UpdateSelectedHandler, EventData, OnUpdateSelected)

#undef ENGINE_UI_HANDLER

/// True when an enabled component of the object takes this kind of event.
template <typename Handler>
bool Handles(const SceneObject& object) {
    if (!object.ActiveInHierarchy()) return false;
    for (Component* component : object.Components()) {
        if (component->Enabled() && dynamic_cast<Handler*>(component)) return true;
    }
    return false;
}

/// Delivers to this object alone; true when anyone there handles it. An error that one throws is logged.
template <typename Handler, typename Data>
bool Send(SceneObject* object, Data& data) {
    if (!object || !object->ActiveInHierarchy()) return false;
    // A receiver may add or remove others.
    boost::container::small_vector<Ref<Handler>, 4> handlers;
    for (Component* component : object->Components()) {
        if (!component->Enabled()) continue;
        if (auto* handler = dynamic_cast<Handler*>(component)) handlers.emplace_back(handler);
    }
    for (const Ref<Handler>& handler : handlers) {
        if (handler) Guarded(TypeName<Handler>(), [&] { Handler::Call(*handler, data); });
    }
    return !handlers.empty();
}

/// The nearest object upwards, this one included, that would handle it. Calls nobody.
template <typename Handler>
SceneObject* FindHandler(SceneObject* object) {
    while (object && !Handles<Handler>(*object)) object = object->Parent();
    return object;
}

/// Delivers to the nearest object upwards that handles it, and answers which; none when there is none.
template <typename Handler, typename Data>
SceneObject* SendUp(SceneObject* object, Data& data) {
    SceneObject* handler = FindHandler<Handler>(object);
    if (handler) Send<Handler>(handler, data);
    return handler;
}

}  // namespace engine::ui
