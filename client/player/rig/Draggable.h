#pragma once

#include "engine/ui/events/Handlers.h"

namespace Telvo::VR {

/// Makes its object draggable: the object receives drag events when a pointer presses it and moves. This
/// component ignores the events; other components on the object handle them.
class Draggable : public engine::Component, public engine::ui::DragHandler {
public:
    void OnDrag(engine::ui::PointerData&) override {}

    BOOST_DESCRIBE_CLASS(Draggable, (engine::Component), (), (), ())
};

}  // namespace Telvo::VR
