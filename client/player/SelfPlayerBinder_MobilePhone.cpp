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

    engine::MessageBus& bus = engine::MessageBus::Get();
    bus.Subscribe(Topics::UserJoyStickMove, {this, &Self::OnMoveStart}, engine::Immediately);
    bus.Subscribe(Topics::UserJoyStickStop, {this, &Self::OnMoveStop}, engine::Immediately);
    bus.Subscribe(Topics::PlayerJumpStart, {this, &Self::PlayerJumpStart}, engine::Immediately);
    bus.Subscribe(Topics::PlayerJumpEnd, {this, &Self::PlayerJumpEnd}, engine::Immediately);
}

void SelfPlayerBinder_MobilePhone::OnDisabled() {
    using Self = SelfPlayerBinder_MobilePhone;
    m_frameTask.Stop();

    engine::MessageBus& bus = engine::MessageBus::Get();
    bus.Unsubscribe(Topics::UserJoyStickMove, {this, &Self::OnMoveStart}, engine::Immediately);
    bus.Unsubscribe(Topics::UserJoyStickStop, {this, &Self::OnMoveStop}, engine::Immediately);
    bus.Unsubscribe(Topics::PlayerJumpStart, {this, &Self::PlayerJumpStart}, engine::Immediately);
    bus.Unsubscribe(Topics::PlayerJumpEnd, {this, &Self::PlayerJumpEnd}, engine::Immediately);
}

void SelfPlayerBinder_MobilePhone::OnDestroyed() { m_delayedSend.Stop(); }

void SelfPlayerBinder_MobilePhone::OnStarted() {
    Me = GlobalData::Instance().Me;
    if (Me) MeAvatar = Me->Avatar;
    player = GetComponent<Player>();
    if (!player) return;
    // StopOnVehicle() compares later poses with this one.
    const engine::Transform& origin = *player->trackingOriginTransform;
    m_poseOnVehicle = {origin.LocalPosition(), origin.LocalRotation()};
    m_vehicle = origin.Parent();

    if (!MeAvatar) return;
    AttachAvatar();
    // Report that the avatar now follows the rig.
    MeAvatar->OnBindSelf.Raise();
}

