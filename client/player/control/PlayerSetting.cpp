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
    inputMode(/*needHand=*/false);  // ignores its argument

    if (App::IsVR()) {
        const auto onHandChange = [](const std::string& /*name*/, Teleport::GazeType /*hand*/) {
            inputMode(/*needHand=*/true);
        };
        InputManager::Instance()->OnHandDetected += {this, onHandChange};
        InputManager::Instance()->OnHandLost += {this, onHandChange};
        return;
    }

    const auto events = engine::ui::EventSystem::Current();
    if (!events) return;
    // Use only the standard input module, since lasers are for headsets.
    const auto standard = events->Owner().GetOrAddComponent<engine::ui::StandardInputModule>();
    for (auto* module : events->Owner().GetComponents<engine::ui::InputModule>())
        module->SetEnabled(module == standard);
}

void PlayerSetting::inputMode(bool /*needHand*/) {
    using Mode = InputManager::Mode;
    const auto manager = InputManager::Instance();
    const bool hasHand = manager->Check(Teleport::GazeType::LeftHand | Teleport::GazeType::RightHand);
    if (!App::IsVR())
        manager->SetCurMode(Mode::Touch);
    else if (hasHand)
        manager->SetCurMode(Mode::Hand);
    else
        manager->SetCurMode(Mode::ReticleCountDown);  // looking at an object for a while presses it
}

void PlayerSetting::SetPosition(engine::Vector3 value) { Player::Instance()->Transform().SetPosition(value); }
void PlayerSetting::SetRotation(engine::Vector3 value) { Player::Instance()->Transform().SetEuler(value); }

void PlayerSetting::SetPlayerFeetAndLookDir(engine::Vector3 feet, engine::Vector3 look) {
    Player::Instance()->SetFeetPositionAndLookDirection(feet, look);
}

}  // namespace Telvo::Zuzi::QEL::MetaCore
