#include "client/facade/scene/ChooseEnvironment.h"

#include "engine/base/Log.h"
#include "engine/base/Text.h"
#include "engine/ui/widgets/Image.h"

bool ChooseEnvironment::OnUIEventListener(const std::string& EventType, engine::SceneObject& go) {
    if (EventType == "Close") {
        // Call a copy, because the callback may assign another function to `onClose`.
        const auto tell = onClose;
        engine::CallHook(tell);
        return false;
    }
    if (EventType.find("Env") == std::string::npos) return false;
    const auto number = engine::ParseInteger<int32_t>(engine::ReplaceAll(EventType, "Env", ""));
    if (!number) return false;
    Reset();
    SetColor(go, {0, 1, 0, 1});
    const auto tell = onChooseEnvironment;
    engine::CallHook(tell, *number);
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
