#include "session/Controls.h"

#include <algorithm>

#include "client/entrance/guide/GuideMessages.h"
#include "client/framework/App.h"
#include "client/framework/ServiceManager.h"
#include "client/framework/modules/AssetsManager.h"
#include "client/player/PlayerControlMessages.h"
#include "client/player/control/PlayerJoystickController.h"
#include "engine/ui/widgets/Selectable.h"

namespace Hotfix {

using namespace Telvo::Zuzi::QEL::MetaCore;
using engine::SceneObject;
using Telvo::APPFramework::ServiceManager;
using Telvo::APPFramework::InputSDK::Player;
using Telvo::APPFramework::Protocol::IInternalAssetsManager;
using Telvo::APPFramework::Utility::App;
using Telvo::Zuzi::QEL::BeginnerGuide::GuideMessages;
using Topics = PlayerControlMessages;

namespace {

/// Offset of the camera from the head, in metres along the camera's own axes. Far enough to show the feet.
constexpr engine::Vector3 Behind{0, 0.35f, -3.6f};
/// Pitch of the camera, in degrees; positive is down. `Down`: when the player arrives. `Up`: the limit for
/// looking upwards; beyond it, the camera would be below the floor.
constexpr float Down = 12, Up = -25;
engine::MessageBus& Bus() { return engine::MessageBus::Get(); }

}  // namespace

void Controls::OnCreated() {
    Bus().Subscribe(Topics::ThirdCameraHidePlayer, {this, [this] { ShowOwnFigure(false); }}, true);
    Bus().Subscribe(Topics::ThirdCameraShowPlayer, {this, [this] { ShowOwnFigure(true); }}, true);
    Bus().Subscribe(GuideMessages::BeginnerGuideShowMainUI,
                    {this,
                     [this](bool shown) {
                         m_wanted = shown;
                         UpdateButtons();
                     }},
                    true);
}

void Controls::Disable() { Enable(false); }

void Controls::Enable(bool enabled) {
    m_enabled = enabled;
    if (const auto walk = Player::Instance()->GetComponent<PlayerJoystickController>())
        walk->SetEnabled(enabled);
    UpdateButtons();
}

void Controls::Show() {
    Enable(true);
    const auto view = Player::Instance()->GetComponent<PlayerThirdCamera>();
    if (!view) return;
    view->ResetPerspective();
    view->rotationX = Down;
    view->SetRotationXMinLimit(Up);
    Bus().Post(Topics::SetPlayerCameraOffset, Behind);
    if (!m_buttons) StartTask(CreateButtons());
}

engine::Task<> Controls::CreateButtons() {
    const auto load = ServiceManager::Get<IInternalAssetsManager>()->LoadAssetAsync<engine::Template>(
        "mobile/UI/Controls.prefab");
    co_await load;
    if (!load->Result() || m_buttons) co_return;
    SceneObject* buttons = engine::Instantiate(load->Result()->Root());
    buttons->SurviveSceneLoads();
    m_buttons = buttons;
    SceneObject &joystick = *buttons->Find("Joystick"), &jump = *buttons->Find("Jump");
    UpdateButtons();
    if (const auto walk = Player::Instance()->GetComponent<PlayerJoystickController>(); walk && !App::IsPC())
        walk->moveJoystick = joystick.GetComponent<AbstractJoystick>();
    // Jump when the button is pressed, not when it's released, so that the player reacts at once.
    jump.GetComponent<engine::ui::PressTrigger>()->onDown +=
        {&jump, [](engine::ui::PointerData&) { Bus().Post(Topics::PlayerJump); }};
}

void Controls::UpdateButtons() {
    if (!m_buttons) return;
    const bool shown = m_wanted && m_enabled && !App::IsPC();
    for (const char* button : {"Joystick", "Jump"}) m_buttons->Find(button)->SetActive(shown);
}

void Controls::ShowOwnFigure(bool shown) {
    const auto view = Player::Instance()->GetComponent<PlayerThirdCamera>();
    if (!view || !view->thirdCamera) return;
    const uint32_t figure = engine::layers::Mask("SelfPlayer");
    uint32_t& mask = view->thirdCamera->cullingMask;
    mask = shown ? mask | figure : mask & ~figure;
}

}  // namespace Hotfix
