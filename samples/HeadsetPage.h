#pragma once

#include "client/player/gestures/TouchPadEvent.h"
#include "engine/ui/widgets/Label.h"

/// The scene "Gallery" as a headset shows it: puts the widgets before the user, and writes down each stroke
/// over a touchpad.
class HeadsetPage : public engine::Component {
public:
    /// Opened with the page.
    engine::Ref<engine::SceneObject> view;
    engine::Ref<Telvo::APPFramework::InputSDK::TouchPadEvent> touchpads;
    engine::Ref<engine::ui::Label> stroke;
    /// Gets cubes for what has no shape.
    engine::Ref<engine::SceneObject> things;

    void OnStarted() override;

    BOOST_DESCRIBE_CLASS(HeadsetPage, (engine::Component), (view, touchpads, stroke, things), (), ())

private:
    void Name(Teleport::GazeType hand, Telvo::APPFramework::InputSDK::TouchPadEvent::SkimDirection direction);
};
