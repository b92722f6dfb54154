#pragma once

#include "client/facade/scripts/XRBehaviour.h"
#include "client/player/rig/TeleportEventListener.h"
#include "client/ui/events/UIEvents.h"

// What pointers do, for scene scripts: to things in the world, and to buttons and areas of windows, which
// tell the scripts above them. Each is the client's own kind under the name that scenes know.

namespace Telvo::VR::Vask::Global::Event {

class TeleportEventListener : public Zuzi::QEL::MetaCore::Event::TeleportEventListener {
    using Base = Zuzi::QEL::MetaCore::Event::TeleportEventListener;
    BOOST_DESCRIBE_CLASS(TeleportEventListener, (Base), (), (), ())
};

/// Takes the messages of animations, for the script that it names.
class AnimationListener : public engine::Component {
public:
    engine::Ref<DeveloperTool::XRBehaviourOrbix> xr;

    void SendAnimationMessage(const std::string& /*message*/) {}

    BOOST_DESCRIBE_CLASS(AnimationListener, (engine::Component), (xr, SendAnimationMessage), (), ())
};

}  // namespace Telvo::VR::Vask::Global::Event

namespace Telvo::VR::Vask::Global::Event::UI {

namespace Core = Zuzi::QEL::UI::Protocol;

/// Scripts hear the events of what lies below their object.
using APPFramework::Utility::IUIEventListener;
using Core::BaseUIEvent;

struct UIEventData {
    engine::Ref<engine::SceneObject> EventGo;
};

class UIClickEvent : public Core::UIClickEvent {
    BOOST_DESCRIBE_CLASS(UIClickEvent, (Core::UIClickEvent), (), (), ())
};
class UIVRDragEvent : public Core::UIVRDragEvent {
    BOOST_DESCRIBE_CLASS(UIVRDragEvent, (Core::UIVRDragEvent), (), (), ())
};
class UTriggerPointEnter : public Core::UTriggerPointEnter {
    BOOST_DESCRIBE_CLASS(UTriggerPointEnter, (Core::UTriggerPointEnter), (), (), ())
};
class UTriggerPointExit : public Core::UTriggerPointExit {
    BOOST_DESCRIBE_CLASS(UTriggerPointExit, (Core::UTriggerPointExit), (), (), ())
};

}  // namespace Telvo::VR::Vask::Global::Event::UI
