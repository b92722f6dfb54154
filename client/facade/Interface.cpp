#include "client/facade/Interface.h"

#include "client/facade/Message.h"
#include "engine/scene/MessageBus.h"
#include "engine/ui/RectangleTransform.h"

namespace Telvo::VR::Vask {

using Topic = Global::Message::Type;

void UICanvas::OnStarted() {
    if (const auto* rectangle = engine::RectangleTransform::Of(Owner())) canvasW = rectangle->Size().x / 2;
}

void UICanvas::Open(engine::SceneObject* window) {
    engine::MessageBus::Get().Post(ToString(Topic::UIOpen), engine::Ref<engine::SceneObject>(window));
}

void UICanvas::Close(engine::SceneObject* window) {
    engine::MessageBus::Get().Post(ToString(Topic::UIClose), engine::Ref<engine::SceneObject>(window));
}

void UIClickHandler::InitNewUIClickHandler() {
    newUIClickHandler = Owner().GetOrAddComponent<Zuzi::QEL::UI::Protocol::UIClickHandler>();
    // Scripts set theirs after the component is there.
    newUIClickHandler->onClick = {this, [this](engine::ui::PointerData& data) { onClick(data); }};
}

}  // namespace Telvo::VR::Vask
