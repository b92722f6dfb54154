#include "client/player/camera/PlayerThirdCamera.h"

#include <algorithm>

#include "client/player/PlayerControlMessages.h"
#include "engine/audio/AudioSource.h"
#include "engine/base/Log.h"
#include "engine/scene/Application.h"

namespace Telvo::Zuzi::QEL::MetaCore {

using APPFramework::InputSDK::Player;
using engine::Vector3;
using Topics = PlayerControlMessages;

namespace {

/// In metres. `Step`: distance by which the camera moves closer to the head in each attempt, while its view
/// is blocked. `LookRadius`, `ThinLook`: radii of the spheres that are cast to check the view.
constexpr float Step = 0.2f, LookRadius = 0.2f, ThinLook = 0.02f;
constexpr float LongestOffset = 100;
/// Limits for FadeAndCheckPath(), which checks whether something blocks the view. It passes through at most
/// `MostPassed` colliders that don't block the view, and goes on `SkipDistance` metres behind each hit.
constexpr int MostPassed = 8;
constexpr float SkipDistance = 0.01f;
/// The point of the player that the camera must see, relative to the rig's position.
constexpr Vector3 ViewTarget{0, 0.5f, 0};

}  // namespace

// ---- Creating and removing the camera

void PlayerThirdCamera::OnCreated() {
    m_fadingLayer = engine::layers::Mask("RaycastTransparent");
    m_obstacleLayers = m_fadingLayer | engine::layers::Mask("Wall") | engine::layers::Mask("SelfPlayer");
    if (!TransparentCtrl) TransparentCtrl = GetComponent<TransparentControl>();
    if (const auto head = Head()) {
        if (const auto camera = head->Owner().GetComponent<engine::Camera>()) ReplaceHeadCamera(*camera);
    }

    using Self = PlayerThirdCamera;
    engine::MessageBus& bus = engine::MessageBus::Get();
    bus.Subscribe(Topics::SwitchFakeFirstPersonCamera, {this, &Self::SwitchFirstPersonCamera},
                  engine::Immediately);
    bus.Subscribe(Topics::SwitchThirdPersonCamera, {this, &Self::SwitchThirdPersonCamera},
                  engine::Immediately);
    bus.Subscribe(Topics::SwitchChatChangeCamera, {this, &Self::SwitchChatChangeCamera}, engine::Immediately);
    bus.Subscribe(Topics::SetPlayerCameraOffset, {this, &Self::SetPlayerCameraOffset}, engine::Immediately);
    bus.Subscribe(Topics::ThirdCameraShowPlayer, {this, &Self::OnCamShowPlayer}, engine::Immediately);
    bus.Subscribe(Topics::ThirdCameraHidePlayer, {this, &Self::OnCamHidePlayer}, engine::Immediately);
}

/// Creates the third-person camera as a copy of the camera at the rig's head, which it replaces.
void PlayerThirdCamera::ReplaceHeadCamera(engine::Camera& headCamera) {
    engine::SceneObject* object = engine::SceneObject::Create("ThirdCamera", &Owner());
    // Take over the tag of the head's camera, since canvases in the world find the camera by this tag.
    object->SetTag(headCamera.Owner().Tag());

    thirdCamera = object->AddComponent<engine::Camera>();
    thirdCamera->CopyFrom(headCamera);
    // Also show the user's own avatar.
    thirdCamera->cullingMask |= engine::layers::Mask("SelfPlayer");
    thirdCamera->hdr = false;
    thirdCamera->farPlane = 80000;  // metres
    thirdCamera->fieldOfView = 68;  // degrees
    // Add the render pipeline's settings to the camera, if it has none.
    GetPervanAdditionalCameraData(*thirdCamera);

    // The user hears what is near the head, not near the camera: OnAfterFrame() keeps the ears there.
    engine::SceneObject* ears = engine::SceneObject::Create("Ears", object);
    ears->AddComponent<engine::AudioListener>();
    m_ears = &ears->Transform();

    m_headCamera = &headCamera;  // OnDestroyed() enables it again
    headCamera.SetEnabled(false);
    m_currentOffset = m_wantedOffset = CamOffset;
}

void PlayerThirdCamera::OnDisabled() {
    if (!TransparentCtrl) return;
    // Restore all faded objects: the second call restores those that weren't reported since the first.
    TransparentCtrl->UpdateTransparentObject();
    TransparentCtrl->RemoveUnuseTransparent();
}

void PlayerThirdCamera::OnDestroyed() {
    if (thirdCamera) thirdCamera->Owner().Destroy();
    if (m_headCamera) m_headCamera->SetEnabled(true);
}

engine::Maybe<engine::Transform> PlayerThirdCamera::Head() const {
    const auto rig = GetComponent<Player>();
    return rig ? rig->hmdTransform() : nullptr;
}

// ---- Distance, offset and kind of view

void PlayerThirdCamera::SetDistance(float value) {
    m_distance = ForceOverrideDistance ? value : std::clamp(value, m_minDistance, m_maxDistance);
    // The other views have offsets of their own.
    if (m_cameraType != CameraType::ThirdPerson) return;

    // If the camera is at the head, `m_wantedOffset` has no direction. Use the direction of `CamOffset`
    // instead.
    const bool isAtHead = m_wantedOffset == Vector3();
    const Vector3 direction = (isAtHead ? CamOffset : m_wantedOffset).Normalised();
    m_wantedOffset = direction * m_distance;
}

void PlayerThirdCamera::SetMIN_PLAYERTHIRDCAMERA_DISTANCE(float value) {
    m_minDistance = value;
    if (m_distance < value) SetDistance(value);
}

void PlayerThirdCamera::SetMAX_PLAYERTHIRDCAMERA_DISTANCE(float value) {
    m_maxDistance = value;
    if (m_distance > value) SetDistance(value);
}

/// Sets the camera's offset from the head. Also updates `m_distance`, from which the next zoom starts.
void PlayerThirdCamera::SetOffset(Vector3 offset) {
    // This is also false if a coordinate isn't a number.
    const bool isUsable = offset.Length() <= LongestOffset;
    if (!isUsable) return engine::LogError("Ignoring a camera offset that is too long");

    m_wantedOffset = offset;
    m_distance = offset.Length();
}

void PlayerThirdCamera::SwitchFirstPersonCamera() {
    m_cameraType = CameraType::FakeFirstPerson;
    // Since this is shorter than `MinDistance`, FindFreeOffset() puts the camera right next to the head.
    m_wantedOffset = {0, 0, 0.1f};
}

void PlayerThirdCamera::SwitchThirdPersonCamera() {
    m_cameraType = CameraType::ThirdPerson;
    SetOffset(CamOffset);
}

void PlayerThirdCamera::SwitchChatChangeCamera() {
    m_cameraType = CameraType::ChatChange;
    m_wantedOffset = CamOffset;
}

void PlayerThirdCamera::SetPlayerCameraOffset(const engine::Message& message) {
    const auto* offset = message.payload.Get<Vector3>();
    SetOffset(offset ? *offset : CamOffset);
}

void PlayerThirdCamera::ResetPerspective() {
    const auto rig = GetComponent<Player>();
    const auto head = Head();
    // Without a rig, there is no head either.
    if (!head) return;

    constexpr float EyeHeight = 1.6f;  // metres
    head->SetRotation({});
    head->SetLocalPosition({});
    if (rig->trackingInterliningTransform)
        rig->trackingInterliningTransform->SetLocalPosition({0, EyeHeight, 0});

    rotationX = 25;  // degrees downward
    rotationY = rig->trackingOriginTransform->Euler().y;
    engine::MessageBus::Get().Post(Topics::CameraResetPerspective);
}

// ---- Each frame

void PlayerThirdCamera::OnAfterFrame() {
    const auto head = Head();
    if (!head || !thirdCamera) return;
    UpdateRotation();
    HandleCameraCollision(head->Position());
    m_ears->SetPosition(head->Position());
}

void PlayerThirdCamera::UpdateRotation() {
    engine::Transform& camera = thirdCamera->Transform();

    // In this view, other code turns the camera.
    if (m_cameraType == CameraType::ChatChange) return;

    if (m_cameraType == CameraType::FakeFirstPerson) {
        // These angles are relative to the rig: the user can't look behind.
        rotationY = std::clamp(rotationY, -60.f, 60.f);
        rotationX = std::clamp(rotationX, -45.f, 45.f);
        camera.SetLocalEuler({rotationX, rotationY, 0});
        return;
    }

    // Looking up is negative. SetRotationXMinLimit() accepts any value, but clamp() needs a lower limit that
    // isn't above the upper one.
    const float upwardLimit = std::min(m_steepestUpwardAngle, ROTATION_X_LIMIT);
    rotationX = std::clamp(rotationX, upwardLimit, ROTATION_X_LIMIT);
    const engine::Quaternion target = engine::Quaternion::Euler({rotationX, rotationY, 0});
    if (m_turnsSmoothly) {
        const float share = engine::FrameTime() * rotSpeed;
        const Vector3 angles = Slerp(camera.Rotation(), target, share).EulerAngles();
        // Keep the camera upright: between two upright rotations, Slerp() can return a tilted one.
        camera.SetEuler({angles.x, angles.y, 0});
    } else {
        camera.SetRotation(target);
    }
}

/// Places the camera: at its wanted offset from the head, or closer if something blocks the view. Also fades
/// objects that are in the way, and hides the avatar if the camera is too close to it.
void PlayerThirdCamera::HandleCameraCollision(Vector3 head) {
    engine::Transform& camera = thirdCamera->Transform();
    const engine::Quaternion view = camera.Rotation();

    // FindFreeOffset() fades the objects that are in the way. RemoveUnuseTransparent() restores all others.
    if (TransparentCtrl) TransparentCtrl->UpdateTransparentObject();
    const Vector3 offset = FindFreeOffset(head, view);
    SetPlayerHidden(offset.Length() < MinShowDistance);
    if (TransparentCtrl) TransparentCtrl->RemoveUnuseTransparent();

    const float share = Smooth * engine::FrameTime();
    m_currentOffset = Lerp(m_currentOffset, offset, share);
    // In the view ChatChange, other code places the camera.
    if (m_cameraType != CameraType::ChatChange) camera.SetPosition(head + view * m_currentOffset);
}

/// Returns the camera's offset from the head: `m_wantedOffset`, or a shorter offset if the view is blocked
/// there. If it's blocked everywhere, the camera comes right next to the head.
Vector3 PlayerThirdCamera::FindFreeOffset(Vector3 head, const engine::Quaternion& view) {
    Vector3 offset = m_wantedOffset;
    while (offset.Length() >= MinDistance) {
        const bool isFree = DoubleViewingPosCheck(head + view * offset);
        if (isFree) return offset;

        // Another step would bring the camera past the head.
        if (offset.Length() <= Step) break;
        offset -= offset.Normalised() * Step;
    }

    // To the right of the head, above it and in front of it.
    constexpr float DistanceNextToHead = 0.19f;  // metres
    return Vector3::One().Normalised() * DistanceNextToHead;
}

/// Hides or shows the avatar: posts a topic if this has changed.
void PlayerThirdCamera::SetPlayerHidden(bool hidden) {
    if (hidden == m_isPlayerHidden) return;
    engine::MessageBus::Get().Post(hidden ? Topics::ThirdCameraHidePlayer : Topics::ThirdCameraShowPlayer);
    m_isPlayerHidden = hidden;
}

// ---- Obstacles between camera and player

bool PlayerThirdCamera::DoubleViewingPosCheck(Vector3 position) {
    return ViewingPosCheck(position) && ReverseViewingPosCheck(position);
}

bool PlayerThirdCamera::ViewingPosCheck(Vector3 position) {
    return FadeAndCheckPath(position, Transform().Position() + ViewTarget, LookRadius, nullptr);
}

/// Returns whether nothing blocks the way from the player to `position`, and fades what can fade there.
/// ViewingPosCheck() does the same for the opposite direction.
bool PlayerThirdCamera::ReverseViewingPosCheck(Vector3 position) {
    const Vector3 player = Transform().Position() + ViewTarget;
    const engine::SceneObject* self = &Owner();  // never blocks the view
    // Check with a thin sphere, too: a sphere cast misses colliders in which it starts, such as a wall on
    // which the player leans.
    return FadeAndCheckPath(player, position, LookRadius, self) &&
           FadeAndCheckPath(player, position, ThinLook, self);
}

/// Returns whether a sphere of this radius can move from one point to the other. Fades the objects on its way
/// that can fade, since they don't block it. `except` never blocks it.
bool PlayerThirdCamera::FadeAndCheckPath(Vector3 from, Vector3 to, float radius,
                                         const engine::SceneObject* except) {
    const Vector3 direction = (to - from).Normalised();
    float remaining = engine::Distance(from, to);
    // Go on behind objects that don't block the view, since there may be a wall behind a tree.
    for (int passed = 0; passed < MostPassed && remaining > 0; ++passed) {
        engine::RayHit hit;
        const bool hasHit =
            engine::physics::SphereCast({from, direction}, radius, hit, remaining, m_obstacleLayers);
        if (!hasHit) return true;

        const engine::Transform& obstacle = hit.Object().Transform();
        const bool canFade = filterRaycastTransparentObject(obstacle);
        if (canFade) {
            if (TransparentCtrl) TransparentCtrl->UpdateRayCastHit(hit);  // fades the object
        } else {
            // Also check the collider that was hit: FilterCollisionObject() checks only the object's first.
            const bool blocksView =
                !hit.collider->IsTrigger() && FilterCollisionObject(obstacle) && &hit.Object() != except;
            if (blocksView) return false;
        }

        // Start the next cast inside the object that was hit: a cast doesn't hit objects in which it starts.
        const float covered = hit.distance + SkipDistance;
        from += direction * covered;
        remaining -= covered;
    }
    // The sphere has arrived, or has passed through `MostPassed` objects.
    return true;
}

/// Returns true for objects that block the view.
bool PlayerThirdCamera::FilterCollisionObject(const engine::Transform& transform) {
    const std::string& tag = transform.Owner().Tag();
    const auto collider = transform.GetComponent<engine::Collider>();
    return tag != "SelfPlayer" && tag != "NoCheckCameraCollision" && tag != "Transparent" &&
           !(collider && collider->IsTrigger());
}

/// Returns true for objects that fade.
bool PlayerThirdCamera::filterRaycastTransparentObject(const engine::Transform& transform) {
    const engine::SceneObject& object = transform.Owner();
    return object.Layer() == RaycastTransparentLayerIndex || object.Tag() == "Transparent";
}

void PlayerThirdCamera::PlayerCheck() {
    const auto head = Head();
    if (!head) return;
    constexpr float SearchDistance = 0.5f;  // metres
    const Vector3 forward = head->Forward(), right = head->Right();
    for (const Vector3 direction : {forward, -forward, -right, right}) {
        engine::RayHit hit;
        if (engine::physics::Raycast({head->Position(), direction}, hit, SearchDistance, m_fadingLayer)) {
            if (TransparentCtrl) TransparentCtrl->UpdateRayCastHit(hit);
            return;
        }
    }
}

}  // namespace Telvo::Zuzi::QEL::MetaCore
