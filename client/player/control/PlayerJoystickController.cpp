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

/// Limits for the cosine of the angle between the player's direction and the direction to which they turn. If
/// it is at most `LargeTurnCosine`, the player turns faster. If it is at least `SmallestTurnCosine`, they
/// don't turn at all.
constexpr float LargeTurnCosine = 0.173f, SmallestTurnCosine = 0.999f;

/// Returns the push in one direction from the keyboard: 1 if either of the two keys is held, otherwise 0.
float KeyPush(char letter, KeyCode arrow) {
    const Input& input = Input::Get();
    const bool isHeld = input.KeyHeld(KeyCode(letter)) || input.KeyHeld(arrow);
    return isHeld ? 1 : 0;
}

}  // namespace

void PlayerJoystickController::OnCreated() {
    SetMoveAll();  // lets the player walk on every kind of ground
    wallLayer = engine::layers::Mask("Wall");
    m_wantedForward = m_lastForward = Transform().Forward();

    using Self = PlayerJoystickController;
    engine::MessageBus& bus = engine::MessageBus::Get();
    bus.Subscribe(Topics::ConferenceEnableAWSD, {this, [this] { m_keysEnabled = true; }},
                  engine::Immediately);
    bus.Subscribe(Topics::ConferenceDisableAWSD, {this, [this] { m_keysEnabled = false; }},
                  engine::Immediately);
    bus.Subscribe(Topics::UIEnablePlayerMove, {this, [this] { m_inputEnabled = true; }}, engine::Immediately);
    bus.Subscribe(Topics::OnStartNavi, {this, [this] { m_isNavigating = true; }}, engine::Immediately);
    bus.Subscribe(Topics::UIDisablePlayerMove, {this, &Self::OnUIDisablePlayerMove}, engine::Immediately);
    bus.Subscribe(Topics::OnStopNavi, {this, &Self::OnStopNavi}, engine::Immediately);
    bus.Subscribe(Topics::PlayerJump, {this, &Self::Jump}, engine::Immediately);
    bus.Subscribe(Topics::ControlPlayerCollider, {this, &Self::OnControlPlayerCollider}, engine::Immediately);
}

/// Turns jumping and falling on or off.
void PlayerJoystickController::OnControlPlayerCollider(bool isEnabled) {
    m_canFall = isEnabled;
    // The player may be in another space now, where this position means nothing.
    m_lastStandingPosition.reset();
}

void PlayerJoystickController::OnUIDisablePlayerMove() {
    using APPFramework::Utility::LoggerUtils;
    LoggerUtils::Log("行动检测，收到 禁止移动的消息 UIDisablePlayerMove");
    m_inputEnabled = false;
}

void PlayerJoystickController::OnStopNavi() {
    m_isNavigating = false;
    m_wantedForward = Transform().Forward();
}

// ---- Each frame

void PlayerJoystickController::OnFrame() {
    AcceptTurnByOtherCode();
    if (opSet.contains(Operation::ZOOM)) Zoom();
    if (!CanMove()) {
        // Report the end of the walk, if there was one.
        CheckPlayerSwitchStop();
        return;
    }

    const bool isWalking = ApplyInput();
    if (isWalking) Move();
    if (jumpMode) {
        if (JumpKeyWentDown()) Jump();
        Fall();
    }
    // Turn also while the player stands, until they face the direction of their last walk.
    RefreshRot();
}

/// Returns whether the user has just pressed Space to jump. With a headset, Space acts as the lasers' trigger
/// instead, so this returns false.
bool PlayerJoystickController::JumpKeyWentDown() {
    const Input& input = Input::Get();
    if (!input.KeyWentDown(KeyCode::Space)) return false;
    const bool hasHeadset = input.PoseOf(engine::TrackedNode::Head).has_value();
    return !hasHeadset && !engine::ui::EventSystem::IsTyping();
}

/// Returns whether the player has an avatar and is allowed to walk.
bool PlayerJoystickController::CanMove() {
    return isWalkingAllowed && opSet.contains(Operation::MOVE) && NetAvatar();
}

/// Accepts a turn of the rig by other code, for example on arrival in a space or on a vehicle. Otherwise
/// RefreshRot() would turn the rig back.
void PlayerJoystickController::AcceptTurnByOtherCode() {
    const Vector3 forward = Transform().Forward();
    const bool wasTurned = forward != m_lastForward;
    if (wasTurned) m_wantedForward = m_lastForward = forward;
}

/// Returns how far joystick and keys are pushed: x to the right, y forward.
Vector2 PlayerJoystickController::ReadInput() const {
    Vector2 push;
    if (!m_inputEnabled) return push;

    if (moveJoystick) push = {moveJoystick->Horizontal(), moveJoystick->Vertical()};
    const bool readsKeys = m_keysEnabled && !engine::ui::EventSystem::IsTyping();
    if (readsKeys) {
        push += {KeyPush('d', KeyCode::RightArrow) - KeyPush('a', KeyCode::LeftArrow),
                 KeyPush('w', KeyCode::UpArrow) - KeyPush('s', KeyCode::DownArrow)};
    }
    return push;
}

/// Sets `m_wantedForward` to the direction in which the joystick or the keys are pushed, as seen by the
/// user. Returns false if neither is pushed far enough to walk.
bool PlayerJoystickController::ApplyInput() {
    const engine::Transform* view = ViewTransform();
    if (!view) return false;

    const Vector2 push = ReadInput();
    const bool isInDeadZone = std::max(std::abs(push.x), std::abs(push.y)) < moveJoystickLimit;
    if (isInDeadZone || !playerTrans()) {
        CheckPlayerSwitchStop();  // reports the end of the walk, if there was one
        return false;
    }
    m_walkedLastFrame = true;

    const Vector3 direction = view->Rotation() * Vector3{push.x, 0, push.y}.Normalised();
    m_wantedForward = direction.Horizontal().Normalised();
    const bool isLargeTurn = Dot(Transform().Forward(), m_wantedForward) <= LargeTurnCosine;
    m_turnRate = isLargeTurn ? rotLerpSpeedMax : rotLerpSpeedMin;
    return true;
}

