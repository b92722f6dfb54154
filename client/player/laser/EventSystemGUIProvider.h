#pragma once

#include <vector>

#include "engine/scene/SceneObject.h"

namespace Telvo::VR {

/// The canvases that lasers can touch, in the order in which they came.
class EventSystemGUIProvider {
public:
    static void Add(engine::SceneObject& canvas) { EventGUIs.push_back(&canvas); }
    static void Remove(engine::SceneObject& canvas);
    /// Good until one comes or goes.
    static const std::vector<engine::SceneObject*>& GetEventGUIs() { return EventGUIs; }

private:
    static inline std::vector<engine::SceneObject*> EventGUIs;
};

/// Lets lasers touch the canvas on its object.
class AddEventSystemGUI : public engine::Component {
public:
    void OnEnabled() override;
    void OnDisabled() override;

    BOOST_DESCRIBE_CLASS(AddEventSystemGUI, (engine::Component), (), (), ())

private:
    bool added = false;
};

}  // namespace Telvo::VR
