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
constexpr engine::Vector3 CameraOffset{0, 0.35f, -3.6f};
/// Pitch of the camera, in degrees; positive is down. `ArrivalPitch`: when the player arrives. `UpwardLimit`:
/// the limit for looking upwards; beyond it, the camera would be below the floor.
constexpr float ArrivalPitch = 12, UpwardLimit = -25;

engine::MessageBus& Bus() { return engine::MessageBus::Get(); }

}  // namespace

void Controls::OnCreated() {
    const auto onHidePlayer = [this] { ShowOwnFigure(false); };
    const auto onShowPlayer = [this] { ShowOwnFigure(true); };
    const auto onShowMainUI = [this](bool shown) {
        m_showsMainUI = shown;
        UpdateButtons();
    };
    // The camera posts the next two topics when it comes too close to the player, and when it moves away
    // again.
    Bus().Subscribe(Topics::ThirdCameraHidePlayer, {this, onHidePlayer}, engine::Immediately);
    Bus().Subscribe(Topics::ThirdCameraShowPlayer, {this, onShowPlayer}, engine::Immediately);
    Bus().Subscribe(GuideMessages::BeginnerGuideShowMainUI, {this, onShowMainUI}, engine::Immediately);
}

void Controls::Disable() { Enable(false); }

/// Lets the user walk, or prevents it. The buttons are visible only while the user can walk.
void Controls::Enable(bool enabled) {
    m_canWalk = enabled;
    if (const auto walk = Player::Instance()->GetComponent<PlayerJoystickController>())
        walk->SetEnabled(enabled);
    UpdateButtons();
}

void Controls::Show() {
    Enable(true);

    // In a headset, there is no third-person camera. The user needs no buttons there either.
    const auto view = Player::Instance()->GetComponent<PlayerThirdCamera>();
    if (!view) return;
    view->ResetPerspective();
    view->rotationX = ArrivalPitch;
    view->SetRotationXMinLimit(UpwardLimit);
    Bus().Post(Topics::SetPlayerCameraOffset, CameraOffset);
    if (!m_buttons) StartTask(CreateButtons());
}

/// Creates the joystick and the jump button.
engine::Task<> Controls::CreateButtons() {
    const auto load = ServiceManager::Get<IInternalAssetsManager>()->LoadAssetAsync<engine::Template>(
        "mobile/UI/Controls.prefab");
    co_await load;
    // If Show() was called again during the load, another task may have created the buttons.
    if (!load->Result() || m_buttons) co_return;

    SceneObject* buttons = engine::Instantiate(load->Result()->Root());
    buttons->SurviveSceneLoads();
    m_buttons = buttons;
    SceneObject& joystick = *buttons->Find("Joystick");
    SceneObject& jump = *buttons->Find("Jump");
    UpdateButtons();

    // On desktops, the buttons stay hidden, and the user walks with the keys.
    const auto walk = Player::Instance()->GetComponent<PlayerJoystickController>();
    if (walk && !App::IsPC()) walk->moveJoystick = joystick.GetComponent<AbstractJoystick>();

    // Jump when the button is pressed, not when it's released, so that the player reacts at once.
    const auto onJumpPressed = [](engine::ui::PointerData&) { Bus().Post(Topics::PlayerJump); };
    jump.GetComponent<engine::ui::PressTrigger>()->onDown += {&jump, onJumpPressed};
}

void Controls::UpdateButtons() {
    if (!m_buttons) return;
    const bool shown = m_showsMainUI && m_canWalk && !App::IsPC();
    for (const char* button : {"Joystick", "Jump"}) m_buttons->Find(button)->SetActive(shown);
}

/// Shows or hides the local player's figure in the third-person camera. It's hidden while the camera is too
/// close.
void Controls::ShowOwnFigure(bool shown) {
    const auto view = Player::Instance()->GetComponent<PlayerThirdCamera>();
    if (!view || !view->thirdCamera) return;
    // The figure is on a layer of its own, which the camera can leave out.
    const uint32_t figureLayer = engine::layers::Mask("SelfPlayer");
    uint32_t& visibleLayers = view->thirdCamera->cullingMask;
    if (shown)
        visibleLayers |= figureLayer;
    else
        visibleLayers &= ~figureLayer;
}

}  // namespace Hotfix
