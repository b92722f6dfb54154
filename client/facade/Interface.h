#pragma once

#include "client/framework/Singleton.h"
#include "client/ui/BaseUI.h"
#include "client/ui/events/UIHandlers.h"

// Classes with which scene scripts open windows and get pointer events.

namespace Telvo::VR::Vask {

/// Lets scripts open and close windows. To do so, posts the messages UIOpen and UIClose on the message bus.
class UICanvas : public Singleton2<UICanvas> {
public:
    /// Half of the canvas's width; 0 before OnStarted().
    float canvasW = 0;

    void Open(engine::SceneObject* window);
    void Close(engine::SceneObject* window);

    void OnStarted() override;

    BOOST_DESCRIBE_CLASS(UICanvas, (Singleton2<UICanvas>), (), (), ())
};

/// Calls `onClick` for each click on its object. The clicks come from the client's own UIClickHandler, which
/// is added to the object if it's missing.
class UIClickHandler : public engine::Component, public engine::ui::ClickHandler {
public:
    engine::Delegate<void(engine::ui::PointerData&)> onClick;
    engine::Ref<Zuzi::QEL::UI::Protocol::UIClickHandler> newUIClickHandler;

    /// Calls `onClick` for each click that the client's own UIClickHandler on this object receives.
    void InitNewUIClickHandler();
    void OnPointerClick(engine::ui::PointerData&) override {}

    void OnCreated() override { InitNewUIClickHandler(); }

    BOOST_DESCRIBE_CLASS(UIClickHandler, (engine::Component), (), (), ())
};

using Zuzi::QEL::UI::Protocol::UIMode;

/// Turns its object into a window: adds a BaseUI, the client's own component for windows, with the settings
/// below. Does nothing if the object has a BaseUI already.
class VaskBaseUI : public engine::Component {
public:
    using VRUILocationType = Zuzi::QEL::UI::Protocol::VRUILocationType;

    bool playerCanMove = true, hasModel = true;
    UIMode uiMode = UIMode::Panel;
    engine::Event<> onOutsideClick;
    VRUILocationType VRUiLocationType = VRUILocationType::Location2Dof;
    bool isSocketPanel = false;
    /// Used only if `uiMode` is UIMode::Window.
    Zuzi::QEL::UI::Protocol::WindowConf windowConf;

    void OnCreated() override;

    BOOST_DESCRIBE_CLASS(VaskBaseUI, (engine::Component),
                         (playerCanMove, hasModel, uiMode, onOutsideClick, VRUiLocationType, isSocketPanel,
                          windowConf),
                         (), ())
};

class UIDragHandler : public Zuzi::QEL::UI::UIDragHandler {
    BOOST_DESCRIBE_CLASS(UIDragHandler, (Zuzi::QEL::UI::UIDragHandler), (), (), ())
};
class UIPointerMoveHandle : public Zuzi::QEL::UI::Protocol::UIPointerMoveHandle {
    BOOST_DESCRIBE_CLASS(UIPointerMoveHandle, (Zuzi::QEL::UI::Protocol::UIPointerMoveHandle), (), (), ())
};

}  // namespace Telvo::VR::Vask
