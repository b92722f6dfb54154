#include "client/facade/scene/ChooseEnvironment.h"

#include "engine/base/Log.h"
#include "engine/base/Text.h"
#include "engine/ui/widgets/Image.h"

/// Handles the events of the panel. `go`: the entry or the button that has sent the event. Always returns
/// false, so that listeners on objects above the panel don't get the event.
bool ChooseEnvironment::OnUIEventListener(const std::string& EventType, engine::SceneObject& go) {
    if (EventType == "Close") {
        // Call a copy, because the callback may assign another function to `onClose`.
        const auto callback = onClose;
        engine::CallHook(callback);
        return false;
    }

    // The entries of the panel send "Env" and the number of their environment.
    if (EventType.find("Env") == std::string::npos) return false;
    const auto number = engine::ParseInteger<int32_t>(engine::ReplaceAll(EventType, "Env", ""));
    if (!number) return false;

    // Only the chosen entry is green, all others are white.
    Reset();
    constexpr engine::Colour Green{0, 1, 0, 1};
    SetColor(go, Green);
    const auto callback = onChooseEnvironment;
    engine::CallHook(callback, *number);
    return false;
}

void ChooseEnvironment::Reset() {
    for (const auto& entry : objList) {
        if (entry) SetColor(*entry, engine::Colour::White());
    }
}

void ChooseEnvironment::SetColor(engine::SceneObject& obj, engine::Colour colour) {
    if (const auto image = obj.GetComponent<engine::ui::Image>()) image->SetColour(colour);
}
