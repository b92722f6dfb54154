#pragma once

#include "client/facade/OwnInstance.h"
#include "client/facade/events/Events.h"
#include "client/player/control/GesturePanel.h"
#include "client/player/teleport/TeleportLaserAutoHide.h"
#include "client/ui/ChooseScene.h"
#include "client/ui/events/UIHandlers.h"
#include "client/ui/widgets/SliderEndDrag.h"

// What scenes put on windows and controls. The client's own kinds do the work; scenes know them by these
// names.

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

class PlayerUI : public Telvo::VR::Vask::OwnInstance<PlayerUI, Telvo::Zuzi::QEL::MetaEntrance::PlayerUI> {
    BOOST_DESCRIBE_CLASS(PlayerUI, (Telvo::Zuzi::QEL::MetaEntrance::PlayerUI), (), (), ())
};

/// Gives the gesture panel of its object, which it may have to add, a scene's settings.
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
