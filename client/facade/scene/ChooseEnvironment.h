#pragma once

#include <functional>
#include <vector>

#include "client/facade/events/Events.h"

inline namespace OwnSymbols {

/// A panel in which the user chooses an environment. The UI event "Env3" calls `onChooseEnvironment` with 3,
/// and the event "Close" calls `onClose`.
class ChooseEnvironment : public Telvo::VR::Vask::Global::Event::UI::BaseUIEvent,
                          public Telvo::APPFramework::Utility::IUIEventListener {
public:
    /// The environments in the panel's list. Scripts have to add them after OnStarted(), which clears the
    /// list.
    std::vector<engine::Ref<engine::SceneObject>> objList;
    engine::Ref<engine::SceneObject> content, chooseItem;
    std::function<void()> onClose;
    std::function<void(int32_t)> onChooseEnvironment;

    bool OnUIEventListener(const std::string& EventType, engine::SceneObject& go) override;
    /// Shows all entries as not selected.
    void Reset();
    static void SetColor(engine::SceneObject& obj, engine::Colour colour);

    void OnStarted() override { objList.clear(); }

    BOOST_DESCRIBE_CLASS(ChooseEnvironment, (Telvo::VR::Vask::Global::Event::UI::BaseUIEvent),
                         (content, chooseItem), (), ())
};

}  // namespace OwnSymbols
