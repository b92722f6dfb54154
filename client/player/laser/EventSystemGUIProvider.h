#pragma once

#include <vector>

#include "engine/scene/SceneObject.h"

namespace Telvo::VR {

/// A list of the canvases that lasers can hit, in the order in which they were added.
class EventSystemGUIProvider {
public:
    static void Add(engine::SceneObject& canvas) { EventGUIs.push_back(&canvas); }
    static void Remove(engine::SceneObject& canvas);
    /// Returns the list. Don't add or remove canvases while you iterate over it.
    static const std::vector<engine::SceneObject*>& GetEventGUIs() { return EventGUIs; }

private:
    static inline std::vector<engine::SceneObject*> EventGUIs;
};

/// Add this to a canvas to let lasers hit it.
class AddEventSystemGUI : public engine::Component {
public:
    void OnEnabled() override;
    void OnDisabled() override;

    BOOST_DESCRIBE_CLASS(AddEventSystemGUI, (engine::Component), (), (), ())

private:
    bool added = false;
};

}  // namespace Telvo::VR
