#include "client/facade/Interface.h"

#include "client/facade/Message.h"
#include "engine/scene/MessageBus.h"
#include "engine/ui/RectangleTransform.h"

namespace Telvo::VR::Vask {

using Topic = Global::Message::Type;

void UICanvas::OnStarted() {
    // Despite its name, `canvasW` is only half of the width.
    if (const auto* rectangle = engine::RectangleTransform::Of(Owner())) canvasW = rectangle->Size().x / 2;
}

void UICanvas::Open(engine::SceneObject* window) {
    engine::MessageBus::Get().Post(ToString(Topic::UIOpen), engine::Ref<engine::SceneObject>(window));
}

void UICanvas::Close(engine::SceneObject* window) {
    engine::MessageBus::Get().Post(ToString(Topic::UIClose), engine::Ref<engine::SceneObject>(window));
}

/// Turns the object into a window, unless it is one already: adds BaseUI, the client's own component for
/// windows, with the settings of this component.
void VaskBaseUI::OnCreated() {
    using Zuzi::QEL::UI::Protocol::BaseUI;
    if (GetComponent<BaseUI>()) return;
    const auto window = Owner().AddComponent<BaseUI>();
    window->playerCanMove = playerCanMove;
    window->hasModel = hasModel;
    window->uiMode = uiMode;
    // Forward the event instead of copying its handlers, because scripts add their handlers later.
    window->onOutsideClick = {this, [this] { onOutsideClick.Raise(); }};
    window->VRUiLocationType = VRUiLocationType;
    window->isSocketPanel = isSocketPanel;
    // Only the window manager reads `windowConf`, so views that aren't windows keep the defaults.
    window->windowConf = uiMode == UIMode::Window ? windowConf : Zuzi::QEL::UI::Protocol::WindowConf();
}

void UIClickHandler::InitNewUIClickHandler() {
    newUIClickHandler = Owner().GetOrAddComponent<Zuzi::QEL::UI::Protocol::UIClickHandler>();
    newUIClickHandler->onClick = {this, [this](engine::ui::PointerData& data) { onClick(data); }};
}

}  // namespace Telvo::VR::Vask
