#pragma once

#include "client/framework/Singleton.h"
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

using Zuzi::QEL::UI::UIDragHandler;
using Zuzi::QEL::UI::Protocol::UIPointerMoveHandle;

}  // namespace Telvo::VR::Vask
