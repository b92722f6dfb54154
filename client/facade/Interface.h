#pragma once

#include "client/framework/Singleton.h"
#include "client/ui/BaseUI.h"
#include "client/ui/events/UIHandlers.h"

// Windows and pointers as scene scripts know them.

namespace Telvo::VR::Vask {

/// Asks whoever shows windows to show one.
class UICanvas : public Singleton2<UICanvas> {
public:
    /// Half of its width, once it has begun.
    float canvasW = 0;

    void Open(engine::SceneObject* window);
    void Close(engine::SceneObject* window);

    void OnStarted() override;

    BOOST_DESCRIBE_CLASS(UICanvas, (Singleton2<UICanvas>), (), (), ())
};

/// Hears clicks by way of the toolkit's own handler.
class UIClickHandler : public engine::Component, public engine::ui::ClickHandler {
public:
    engine::Delegate<void(engine::ui::PointerData&)> onClick;
    engine::Ref<Zuzi::QEL::UI::Protocol::UIClickHandler> newUIClickHandler;

    void InitNewUIClickHandler();
    void OnPointerClick(engine::ui::PointerData&) override {}

    void OnCreated() override { InitNewUIClickHandler(); }

    BOOST_DESCRIBE_CLASS(UIClickHandler, (engine::Component), (), (), ())
};

using Zuzi::QEL::UI::Protocol::UIMode;

/// Makes its object a window of the UI when it's created. Does nothing beside a BaseUI.
class VaskBaseUI : public engine::Component {
public:
    using VRUILocationType = Zuzi::QEL::UI::Protocol::VRUILocationType;

    bool playerCanMove = true, hasModel = true;
    UIMode uiMode = UIMode::Panel;
    engine::Event<> onOutsideClick;
    VRUILocationType VRUiLocationType = VRUILocationType::Location2Dof;
    bool isSocketPanel = false;
    /// Counts for UIMode::Window alone.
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
