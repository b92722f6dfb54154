#include "client/player/control/PlayerJoystickController.h"

#include <algorithm>

#include "client/framework/App.h"
#include "client/framework/LoggerUtils.h"
#include "client/player/PlayerControlMessages.h"
#include "client/player/control/KeepChildTransform.h"
#include "engine/input/Input.h"
#include "engine/scene/Application.h"
#include "engine/ui/events/EventSystem.h"

namespace Telvo::Zuzi::QEL::MetaCore {

using engine::Input;
using engine::Quaternion;
using engine::Vector2;
using engine::Vector3;
using engine::ui::KeyCode;
using Topics = PlayerControlMessages;

namespace {

/// Limits for the dot product of the player's direction and the direction to which they turn. If it is at
/// most `LargeTurn`, the player turns faster. If it is at least `SmallestTurn`, they don't turn at all.
constexpr float LargeTurn = 0.173f, SmallestTurn = 0.999f;

float Held(char letter, KeyCode arrow) {
    const Input& input = Input::Get();
    return input.KeyHeld(KeyCode(letter)) || input.KeyHeld(arrow) ? 1 : 0;
}

}  // namespace

void PlayerJoystickController::OnCreated() {
    SetMoveAll();
    wallLayer = engine::layers::Mask("Wall");
    targetRotForward = m_forward = Transform().Forward();

    const auto set = [this](auto topic, bool PlayerJoystickController::*flag, bool value) {
        engine::MessageBus::Get().Subscribe(topic, {this, [=, this] { this->*flag = value; }}, true);
    };
    using Self = PlayerJoystickController;
    set(Topics::ConferenceEnableAWSD, &Self::AWSDEnabled, true);
    set(Topics::ConferenceDisableAWSD, &Self::AWSDEnabled, false);
    set(Topics::UIEnablePlayerMove, &Self::_uiPlayerMoveEnabled, true);
    set(Topics::OnStartNavi, &Self::isNaving, true);
    engine::MessageBus& bus = engine::MessageBus::Get();
    bus.Subscribe(Topics::UIDisablePlayerMove, {this, &Self::OnUIDisablePlayerMove}, true);
    bus.Subscribe(Topics::OnStopNavi, {this, &Self::OnStopNavi}, true);
    bus.Subscribe(Topics::PlayerJump, {this, &Self::Jump}, true);
    bus.Subscribe(Topics::ControlPlayerCollider,
                  {this,
                   [this](bool enabled) {
                       isEnablePlayerCollider = enabled;
                       m_lastStand.reset();
                   }},
                  true);
}

void PlayerJoystickController::OnUIDisablePlayerMove() {
    using APPFramework::Utility::LoggerUtils;
    LoggerUtils::Log("行动检测，收到 禁止移动的消息 UIDisablePlayerMove");
    _uiPlayerMoveEnabled = false;
}

void PlayerJoystickController::OnStopNavi() {
    isNaving = false;
    targetRotForward = Transform().Forward();
}

// ---- Each frame

void PlayerJoystickController::OnFrame() {
    AdoptExternalRotation();
    if (opSet.contains(Operation::ZOOM)) Zoom();
    if (!CanMove()) return CheckPlayerSwitchStop();
    if (ApplyInput()) Move();
    if (jumpMode) {
        if (JumpKeyWentDown()) Jump();
        Fall();
    }
    RefreshRot();
}

/// Returns whether the user has just pressed Space to jump. With a headset, Space acts as the lasers' trigger
/// instead, so this returns false.
bool PlayerJoystickController::JumpKeyWentDown() {
    const Input& input = Input::Get();
    return input.KeyWentDown(KeyCode::Space) && !input.PoseOf(engine::TrackedNode::Head) &&
           !engine::ui::EventSystem::IsTyping();
}

bool PlayerJoystickController::CanMove() {
    return isCanMoving && opSet.contains(Operation::MOVE) && NetAvatar();
}

/// Accepts a turn of the rig by other code, for example on arrival in a space or on a vehicle. Otherwise
/// RefreshRot() would turn the rig back.
void PlayerJoystickController::AdoptExternalRotation() {
    const Vector3 forward = Transform().Forward();
    if (forward == m_forward) return;
    targetRotForward = m_forward = forward;
}

Vector2 PlayerJoystickController::ReadInput() const {
    Vector2 push;
    if (!_uiPlayerMoveEnabled) return push;
    if (moveJoystick) push = {moveJoystick->Horizontal(), moveJoystick->Vertical()};
    if (AWSDEnabled && !engine::ui::EventSystem::IsTyping())
        push += {Held('d', KeyCode::RightArrow) - Held('a', KeyCode::LeftArrow),
                 Held('w', KeyCode::UpArrow) - Held('s', KeyCode::DownArrow)};
    return push;
}

/// Sets targetRotForward to the direction of the joystick and the keys. Returns false if neither is pushed
/// far enough to walk.
bool PlayerJoystickController::ApplyInput() {
    const engine::Transform* camera = ViewTransform();
    if (!camera) return false;
    const Vector2 push = ReadInput();
    if (std::max(std::abs(push.x), std::abs(push.y)) < moveJoystickLimit || !playerTrans()) {
        CheckPlayerSwitchStop();
        return false;
    }
    preFrameMoveState = true;
    const Vector3 way = camera->Rotation() * Vector3{push.x, 0, push.y}.Normalised();
    targetRotForward = way.Horizontal().Normalised();
    const bool isLarge = Dot(Transform().Forward(), targetRotForward) <= LargeTurn;
    curRotLerpSpeed = isLarge ? rotLerpSpeedMax : rotLerpSpeedMin;
    return true;
}

void PlayerJoystickController::CheckPlayerSwitchStop() {
    if (std::exchange(preFrameMoveState, false)) engine::MessageBus::Get().Post(Topics::UserJoyStickStop);
}

void PlayerJoystickController::RefreshRot() {
    const Vector3 forward = Transform().Forward();
    if (!playerTrans() || !m_canRefreshRot || Dot(forward, targetRotForward) >= SmallestTurn) return;
    // `targetRotForward` is zero if the camera looked straight down. Don't turn then.
    if (targetRotForward == Vector3()) return;
    const KeepChildTransform camera(ViewTransform());
    Transform().SetForward(Slerp(Quaternion::LookRotation(forward),
                                 Quaternion::LookRotation(targetRotForward),
                                 curRotLerpSpeed * engine::FrameTime()) *
                           Vector3::Forward());
    m_forward = Transform().Forward();
}

void PlayerJoystickController::Zoom() {
    const auto camera = Camera();
    if (!camera || !camera->thirdCamera) return;
    const float wheel = Input::Get().Axis("Mouse ScrollWheel");
    if (wheel == 0) return;
    const float before = camera->Distance();
    const float wanted = std::clamp(before + wheel * PixelScalingFactor, minDistance, maxDistance);
    const bool isLow = camera->thirdCamera->Transform().LocalPosition().y < thirdCamMinHeight;
    if (!isLow || wanted <= before) camera->SetDistance(wanted);
}

// ---- Related objects

engine::Maybe<NetworkAvatar> PlayerJoystickController::NetAvatar() {
    if (!_netAvatar) _netAvatar = Owner().GetComponentBelow<NetworkAvatar>();
    return _netAvatar.Get();
}

engine::Maybe<engine::Transform> PlayerJoystickController::playerTrans() {
    if (!_playerTrans) {
        if (const auto rig = GetComponent<APPFramework::InputSDK::Player>())
            _playerTrans = rig->trackingOriginTransform;
    }
    return _playerTrans.Get();
}

engine::Maybe<PlayerThirdCamera> PlayerJoystickController::Camera() {
    if (!_playerThirdCamera) _playerThirdCamera = GetComponent<PlayerThirdCamera>();
    return _playerThirdCamera.Get();
}

engine::Transform* PlayerJoystickController::CameraTransform() {
    const auto camera = Camera();
    return camera && camera->thirdCamera ? &camera->thirdCamera->Transform() : nullptr;
}

engine::Transform* PlayerJoystickController::ViewTransform() {
    engine::Transform* camera = CameraTransform();
    if (camera || !APPFramework::Utility::App::IsVR() || Input::Get().PoseOf(engine::TrackedNode::Head))
        return camera;
    const auto rig = GetComponent<APPFramework::InputSDK::Player>();
    return rig ? rig->hmdTransform().Get() : nullptr;
}

// ---- Permissions, and placing the rig

void PlayerJoystickController::SetPlayerMoveAndRotateState(bool moveState, bool lookState) {
    const auto set = [this](Operation operation, bool on) {
        on ? void(opSet.insert(operation)) : void(opSet.erase(operation));
    };
    set(Operation::MOVE, moveState);
    set(Operation::LOOK, lookState);
    if (!moveState) CheckPlayerSwitchStop();
}

void PlayerJoystickController::SetPlayerTransform(Vector3 position, const Quaternion& rotation) {
    const KeepChildTransform camera(CameraTransform());
    Transform().SetPositionAndRotation(position, rotation);
    targetRotForward = m_forward = rotation * Vector3::Forward();
}

void PlayerJoystickController::SetPlayerForward(Vector3 forward) {
    const KeepChildTransform camera(CameraTransform());
    Transform().SetForward(forward);
    targetRotForward = forward;
    m_forward = Transform().Forward();
}

void PlayerJoystickController::KeepCameraTransform(const std::function<void()>& action) {
    const KeepChildTransform camera(CameraTransform());
    if (action) action();
}

}  // namespace Telvo::Zuzi::QEL::MetaCore
