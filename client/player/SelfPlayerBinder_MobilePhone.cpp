#include "client/player/SelfPlayerBinder_MobilePhone.h"

#include "client/core/GlobalData.h"
#include "client/framework/App.h"
#include "client/framework/LoggerUtils.h"
#include "client/player/PlayerControlMessages.h"
#include "client/player/rig/InputSDKCreator.h"
#include "engine/render/Renderer.h"
#include "engine/scene/Application.h"

namespace Telvo::Zuzi::QEL::MetaCore {

using APPFramework::InputSDK::InputSDKCreator;
using APPFramework::InputSDK::Player;
using APPFramework::Utility::App;
using APPFramework::Utility::LoggerUtils;
using Topics = PlayerControlMessages;

namespace {

/// Tolerance in seconds for rounding errors in sums of frame times. Without it, waits can last a frame too
/// long.
constexpr double RoundingTolerance = 1e-5;

}  // namespace

bool SelfPlayerBinder_MobilePhone::Pose::operator==(const Pose& other) const {
    const engine::Vector3 &a = position, &b = other.position;
    return a.x == b.x && a.y == b.y && a.z == b.z && rotation == other.rotation;
}

// ---- Binding

void SelfPlayerBinder_MobilePhone::OnEnabled() {
    using Self = SelfPlayerBinder_MobilePhone;
    m_frameTask.Stop();
    m_frameTask = App::Instance()->StartTask(SyncEveryFrame());

    constexpr bool Immediately = true;
    engine::MessageBus& bus = engine::MessageBus::Get();
    bus.Subscribe(Topics::UserJoyStickMove, {this, &Self::OnMoveStart}, Immediately);
    bus.Subscribe(Topics::UserJoyStickStop, {this, &Self::OnMoveStop}, Immediately);
    bus.Subscribe(Topics::PlayerJumpStart, {this, &Self::PlayerJumpStart}, Immediately);
    bus.Subscribe(Topics::PlayerJumpEnd, {this, &Self::PlayerJumpEnd}, Immediately);
}

void SelfPlayerBinder_MobilePhone::OnDisabled() {
    using Self = SelfPlayerBinder_MobilePhone;
    m_frameTask.Stop();

    constexpr bool Immediately = true;
    engine::MessageBus& bus = engine::MessageBus::Get();
    bus.Unsubscribe(Topics::UserJoyStickMove, {this, &Self::OnMoveStart}, Immediately);
    bus.Unsubscribe(Topics::UserJoyStickStop, {this, &Self::OnMoveStop}, Immediately);
    bus.Unsubscribe(Topics::PlayerJumpStart, {this, &Self::PlayerJumpStart}, Immediately);
    bus.Unsubscribe(Topics::PlayerJumpEnd, {this, &Self::PlayerJumpEnd}, Immediately);
}

void SelfPlayerBinder_MobilePhone::OnDestroyed() { m_delayedSend.Stop(); }

void SelfPlayerBinder_MobilePhone::OnStarted() {
    Me = GlobalData::Instance().Me;
    if (Me) MeAvatar = Me->Avatar;
    player = GetComponent<Player>();
    if (!player) return;
    const engine::Transform& origin = *player->trackingOriginTransform;
    m_poseOnVehicle = {origin.LocalPosition(), origin.LocalRotation()};
    m_vehicle = origin.Parent();

    if (!MeAvatar) return;
    AttachAvatar();
    MeAvatar->OnBindSelf.Raise();
}

/// Puts the avatar into the rig, and turns off what only players with a headset need.
void SelfPlayerBinder_MobilePhone::AttachAvatar() {
    engine::SceneObject& avatar = MeAvatar->Owner();
    InputSDKCreator::SetParentAndResetTransform(&avatar.Transform(), &Transform());
    AvatarIK = avatar.GetComponentBelow<BodyIK>();
    if (AvatarIK) AvatarIK->SetEnabled(false);
    for (auto* skin : avatar.GetComponentsBelow<engine::SkinnedMeshRenderer>(/*withInactive=*/true))
        skin->SetUpdateWhenOffScreen(true);

    const auto head = player->hmdTransform();
    if (head && MeAvatar->HeadAnchor)
        InputSDKCreator::SetParentAndResetTransform(MeAvatar->HeadAnchor.Get(), head);

    // Remove the anchors of the hands, since phones and desktops don't track any.
    for (engine::Ref<engine::Transform>* hand : {&MeAvatar->LeftHandAnchor, &MeAvatar->RightHandAnchor}) {
        if (*hand) (*hand)->Owner().Destroy();
        *hand = nullptr;
    }
}

engine::Maybe<PlayerJoystickController> SelfPlayerBinder_MobilePhone::Joy() {
    if (!m_joystickController) m_joystickController = GetComponent<PlayerJoystickController>();
    return m_joystickController.Get();
}

// ---- Sending the position

engine::Task<> SelfPlayerBinder_MobilePhone::SyncEveryFrame() {
    while (true) {
        co_await engine::NextFrame();
        UpdateTransform(EWalkAction::None);
    }
}

void SelfPlayerBinder_MobilePhone::UpdateTransform(EWalkAction walkAction) {
    if (!player) return;
    const engine::Transform& origin = *player->trackingOriginTransform;
    const Pose pose{origin.Position(), origin.Rotation()};
    // Actions are the start and the end of a jump.
    const bool hasAction = walkAction != EWalkAction::None;
    const bool hasChanged = hasAction || pose != m_lastPose;
    if (hasChanged) {
        m_lastPose = pose;
        // Only an action is sent before the interval is over.
        const double secondsLeft = SendPositionInterval - (engine::Now() - m_lastSendTime);
        const bool mustWait = !hasAction && secondsLeft > RoundingTolerance;
        if (mustWait) {
            SendLater(secondsLeft);
            return;
        }
        SendNow(pose, walkAction);
    }

    const bool isOnVehicle = origin.Parent() != nullptr;
    if (isOnVehicle) StopOnVehicle(origin);
}

void SelfPlayerBinder_MobilePhone::SendNow(const Pose& pose, EWalkAction walkAction) {
    m_delayedSend.Stop();
    m_lastSendTime = engine::Now();
    if (Me && MeAvatar) MeAvatar->SetWalkAction(walkAction);
    SendPose(pose, walkAction);
}

/// Lets DelaySyncTransform() send `m_lastPose` after this many seconds.
void SelfPlayerBinder_MobilePhone::SendLater(double seconds) {
    m_secondsUntilSend = seconds;
    if (!m_delayedSend.Running()) m_delayedSend = App::Instance()->StartTask(DelaySyncTransform());
}

/// Sends the latest pose after `m_secondsUntilSend` seconds. While it waits, UpdateTransform() can change
/// both the pose and `m_secondsUntilSend`.
engine::Task<> SelfPlayerBinder_MobilePhone::DelaySyncTransform() {
    while (m_secondsUntilSend > RoundingTolerance) {
        co_await engine::NextFrame();
        m_secondsUntilSend -= engine::FrameTime();
    }
    SendPose(m_lastPose, EWalkAction::None);
}

void SelfPlayerBinder_MobilePhone::SendPose(const Pose& pose, EWalkAction walkAction) {
    if (!Me) return;
    Me->CurrentDirection = pose.rotation.EulerAngles();
    // The message also contains the former position, so update it only afterwards.
    Me->SendStartMove(pose.position, walkAction);
    Me->CurrentPosition = pose.position;
}

/// Makes the avatar stop walking while the player stands still on a vehicle, even if the joystick last
/// reported that they walk.
void SelfPlayerBinder_MobilePhone::StopOnVehicle(const engine::Transform& origin) {
    const Pose poseOnVehicle{origin.LocalPosition(), origin.LocalRotation()};
    const bool hasJustBoarded = m_vehicle != origin.Parent();
    m_vehicle = origin.Parent();
    const bool standsStill = hasJustBoarded || poseOnVehicle == m_poseOnVehicle;
    if (standsStill)
        SetMoving(false);
    else
        m_poseOnVehicle = poseOnVehicle;
}

// ---- Walking

void SelfPlayerBinder_MobilePhone::OnMoveStart() {
    m_stopsOnLanding = false;
    SetMoving(!m_jumping);
}

void SelfPlayerBinder_MobilePhone::OnMoveStop() {
    m_stopsOnLanding = m_jumping;
    SetMoving(false);
}

/// Looks for an avatar that was created after this component started.
void SelfPlayerBinder_MobilePhone::FindAvatar() {
    if (const auto& me = GlobalData::Instance().Me) MeAvatar = me->Avatar;
    // This reports that the avatar was missing, even if it has just been found.
    constexpr bool IsMoving = true;
    LoggerUtils::Log(engine::Format("行动检测：Moving{0}, but MeAvatar == null", IsMoving));
}

void SelfPlayerBinder_MobilePhone::SetMoving(bool value) {
    if (value) {
        if (!MeAvatar) FindAvatar();
        // Report the speed even if the avatar walks already, since it may have changed.
        if (MeAvatar && Joy()) MeAvatar->StartMoveSpeed(Joy()->CurSpeed());
    }

    if (value == m_moving) return;
    m_moving = value;
    if (!MeAvatar) return;

    // Don't interrupt a jump. If the user lets go of the joystick meanwhile, PlayerJumpEnd() stops the
    // avatar.
    if (m_jumping)
        LoggerUtils::Log("行动检测：Jumping");
    else if (value)
        MeAvatar->StartMove();
    else
        MeAvatar->StopMove();
}

// ---- Jumps

void SelfPlayerBinder_MobilePhone::SendJumpAction(EWalkAction walkAction) {
    if (walkAction == m_lastJumpAction) return;
    m_lastJumpAction = walkAction;
    SendPositionInterval = walkAction == EWalkAction::JumpStart ? ShortInterval : LongInterval;
    UpdateTransform(walkAction);
}

void SelfPlayerBinder_MobilePhone::PlayerJumpStart() {
    SendJumpAction(EWalkAction::JumpStart);
    m_jumping = true;
}

void SelfPlayerBinder_MobilePhone::PlayerJumpEnd() {
    if (!m_jumping) return;
    SendJumpAction(EWalkAction::JumpStop);
    // The avatar has ended its jump. Reset its action without starting or ending another one.
    if (MeAvatar) MeAvatar->StoreWalkAction(EWalkAction::None);
    m_jumping = false;

    // If the user let go of the joystick during the jump, stop the avatar, or it would run on the spot.
    const bool stops = m_stopsOnLanding;
    m_stopsOnLanding = false;
    if (stops && MeAvatar) MeAvatar->StopMove();
}

}  // namespace Telvo::Zuzi::QEL::MetaCore
