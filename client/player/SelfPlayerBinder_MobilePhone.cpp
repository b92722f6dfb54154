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
constexpr double Rounding = 1e-5;

}  // namespace

bool SelfPlayerBinder_MobilePhone::Pose::operator==(const Pose& other) const {
    const engine::Vector3 &a = position, &b = other.position;
    return a.x == b.x && a.y == b.y && a.z == b.z && rotation == other.rotation;
}

// ---- Binding

void SelfPlayerBinder_MobilePhone::OnEnabled() {
    using Self = SelfPlayerBinder_MobilePhone;
    cUpdatePosition.Stop();
    cUpdatePosition = App::Instance()->StartTask(SyncEveryFrame());
    engine::MessageBus& bus = engine::MessageBus::Get();
    bus.Subscribe(Topics::UserJoyStickMove, {this, &Self::OnMoveStart}, true);
    bus.Subscribe(Topics::UserJoyStickStop, {this, &Self::OnMoveStop}, true);
    bus.Subscribe(Topics::PlayerJumpStart, {this, &Self::PlayerJumpStart}, true);
    bus.Subscribe(Topics::PlayerJumpEnd, {this, &Self::PlayerJumpEnd}, true);
}

void SelfPlayerBinder_MobilePhone::OnDisabled() {
    using Self = SelfPlayerBinder_MobilePhone;
    cUpdatePosition.Stop();
    engine::MessageBus& bus = engine::MessageBus::Get();
    bus.Unsubscribe(Topics::UserJoyStickMove, {this, &Self::OnMoveStart}, true);
    bus.Unsubscribe(Topics::UserJoyStickStop, {this, &Self::OnMoveStop}, true);
    bus.Unsubscribe(Topics::PlayerJumpStart, {this, &Self::PlayerJumpStart}, true);
    bus.Unsubscribe(Topics::PlayerJumpEnd, {this, &Self::PlayerJumpEnd}, true);
}

void SelfPlayerBinder_MobilePhone::OnDestroyed() { cDelaySyncTransform.Stop(); }

void SelfPlayerBinder_MobilePhone::OnStarted() {
    Me = GlobalData::Instance().Me;
    if (Me) MeAvatar = Me->Avatar;
    player = GetComponent<Player>();
    if (!player) return;
    const engine::Transform& origin = *player->trackingOriginTransform;
    m_poseOnVehicle = {origin.LocalPosition(), origin.LocalRotation()};
    lastParent = origin.Parent();
    if (!MeAvatar) return;

    engine::SceneObject& figure = MeAvatar->Owner();
    InputSDKCreator::SetParentAndResetTransform(&figure.Transform(), &Transform());
    AvatarIK = figure.GetComponentBelow<BodyIK>();
    if (AvatarIK) AvatarIK->SetEnabled(false);
    for (auto* skin : figure.GetComponentsBelow<engine::SkinnedMeshRenderer>(true))
        skin->SetUpdateWhenOffScreen(true);
    if (const auto head = player->hmdTransform(); head && MeAvatar->HeadAnchor)
        InputSDKCreator::SetParentAndResetTransform(MeAvatar->HeadAnchor.Get(), head);
    // Remove the anchors of the hands, since phones and desktops don't track any.
    for (engine::Ref<engine::Transform>* hand : {&MeAvatar->LeftHandAnchor, &MeAvatar->RightHandAnchor}) {
        if (*hand) (*hand)->Owner().Destroy();
        *hand = nullptr;
    }
    MeAvatar->OnBindSelf.Raise();
}

engine::Maybe<PlayerJoystickController> SelfPlayerBinder_MobilePhone::Joy() {
    if (!joy) joy = GetComponent<PlayerJoystickController>();
    return joy.Get();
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
    if (walkAction != EWalkAction::None || !(pose == m_lastPose)) {
        m_lastPose = pose;
        const double now = engine::Now();
        const double wait = SendPositionInterval - (now - lastSendPositionTime);
        if (walkAction == EWalkAction::None && wait > Rounding) {
            m_sendLeft = wait;
            if (!cDelaySyncTransform.Running())
                cDelaySyncTransform = App::Instance()->StartTask(DelaySyncTransform());
            return;
        }
        cDelaySyncTransform.Stop();
        lastSendPositionTime = now;
        if (Me && MeAvatar) MeAvatar->SetWalkAction(walkAction);
        SendPose(pose, walkAction);
    }
    if (origin.Parent()) StopOnVehicle(origin);
}

/// Sends the latest pose after `m_sendLeft` seconds. While it waits, UpdateTransform() can change both the
/// pose and `m_sendLeft`.
engine::Task<> SelfPlayerBinder_MobilePhone::DelaySyncTransform() {
    while (m_sendLeft > Rounding) {
        co_await engine::NextFrame();
        m_sendLeft -= engine::FrameTime();
    }
    SendPose(m_lastPose, EWalkAction::None);
}

void SelfPlayerBinder_MobilePhone::SendPose(const Pose& pose, EWalkAction walkAction) {
    if (!Me) return;
    Me->CurrentDirection = pose.rotation.EulerAngles();
    Me->SendStartMove(pose.position, walkAction);
    Me->CurrentPosition = pose.position;
}

/// Makes the avatar stop walking while the player stands still on a vehicle, even if the joystick last
/// reported that they walk.
void SelfPlayerBinder_MobilePhone::StopOnVehicle(const engine::Transform& origin) {
    const Pose ride{origin.LocalPosition(), origin.LocalRotation()};
    if (lastParent != origin.Parent()) {
        lastParent = origin.Parent();
        SetMoving(false);
    } else if (ride == m_poseOnVehicle) {
        SetMoving(false);
    } else {
        m_poseOnVehicle = ride;
    }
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

void SelfPlayerBinder_MobilePhone::SetMoving(bool value) {
    if (value) {
        if (!MeAvatar) {
            if (const auto& me = GlobalData::Instance().Me) MeAvatar = me->Avatar;
            LoggerUtils::Log(engine::Format("行动检测：Moving{0}, but MeAvatar == null", value));
        }
        if (MeAvatar && Joy()) MeAvatar->StartMoveSpeed(Joy()->CurSpeed());
    }
    if (value == _moving) return;
    _moving = value;
    if (!MeAvatar) return;
    if (m_jumping)
        LoggerUtils::Log("行动检测：Jumping");
    else if (value)
        MeAvatar->StartMove();
    else
        MeAvatar->StopMove();
}

// ---- Jumps

void SelfPlayerBinder_MobilePhone::SendJumpAction(EWalkAction walkAction) {
    if (walkAction == curWalkAction) return;
    curWalkAction = walkAction;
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
    if (MeAvatar) MeAvatar->StoreWalkAction(EWalkAction::None);
    m_jumping = false;
    // If the user let go of the joystick during the jump, stop the avatar, or it would run on the spot.
    if (std::exchange(m_stopsOnLanding, false) && MeAvatar) MeAvatar->StopMove();
}

}  // namespace Telvo::Zuzi::QEL::MetaCore
