#include "client/player/control/PlayerSetting.h"

#include "client/framework/App.h"
#include "client/player/rig/InputManager.h"
#include "client/player/rig/Player.h"
#include "engine/ui/events/EventSystem.h"

namespace Telvo::Zuzi::QEL::MetaCore {

using APPFramework::InputSDK::InputManager;
using APPFramework::InputSDK::Player;
using APPFramework::Utility::App;

void PlayerSetting::OnStarted() {
    Owner().SurviveSceneLoads();
    inputMode(false);
    if (App::IsVR()) {
        const auto follow = [](const std::string&, Teleport::GazeType) { inputMode(true); };
        InputManager::Instance()->OnHandDetected += {this, follow};
        InputManager::Instance()->OnHandLost += {this, follow};
        return;
    }
    const auto events = engine::ui::EventSystem::Current();
    if (!events) return;
    // Use only the standard input module, since lasers are for headsets.
    const auto fingers = events->Owner().GetOrAddComponent<engine::ui::StandardInputModule>();
    for (auto* module : events->Owner().GetComponents<engine::ui::InputModule>())
        module->SetEnabled(module == fingers);
}

void PlayerSetting::inputMode(bool /*needHand*/) {
    using Mode = InputManager::Mode;
    const auto manager = InputManager::Instance();
    const bool hands = manager->Check(Teleport::GazeType::LeftHand | Teleport::GazeType::RightHand);
    manager->SetCurMode(!App::IsVR() ? Mode::Touch : hands ? Mode::Hand : Mode::ReticleCountDown);
}

void PlayerSetting::SetPosition(engine::Vector3 value) { Player::Instance()->Transform().SetPosition(value); }
void PlayerSetting::SetRotation(engine::Vector3 value) { Player::Instance()->Transform().SetEuler(value); }

void PlayerSetting::SetPlayerFeetAndLookDir(engine::Vector3 feet, engine::Vector3 look) {
    Player::Instance()->SetFeetPositionAndLookDirection(feet, look);
}

}  // namespace Telvo::Zuzi::QEL::MetaCore
