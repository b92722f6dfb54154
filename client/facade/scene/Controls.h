#pragma once

#include "client/facade/ScriptSingleton.h"
#include "client/facade/events/Events.h"
#include "client/player/control/GesturePanel.h"
#include "client/player/teleport/TeleportLaserAutoHide.h"
#include "client/ui/ChooseScene.h"
#include "client/ui/events/UIHandlers.h"
#include "client/ui/widgets/SliderEndDrag.h"

// Components for windows and controls. They are the client's own classes under the names that scenes use.

inline namespace OwnSymbols {

class UIEventListener : public Telvo::Zuzi::QEL::UI::UIEventListener {
    BOOST_DESCRIBE_CLASS(UIEventListener, (Telvo::Zuzi::QEL::UI::UIEventListener), (), (), ())
};

class SliderEndDrag : public Telvo::Zuzi::QEL::UI::Protocol::SliderEndDrag {
    BOOST_DESCRIBE_CLASS(SliderEndDrag, (Telvo::Zuzi::QEL::UI::Protocol::SliderEndDrag), (), (), ())
};

class UIDragEvent : public Telvo::Zuzi::QEL::UI::Protocol::UIDragEvent {
    BOOST_DESCRIBE_CLASS(UIDragEvent, (Telvo::Zuzi::QEL::UI::Protocol::UIDragEvent), (), (), ())
};

class TeleportLaserAutoHide : public Telvo::APPFramework::InputSDK::TeleportLaserAutoHide {
    BOOST_DESCRIBE_CLASS(TeleportLaserAutoHide, (Telvo::APPFramework::InputSDK::TeleportLaserAutoHide), (),
                         (), ())
};

class PlayerUI : public Telvo::VR::Vask::ScriptSingleton<PlayerUI, Telvo::Zuzi::QEL::MetaEntrance::PlayerUI> {
    BOOST_DESCRIBE_CLASS(PlayerUI, (Telvo::Zuzi::QEL::MetaEntrance::PlayerUI), (), (), ())
};

/// Passes the scene's settings on to the client's own GesturePanel on the same object. Adds that component
/// if it's missing.
class GesturePanel : public engine::Component {
public:
    float RotationFactor = 0.3f, PixelScalingFactor = 0.01f;
    engine::Ref<Telvo::Zuzi::QEL::MetaEntrance::GesturePanel> newGesturePanel;

    void OnCreated() override {
        newGesturePanel = Owner().GetOrAddComponent<Telvo::Zuzi::QEL::MetaEntrance::GesturePanel>();
        newGesturePanel->RotationFactor = RotationFactor;
        newGesturePanel->PixelScalingFactor = PixelScalingFactor;
    }

    BOOST_DESCRIBE_CLASS(GesturePanel, (engine::Component), (RotationFactor, PixelScalingFactor), (), ())
};

}  // namespace OwnSymbols
