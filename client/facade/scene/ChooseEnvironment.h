#pragma once

#include <functional>
#include <vector>

#include "client/facade/events/Events.h"

inline namespace OwnSymbols {

/// A panel that lists environments: tells which entry was tapped, by the number in its event "Env3", and when
/// the panel is to be closed, by the event "Close".
class ChooseEnvironment : public Telvo::VR::Vask::Global::Event::UI::BaseUIEvent,
                          public Telvo::APPFramework::Utility::IUIEventListener {
public:
    /// The entries; a script fills it after the start.
    std::vector<engine::Ref<engine::SceneObject>> objList;
    engine::Ref<engine::SceneObject> content, chooseItem;
    std::function<void()> onClose;
    std::function<void(int32_t)> onChooseEnvironment;

    bool OnUIEventListener(const std::string& EventType, engine::SceneObject& go) override;
    /// Nothing is chosen.
    void Reset();
    static void SetColor(engine::SceneObject& obj, engine::Colour colour);

    void OnStarted() override { objList.clear(); }

    BOOST_DESCRIBE_CLASS(ChooseEnvironment, (Telvo::VR::Vask::Global::Event::UI::BaseUIEvent),
                         (content, chooseItem), (), ())
};

}  // namespace OwnSymbols
