#include "samples/HeadsetPage.h"

#include "client/player/control/PlayerSetting.h"
#include "client/ui/UIManager.h"
#include "engine/render/Renderer.h"
#include "engine/render/Shapes.h"

using Telvo::APPFramework::InputSDK::TouchPadEvent;

void HeadsetPage::OnStarted() {
    // Create the PlayerSetting, which makes the player's rig use the hand controllers.
    Telvo::Zuzi::QEL::MetaCore::PlayerSetting::Instance();
    // In the scene data, the shelf and the boxes on it have no meshes.
    for (engine::Renderer* thing : things->GetComponentsBelow<engine::Renderer>()) {
        if (!thing->Mesh()) thing->SetMesh(engine::shapes::Cube());
    }
    Telvo::Zuzi::QEL::UI::UIManager::Instance()->Open(view.Get());
    const auto onSkim = [this](TouchPadEvent&, Teleport::GazeType hand,
                               TouchPadEvent::SkimDirection direction) { ShowStroke(hand, direction); };
    touchpads->OnSkim += {this, onSkim};
}

/// Shows in which direction a finger has moved on the touchpad of this hand.
void HeadsetPage::ShowStroke(Teleport::GazeType hand, TouchPadEvent::SkimDirection direction) {
    using Skim = TouchPadEvent::SkimDirection;
    // `direction` is the direction in which pages turn. The finger has moved the opposite way.
    const char* fingerMovement = direction == Skim::LEFT    ? "向右划"
                                 : direction == Skim::RIGHT ? "向左划"
                                 : direction == Skim::UP    ? "向下划"
                                 : direction == Skim::DOWN  ? "向上划"
                                                            : "按住";
    stroke->SetText(
        engine::Format("{0}手{1}", hand == Teleport::GazeType::LeftHand ? "左" : "右", fingerMovement));
}
