#include "client/player/OtherPlayerBinder.h"

#include "client/player/camera/PlayerThirdCamera.h"
#include "engine/physics/Collider.h"
#include "engine/scene/Application.h"

namespace Telvo::Zuzi::QEL::MetaCore {

using engine::Vector3;

namespace {

constexpr float RestSeconds = 0.3f, LandingSeconds = 0.8f;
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
    if (!_mainPlayerCameraTrans) {
        const auto view = engine::Scenes::Get().FindFirst<PlayerThirdCamera>();
        if (view && view->thirdCamera) _mainPlayerCameraTrans = &view->thirdCamera->Transform();
    }
    return _mainPlayerCameraTrans.Get();
}

void OtherPlayerBinder::OnStarted() {
    StartTask(BindAvatar());
    LastPosition = Transform().Position();
    LastLocalPosition = Transform().LocalPosition();
}

engine::Task<> OtherPlayerBinder::BindAvatar() {
    while (!networkAvatar()) co_await engine::NextFrame();
    m_avatar->OnJumpEvent += {this, &OtherPlayerBinder::OnJumpEvent};

    playerColliderObj = engine::SceneObject::Create("PlayerCollider", &Owner());
    PlaceCollider();
    const auto capsule = playerColliderObj->AddComponent<engine::CapsuleCollider>();
    capsule->SetCapsule({0, PLAYER_HEAD_HEIGHT / 2, 0}, ColliderRadius, PLAYER_HEAD_HEIGHT);
    capsule->SetTrigger(true);
}

void OtherPlayerBinder::OnDestroyed() {
    if (m_avatar) m_avatar->OnJumpEvent -= {this, &OtherPlayerBinder::OnJumpEvent};
}

/// Puts the avatar's collider below its head, and keeps the collider upright even on a vehicle that leans.
void OtherPlayerBinder::PlaceCollider() {
    if (!playerColliderObj || !networkAvatar()) return;
    const Vector3 head = m_avatar->HeadAnchor ? m_avatar->HeadAnchor->LocalPosition() : Vector3();
    engine::Transform& collider = playerColliderObj->Transform();
    collider.SetLocalPosition(head.Horizontal());
    collider.SetRotation({});
}

void OtherPlayerBinder::OnAvatarMutePinLoadComplete(engine::SceneObject* muteSign) {
    avatarMuteUIObject = muteSign;
    if (!muteSign || !playerColliderObj) return;
    muteSign->SetParent(playerColliderObj.Get(), false);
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
    if (!IfCheckPositionChanged || Transform().Parent()) return;
    if (CheckPositionEqual(LastPosition, Transform().Position()))
        UpdateWhileResting();
    else
        UpdateWhileMoving();
    UpdateLanding();
}

void OtherPlayerBinder::UpdateWhileMoving() {
    const double now = engine::Now();
    const double passed = now - std::exchange(m_lastStep, now);
    const Vector3 position = Transform().Position();
    if (passed > 0 && passed < LongPause)
        m_speed = engine::Distance(position, LastPosition) / static_cast<float>(passed);
    m_stepped = true;
    LastPosition = position;
    LastLocalPosition = Transform().LocalPosition();
    SetMoving(true);
    m_restLeft = RestSeconds;
}

void OtherPlayerBinder::UpdateWhileResting() {
    if (!m_moving) return;
    m_stepped = false;
    m_restLeft -= engine::FrameTime();
    if (m_restLeft <= 0) SetMoving(false);
}

// --- Jumps

void OtherPlayerBinder::OnJumpEvent(bool isJumping) {
    if (isJumping == m_jumping) return;
    m_jumping = isJumping;
    // If the next jump begins before the landing is over, cancel the landing.
    m_landingLeft.reset();
    if (!isJumping) m_landingLeft = LandingSeconds;
}

void OtherPlayerBinder::UpdateLanding() {
    if (!m_landingLeft) return;
    *m_landingLeft -= engine::FrameTime();
    if (*m_landingLeft > 0) return;
    m_landingLeft.reset();
    if (!networkAvatar()) return;
    if (m_stepped) return m_avatar->StartMove();
    SetMoving(false);
    m_avatar->StopJump();
}

// --- Players on phones and desktops

void OtherPlayerBinder_MobilePhone::OnStarted() {
    OtherPlayerBinder::OnStarted();
    const auto body = networkAvatar() ? networkAvatar()->Owner().GetComponentBelow<BodyIK>(true) : nullptr;
    if (body) body->SetEnabled(false);
}

// --- Players with a headset

void OtherPlayerBinder_VR::OnStarted() {
    OtherPlayerBinder::OnStarted();
    if (!AvatarIK) AvatarIK = GetComponent<BodyIK>();
    m_place = Transform().Position();
}

void OtherPlayerBinder_VR::OnFrame() {
    // Measure the movement since the last frame. LastPosition isn't updated while the avatar only sways on
    // the spot: a movement that is measured from there would count again in every frame, and the feet would
    // keep sliding.
    const Vector3 position = Transform().Position(), way = position - std::exchange(m_place, position);
    if (AvatarIK && !(way == Vector3())) AvatarIK->AddPlatformMotion({way, {}, position});
    OtherPlayerBinder::OnFrame();
}

bool OtherPlayerBinder_VR::CheckPositionEqual(Vector3 a, Vector3 b) const {
    return engine::Distance(a, b) <= Sway;
}

void OtherPlayerBinder_VR::OnAfterFrame() {
    const NetworkAvatar* avatar = networkAvatar();
    if (!avatar || !avatar->HeadAnchor) return;
    Vector3 head = avatar->HeadAnchor->LocalPosition();
    head.y = PLAYER_HEAD_HEIGHT;
    avatar->HeadAnchor->SetLocalPosition(head);
    if (AvatarIK && AvatarIK->root)
        AvatarIK->root->SetPosition(avatar->HeadAnchor->Position() - Vector3{0, PLAYER_HEAD_HEIGHT, 0});
}

}  // namespace Telvo::Zuzi::QEL::MetaCore
