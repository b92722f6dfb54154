#pragma once

#include "engine/ui/events/Handlers.h"

namespace Telvo::VR {

/// Makes its object the one that is dragged when a press on it moves. What the drag does is up to others.
class Draggable : public engine::Component, public engine::ui::DragHandler {
public:
    void OnDrag(engine::ui::PointerData&) override {}

    BOOST_DESCRIBE_CLASS(Draggable, (engine::Component), (), (), ())
};

}  // namespace Telvo::VR
