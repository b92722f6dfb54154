#include "client/ui/events/BaseUIEvent.h"

#include "engine/base/Log.h"

namespace Telvo::Zuzi::QEL::UI::Protocol {

void BaseUIEvent::BubbleEvent(const std::string& eventType, engine::SceneObject& go) {
    // If a listener destroys its own object, `object` becomes null and the event ends there.
    for (engine::Ref<engine::SceneObject> object = &Owner(); object;) {
        const auto listener = object->GetComponent<APPFramework::Utility::IUIEventListener>();
        bool travelsOn = true;
        if (listener) {
            const auto callListener = [&] { travelsOn = listener->OnUIEventListener(eventType, go); };
            engine::CatchAndLog(eventType + " on \"" + object->Name() + "\"", callListener);
        }
        if (!travelsOn) {
            // Log whose event has ended here.
            engine::LogInfo("{0}", go.Name());
            return;
        }
        object = object ? object->Parent() : nullptr;
    }
}

}  // namespace Telvo::Zuzi::QEL::UI::Protocol
