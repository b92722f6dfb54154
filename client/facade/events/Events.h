#pragma once

#include "client/facade/scripts/XRBehaviour.h"
#include "client/player/rig/TeleportEventListener.h"
#include "client/ui/events/UIEvents.h"

// Components that report pointer events to scene scripts. They belong on objects in the world or on controls
// in windows. Events on a control go to the scripts on its parent objects. Most classes here only give
// classes of the client the names that scenes use.

namespace Telvo::VR::Vask::Global::Event {

class TeleportEventListener : public Zuzi::QEL::MetaCore::Event::TeleportEventListener {
    using Base = Zuzi::QEL::MetaCore::Event::TeleportEventListener;
    BOOST_DESCRIBE_CLASS(TeleportEventListener, (Base), (), (), ())
};

/// Exists so that animation events in scenes can call SendAnimationMessage(). The messages are ignored. `xr`
/// is the script for which they are meant.
class AnimationListener : public engine::Component {
public:
    engine::Ref<DeveloperTool::XRBehaviourOrbix> xr;

    void SendAnimationMessage(const std::string& /*message*/) {}

    BOOST_DESCRIBE_CLASS(AnimationListener, (engine::Component), (xr, SendAnimationMessage), (), ())
};

}  // namespace Telvo::VR::Vask::Global::Event

namespace Telvo::VR::Vask::Global::Event::UI {

namespace Core = Zuzi::QEL::UI::Protocol;

/// Interface for scripts that handle the UI events of all objects below their own object.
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