/// Puts the avatar into the rig, and turns off what only players with a headset need.
void SelfPlayerBinder_MobilePhone::AttachAvatar() {
    engine::SceneObject& avatar = MeAvatar->Owner();
    InputSDKCreator::SetParentAndResetTransform(&avatar.Transform(), &Transform());
    AvatarIK = avatar.GetComponentBelow<BodyIK>();
    if (AvatarIK) AvatarIK->SetEnabled(false);
    // Enlarge the bounds of the meshes. Otherwise a mesh could disappear when bones move it out of them.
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

/// Lets UpdateTransform() send the rig's pose to the server whenever it has changed, until OnDisabled().
engine::Task<> SelfPlayerBinder_MobilePhone::SyncEveryFrame() {
    while (true) {
        co_await engine::NextFrame();
        UpdateTransform(EWalkAction::None);  // no jump starts or ends
    }
}

void SelfPlayerBinder_MobilePhone::UpdateTransform(EWalkAction walkAction) {
    if (!player) return;
    const engine::Transform& origin = *player->trackingOriginTransform;
    const Pose pose{origin.Position(), origin.Rotation()};
    const bool hasAction = walkAction != EWalkAction::None;
    const bool mustSend = hasAction || pose != m_lastPose;
    if (mustSend) {
        m_lastPose = pose;
        const double secondsLeft = SendPositionInterval - (engine::Now() - m_lastSendTime);
        const bool mustWait = !hasAction && secondsLeft > RoundingTolerance;
        if (mustWait) {
            SendLater(secondsLeft);
            // This also skips StopOnVehicle(), which thus runs only with each sent pose on a moving vehicle.
            return;
        }
        SendNow(pose, walkAction);
    }

    const bool isOnVehicle = origin.Parent() != nullptr;
    if (isOnVehicle) StopOnVehicle(origin);
}

/// Sends a pose at once, and cancels the send that is waiting in DelaySyncTransform(). If `walkAction` is the
/// start or the end of a jump, the user's own avatar starts or ends its jump, too.
void SelfPlayerBinder_MobilePhone::SendNow(const Pose& pose, EWalkAction walkAction) {
    m_delayedSend.Stop();
    m_lastSendTime = engine::Now();
    if (Me && MeAvatar) MeAvatar->SetWalkAction(walkAction);
    SendPose(pose, walkAction);
}

/// Lets DelaySyncTransform() send `m_lastPose` after this many seconds.
void SelfPlayerBinder_MobilePhone::SendLater(double seconds) {
    m_secondsUntilSend = seconds;
    // App runs the task, so the pose is sent even if this component is disabled meanwhile.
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

/// Sends a pose to the server. SendStartMove() sends every pose, not only the first one of a walk.
void SelfPlayerBinder_MobilePhone::SendPose(const Pose& pose, EWalkAction walkAction) {
    if (!Me) return;
    Me->CurrentDirection = pose.rotation.EulerAngles();
    // The message also contains the former position, so update it only afterwards.
    Me->SendStartMove(pose.position, walkAction);
    Me->CurrentPosition = pose.position;
}

/// Makes the avatar stop walking while the player stands still on a vehicle, even if the joystick last
/// reported that they walk. Never makes it start to walk: OnMoveStart() does that.
void SelfPlayerBinder_MobilePhone::StopOnVehicle(const engine::Transform& origin) {
    const Pose poseOnVehicle{origin.LocalPosition(), origin.LocalRotation()};
    const bool hasJustBoarded = m_vehicle != origin.Parent();
    m_vehicle = origin.Parent();
    // Right after boarding, there is no former pose on this vehicle to compare with.
    const bool mustStop = hasJustBoarded || poseOnVehicle == m_poseOnVehicle;
    if (mustStop)
        SetMoving(false);
    else
        m_poseOnVehicle = poseOnVehicle;
}

// ---- Walking

/// Called in every frame of a walk, not only at its start: an avatar that jumps now walks on after landing.
void SelfPlayerBinder_MobilePhone::OnMoveStart() {
    m_stopsOnLanding = false;
    SetMoving(!m_jumping);
}

void SelfPlayerBinder_MobilePhone::OnMoveStop() {
    m_stopsOnLanding = m_jumping;
    SetMoving(false);
}

/// Looks for an avatar that was created after this component started. Logs that it was missing, even if it's
/// found now.
void SelfPlayerBinder_MobilePhone::FindAvatar() {
    if (const auto& me = GlobalData::Instance().Me) MeAvatar = me->Avatar;
    constexpr bool IsMoving = true;  // only SetMoving(true) calls this function
    LoggerUtils::Log(engine::Format("行动检测：Moving{0}, but MeAvatar == null", IsMoving));
}

/// Raises the avatar's events for walking, so that its animation starts or stops.
void SelfPlayerBinder_MobilePhone::SetMoving(bool value) {
    if (value) {
        if (!MeAvatar) FindAvatar();
        // The speed may have changed, even if the avatar walks already.
        if (MeAvatar && Joy()) MeAvatar->StartMoveSpeed(Joy()->CurSpeed());
    }

    if (value == m_moving) return;
    m_moving = value;
    if (!MeAvatar) return;

    // Don't interrupt a jump. If the user lets go of the joystick meanwhile, OnMoveStop() sets
    // `m_stopsOnLanding`, and PlayerJumpEnd() stops the avatar.
    if (m_jumping)
        LoggerUtils::Log("行动检测：Jumping");
    else if (value)
        MeAvatar->StartMove();
    else
        MeAvatar->StopMove();
}

// ---- Jumps

/// Sends the start or the end of a jump to the server. Does nothing if that was the last action sent.
void SelfPlayerBinder_MobilePhone::SendJumpAction(EWalkAction walkAction) {
    if (walkAction == m_lastJumpAction) return;
    m_lastJumpAction = walkAction;
    // Send positions more often during a jump.
    SendPositionInterval = walkAction == EWalkAction::JumpStart ? ShortInterval : LongInterval;
    UpdateTransform(walkAction);  // sends the action at once
}

void SelfPlayerBinder_MobilePhone::PlayerJumpStart() {
    SendJumpAction(EWalkAction::JumpStart);
    m_jumping = true;
}

void SelfPlayerBinder_MobilePhone::PlayerJumpEnd() {
    if (!m_jumping) return;
    SendJumpAction(EWalkAction::JumpStop);
    // The jump is over. Reset the avatar's action, which is still JumpStop.
    if (MeAvatar) MeAvatar->StoreWalkAction(EWalkAction::None);
    m_jumping = false;

    // If the user let go of the joystick during the jump, stop the avatar, or it would run on the spot.
    const bool mustStop = m_stopsOnLanding;
    m_stopsOnLanding = false;
    if (mustStop && MeAvatar) MeAvatar->StopMove();
}

}  // namespace Telvo::Zuzi::QEL::MetaCore
