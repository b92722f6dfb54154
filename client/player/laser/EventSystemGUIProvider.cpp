#include "client/player/laser/EventSystemGUIProvider.h"

#include <algorithm>

#include "engine/ui/Canvas.h"

namespace Telvo::VR {

void EventSystemGUIProvider::Remove(engine::SceneObject& canvas) {
    const auto found = std::find(EventGUIs.begin(), EventGUIs.end(), &canvas);
    if (found != EventGUIs.end()) EventGUIs.erase(found);
}

void AddEventSystemGUI::OnEnabled() {
    if (!GetComponent<engine::ui::Canvas>()) return;
    EventSystemGUIProvider::Add(Owner());
    added = true;
}

void AddEventSystemGUI::OnDisabled() {
    if (!added) return;
    added = false;
    EventSystemGUIProvider::Remove(Owner());
}

}  // namespace Telvo::VR
