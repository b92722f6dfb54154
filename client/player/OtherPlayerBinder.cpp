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

/// Waits until the object has its avatar component, then adds a collider that pointers can hit.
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
    if (!m_colliderObject) return;
    NetworkAvatar* avatar = networkAvatar();
    if (!avatar) return;
    const Vector3 head = avatar->HeadAnchor ? avatar->HeadAnchor->LocalPosition() : Vector3();
    engine::Transform& collider = m_colliderObject->Transform();
    collider.SetLocalPosition(head.Horizontal());
    collider.SetRotation({});
}

void OtherPlayerBinder::OnAvatarMutePinLoadComplete(engine::SceneObject* muteSign) {
    m_muteSign = muteSign;
    if (!muteSign || !m_colliderObject) return;
    // The collider's object follows the avatar's head and stays upright.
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

/// Raises the avatar's events for walking, so that its animation starts or stops.
void OtherPlayerBinder::SetMoving(bool value) {
    NetworkAvatar* avatar = networkAvatar();
    // The speed may have changed, even if the avatar walks already.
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

    // An avatar with a parent is on a vehicle, and moves without walking.
    const bool isOnVehicle = Transform().Parent() != nullptr;
    if (!IfCheckPositionChanged || isOnVehicle) return;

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

/// Lets the avatar stop walking after it has stood still for `StopDelay` seconds.
void OtherPlayerBinder::UpdateWhileResting() {
    if (!m_moving) return;
    m_movedLastFrame = false;  // for UpdateLanding()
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

/// When the landing after a jump is over, makes the avatar walk on or stand.
void OtherPlayerBinder::UpdateLanding() {
    if (!m_landingSecondsLeft) return;
    *m_landingSecondsLeft -= engine::FrameTime();
    if (*m_landingSecondsLeft > 0) return;
    m_landingSecondsLeft.reset();
    if (!networkAvatar()) return;

    if (m_movedLastFrame) {
        // Resume the walk's animation. SetMoving() wouldn't, since the avatar already counts as walking.
        m_avatar->StartMove();
    } else {
        SetMoving(false);
        // This raises the event for the end of the jump a second time. OnJumpEvent() ignores it.
        m_avatar->StopJump();
    }
}

// --- Players on phones and desktops

void OtherPlayerBinder_MobilePhone::OnStarted() {
    OtherPlayerBinder::OnStarted();
    const NetworkAvatar* avatar = networkAvatar();
    if (!avatar) return;
    // These devices don't track the head and hands that BodyIK would follow.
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
    // Measure from the last frame, not from LastPosition: that stays the same while the avatar only sways on
    // the spot, so the same movement would count again in every frame.
    const Vector3 position = Transform().Position();
    const Vector3 movement = position - m_lastFramePosition;
    m_lastFramePosition = position;
    // Let the legs play the animator's walk. BodyIK does that if it's told that something carries the avatar.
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
    // Always show the player standing.
    Vector3 head = avatar->HeadAnchor->LocalPosition();
    head.y = PLAYER_HEAD_HEIGHT;
    avatar->HeadAnchor->SetLocalPosition(head);

    // Put the body below the head.
    if (AvatarIK && AvatarIK->root)
        AvatarIK->root->SetPosition(avatar->HeadAnchor->Position() - Vector3{0, PLAYER_HEAD_HEIGHT, 0});
}

}  // namespace Telvo::Zuzi::QEL::MetaCore
