#include "client/player/OtherPlayerBinder.h"

#include "client/player/camera/PlayerThirdCamera.h"
#include "engine/physics/Collider.h"
#include "engine/scene/Application.h"

namespace Telvo::Zuzi::QEL::MetaCore {

using engine::Vector3;

namespace {

/// In seconds. `StopDelay`: how long an avatar must stand still until it stops walking.
constexpr float StopDelay = 0.3f, LandingDuration = 0.8f;
/// After a pause of at least this many seconds, an avatar's first movement isn't used to measure its speed:
/// the measured time would include the pause.
constexpr double LongPause = 0.5;
constexpr float SmallestLocalMove = 0.005f;
/// A player with a headset who moves by at most this many metres only sways on the spot, and doesn't count as
/// walking.
constexpr float Sway = 0.05f;
constexpr float ColliderRadius = 0.17f;
constexpr Vector3 MuteSignPlace{0, 2.1f, 0};

}  // namespace

NetworkAvatar* OtherPlayerBinder::networkAvatar() {
    if (!m_avatar) m_avatar = GetComponent<NetworkAvatar>();
    return m_avatar.Get();
}

engine::Maybe<engine::Transform> OtherPlayerBinder::mainPlayerCameraTrans() {
    if (!m_cameraTransform) {
        const auto view = engine::Scenes::Get().FindFirst<PlayerThirdCamera>();
        if (view && view->thirdCamera) m_cameraTransform = &view->thirdCamera->Transform();
    }
    return m_cameraTransform.Get();
}

void OtherPlayerBinder::OnStarted() {
    StartTask(BindAvatar());
    LastPosition = Transform().Position();
    LastLocalPosition = Transform().LocalPosition();
}

engine::Task<> OtherPlayerBinder::BindAvatar() {
    while (!networkAvatar()) co_await engine::NextFrame();
    m_avatar->OnJumpEvent += {this, &OtherPlayerBinder::OnJumpEvent};

    m_colliderObject = engine::SceneObject::Create("PlayerCollider", &Owner());
    PlaceCollider();
    const auto capsule = m_colliderObject->AddComponent<engine::CapsuleCollider>();
    capsule->SetCapsule({0, PLAYER_HEAD_HEIGHT / 2, 0}, ColliderRadius, PLAYER_HEAD_HEIGHT);
    capsule->SetTrigger(true);
}

void OtherPlayerBinder::OnDestroyed() {
    if (m_avatar) m_avatar->OnJumpEvent -= {this, &OtherPlayerBinder::OnJumpEvent};
}

/// Puts the avatar's collider below its head, and keeps the collider upright even on a vehicle that leans.
void OtherPlayerBinder::PlaceCollider() {
    if (!m_colliderObject || !networkAvatar()) return;
    const Vector3 head = m_avatar->HeadAnchor ? m_avatar->HeadAnchor->LocalPosition() : Vector3();
    engine::Transform& collider = m_colliderObject->Transform();
    collider.SetLocalPosition(head.Horizontal());
    collider.SetRotation({});
}

void OtherPlayerBinder::OnAvatarMutePinLoadComplete(engine::SceneObject* muteSign) {
    m_muteSign = muteSign;
    if (!muteSign || !m_colliderObject) return;
    muteSign->SetParent(m_colliderObject.Get(), /*keepWorld=*/false);
    muteSign->Transform().SetLocalPosition(MuteSignPlace);
    muteSign->Transform().SetLocalEuler({0, 180, 0});
}

// --- Walking

bool OtherPlayerBinder::CheckPositionEqual(Vector3 a, Vector3 b) const {
    return a.x == b.x && a.y == b.y && a.z == b.z;
}

bool OtherPlayerBinder::CheckPlayerLocalPosChanged() const {
    return engine::Distance(Transform().LocalPosition(), LastLocalPosition) > SmallestLocalMove;
}

void OtherPlayerBinder::SetMoving(bool value) {
    NetworkAvatar* avatar = networkAvatar();
    // Report the speed even if the avatar walks already, since it may have changed.
    if (value && avatar) avatar->StartMoveSpeed(m_speed);

    if (value == m_moving) return;
    m_moving = value;
    if (!avatar) return;
    if (value)
        avatar->StartMove();
    else
        avatar->StopMove();
}

void OtherPlayerBinder::OnFrame() {
    PlaceCollider();

    // An avatar with a parent is on a vehicle.
    const bool isCarried = Transform().Parent() != nullptr;
    if (!IfCheckPositionChanged || isCarried) return;

    if (CheckPositionEqual(LastPosition, Transform().Position()))
        UpdateWhileResting();
    else
        UpdateWhileMoving();
    UpdateLanding();
}

void OtherPlayerBinder::UpdateWhileMoving() {
    const double now = engine::Now();
    const double secondsSinceMove = now - m_lastMoveTime;
    m_lastMoveTime = now;

    const Vector3 position = Transform().Position();
    // After a long pause, keep the former speed: the elapsed time includes the pause.
    const bool canMeasureSpeed = secondsSinceMove > 0 && secondsSinceMove < LongPause;
    if (canMeasureSpeed)
        m_speed = engine::Distance(position, LastPosition) / static_cast<float>(secondsSinceMove);

    m_movedLastFrame = true;
    LastPosition = position;
    LastLocalPosition = Transform().LocalPosition();
    SetMoving(true);
    // Moves arrive with gaps between them, so the avatar goes on walking for a moment after each of them.
    m_secondsUntilStop = StopDelay;
}

void OtherPlayerBinder::UpdateWhileResting() {
    if (!m_moving) return;
    m_movedLastFrame = false;
    m_secondsUntilStop -= engine::FrameTime();
    if (m_secondsUntilStop <= 0) SetMoving(false);
}

// --- Jumps

void OtherPlayerBinder::OnJumpEvent(bool isJumping) {
    if (isJumping == m_jumping) return;
    m_jumping = isJumping;
    // If the next jump begins before the landing is over, cancel the landing.
    m_landingSecondsLeft.reset();
    if (!isJumping) m_landingSecondsLeft = LandingDuration;
}

void OtherPlayerBinder::UpdateLanding() {
    if (!m_landingSecondsLeft) return;
    *m_landingSecondsLeft -= engine::FrameTime();
    if (*m_landingSecondsLeft > 0) return;
    m_landingSecondsLeft.reset();
    if (!networkAvatar()) return;

    // The landing is over: walk on, or stand.
    if (m_movedLastFrame) {
        m_avatar->StartMove();
    } else {
        SetMoving(false);
        m_avatar->StopJump();
    }
}

// --- Players on phones and desktops

void OtherPlayerBinder_MobilePhone::OnStarted() {
    OtherPlayerBinder::OnStarted();
    const NetworkAvatar* avatar = networkAvatar();
    if (!avatar) return;
    const auto body = avatar->Owner().GetComponentBelow<BodyIK>(/*withInactive=*/true);
    if (body) body->SetEnabled(false);
}

// --- Players with a headset

void OtherPlayerBinder_VR::OnStarted() {
    OtherPlayerBinder::OnStarted();
    if (!AvatarIK) AvatarIK = GetComponent<BodyIK>();
    m_lastFramePosition = Transform().Position();
}

void OtherPlayerBinder_VR::OnFrame() {
    // Measure the movement since the last frame. LastPosition isn't updated while the avatar only sways on
    // the spot: a movement that is measured from there would count again in every frame, and the feet would
    // keep sliding.
    const Vector3 position = Transform().Position();
    const Vector3 movement = position - m_lastFramePosition;
    m_lastFramePosition = position;
    if (AvatarIK && movement != Vector3())
        AvatarIK->AddPlatformMotion({.way = movement, .turn = {}, .pivot = position});

    OtherPlayerBinder::OnFrame();
}

bool OtherPlayerBinder_VR::CheckPositionEqual(Vector3 a, Vector3 b) const {
    return engine::Distance(a, b) <= Sway;
}

void OtherPlayerBinder_VR::OnAfterFrame() {
    const NetworkAvatar* avatar = networkAvatar();
    if (!avatar || !avatar->HeadAnchor) return;
    // Keep the head at the same height, however high the player's headset is.
    Vector3 head = avatar->HeadAnchor->LocalPosition();
    head.y = PLAYER_HEAD_HEIGHT;
    avatar->HeadAnchor->SetLocalPosition(head);

    // Put the body below the head.
    if (AvatarIK && AvatarIK->root)
        AvatarIK->root->SetPosition(avatar->HeadAnchor->Position() - Vector3{0, PLAYER_HEAD_HEIGHT, 0});
}

}  // namespace Telvo::Zuzi::QEL::MetaCore
