#pragma once

#include "client/player/gestures/TouchPadEvent.h"
#include "engine/ui/widgets/Label.h"

/// The page in the headset's version of the scene "Gallery". Opens a view with sample widgets in front of the
/// user, and shows the direction of each stroke on a touchpad.
class HeadsetPage : public engine::Component {
public:
    /// The view with the sample widgets.
    engine::Ref<engine::SceneObject> view;
    engine::Ref<Telvo::APPFramework::InputSDK::TouchPadEvent> touchpads;
    engine::Ref<engine::ui::Label> stroke;
    /// Parent of a shelf and of the boxes on it, which the user can grab. OnStarted() gives each renderer
    /// without a mesh a cube.
    engine::Ref<engine::SceneObject> things;

    void OnStarted() override;

    BOOST_DESCRIBE_CLASS(HeadsetPage, (engine::Component), (view, touchpads, stroke, things), (), ())

private:
    void ShowStroke(Teleport::GazeType hand,
                    Telvo::APPFramework::InputSDK::TouchPadEvent::SkimDirection direction);
};