void PlayerJoystickController::CheckPlayerSwitchStop() {
    if (!m_walkedLastFrame) return;
    m_walkedLastFrame = false;
    engine::MessageBus::Get().Post(Topics::UserJoyStickStop);
}

/// Turns the rig smoothly towards `m_wantedForward`.
void PlayerJoystickController::RefreshRot() {
    if (!playerTrans() || !m_canTurn) return;
    const Vector3 forward = Transform().Forward();
    const bool facesTarget = Dot(forward, m_wantedForward) >= SmallestTurnCosine;
    if (facesTarget) return;
    // If the camera looked straight down while the user walked forward, `m_wantedForward` is zero. The player
    // then has no direction to which they could turn.
    if (m_wantedForward == Vector3()) return;

    // The camera is a child of the rig, but mustn't turn with it.
    const KeepChildTransform keepCamera(ViewTransform());
    const Quaternion current = Quaternion::LookRotation(forward);
    const Quaternion target = Quaternion::LookRotation(m_wantedForward);
    const Quaternion next = Slerp(current, target, m_turnRate * engine::FrameTime());
    Transform().SetForward(next * Vector3::Forward());
    // Otherwise AcceptTurnByOtherCode() would take this for a turn by other code.
    m_lastForward = Transform().Forward();
}

/// Moves the third-person camera closer to the player or further away when the user turns the mouse wheel.
void PlayerJoystickController::Zoom() {
    const auto camera = Camera();
    if (!camera || !camera->thirdCamera) return;
    const float wheelTurn = Input::Get().Axis("Mouse ScrollWheel");
    if (wheelTurn == 0) return;

    const float current = camera->Distance();
    const float metresFurther = wheelTurn * PixelScalingFactor;  // negative to zoom in
    const float wanted = std::clamp(current + metresFurther, minDistance, maxDistance);
    // Don't zoom out while the camera is low: it looks up at the player, so it would move into the ground.
    const bool isCameraLow = camera->thirdCamera->Transform().LocalPosition().y < thirdCamMinHeight;
    const bool zoomsIn = wanted <= current;
    if (!isCameraLow || zoomsIn) camera->SetDistance(wanted);
}

// ---- Related objects

engine::Maybe<NetworkAvatar> PlayerJoystickController::NetAvatar() {
    if (!m_avatar) m_avatar = Owner().GetComponentBelow<NetworkAvatar>();
    return m_avatar.Get();
}

engine::Maybe<engine::Transform> PlayerJoystickController::playerTrans() {
    if (!m_playerTransform) {
        if (const auto rig = GetComponent<APPFramework::InputSDK::Player>())
            m_playerTransform = rig->trackingOriginTransform;
    }
    return m_playerTransform.Get();
}

engine::Maybe<PlayerThirdCamera> PlayerJoystickController::Camera() {
    if (!m_camera) m_camera = GetComponent<PlayerThirdCamera>();
    return m_camera.Get();
}

engine::Transform* PlayerJoystickController::ThirdCameraTransform() {
    const auto camera = Camera();
    return camera && camera->thirdCamera ? &camera->thirdCamera->Transform() : nullptr;
}

/// Returns the transform from which the user sees the world, to which the joystick and the keys are relative.
/// Returns null if there is none: these inputs don't move users with a headset.
engine::Transform* PlayerJoystickController::ViewTransform() {
    engine::Transform* camera = ThirdCameraTransform();
    if (camera) return camera;

    // If the client uses the headset profile without a headset, the keys still move the player, as seen from
    // the rig's head.
    const bool lacksHeadset =
        APPFramework::Utility::App::IsVR() && !Input::Get().PoseOf(engine::TrackedNode::Head);
    if (!lacksHeadset) return nullptr;
    const auto rig = GetComponent<APPFramework::InputSDK::Player>();
    return rig ? rig->hmdTransform().Get() : nullptr;
}

// ---- Permissions, and placing the rig

/// Sets whether the user is allowed to walk (`moveState`) and to look around (`lookState`).
void PlayerJoystickController::SetPlayerMoveAndRotateState(bool moveState, bool lookState) {
    const auto setAllowed = [this](Operation operation, bool isAllowed) {
        if (isAllowed)
            opSet.insert(operation);
        else
            opSet.erase(operation);
    };
    setAllowed(Operation::MOVE, moveState);
    setAllowed(Operation::LOOK, lookState);
    // Report the end of a walk that is interrupted.
    if (!moveState) CheckPlayerSwitchStop();
}

void PlayerJoystickController::SetPlayerTransform(Vector3 position, const Quaternion& rotation) {
    const KeepChildTransform keepCamera(ThirdCameraTransform());
    Transform().SetPositionAndRotation(position, rotation);
    // Otherwise RefreshRot() would turn the player back.
    m_wantedForward = m_lastForward = rotation * Vector3::Forward();
}

void PlayerJoystickController::SetPlayerForward(Vector3 forward) {
    const KeepChildTransform keepCamera(ThirdCameraTransform());
    Transform().SetForward(forward);
    // Otherwise RefreshRot() would turn the player back.
    m_wantedForward = forward;
    m_lastForward = Transform().Forward();
}

void PlayerJoystickController::KeepCameraTransform(const std::function<void()>& action) {
    const KeepChildTransform keepCamera(ThirdCameraTransform());
    if (action) action();
}

}  // namespace Telvo::Zuzi::QEL::MetaCore
