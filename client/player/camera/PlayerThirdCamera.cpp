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
/// Limits for IsPathFree(), which checks whether something blocks the view. It passes through at most
/// `MostPassed` colliders that don't block the view, and goes on `SkipDistance` metres behind each hit.
constexpr int MostPassed = 8;
constexpr float SkipDistance = 0.01f;
/// The point of the player that the camera must see, relative to the rig's position.
constexpr Vector3 ViewTarget{0, 0.5f, 0};

}  // namespace

// ---- Creating and removing the camera

void PlayerThirdCamera::OnCreated() {
    TransparentLayer = engine::layers::Mask("RaycastTransparent");
    CamraCheckLayer = TransparentLayer | engine::layers::Mask("Wall") | engine::layers::Mask("SelfPlayer");
    if (!TransparentCtrl) TransparentCtrl = GetComponent<TransparentControl>();
    if (const auto head = Head()) {
        if (const auto camera = head->Owner().GetComponent<engine::Camera>()) MakeCamera(*camera);
    }

    engine::MessageBus& bus = engine::MessageBus::Get();
    bus.Subscribe(Topics::SwitchFakeFirstPersonCamera, {this, &PlayerThirdCamera::SwitchFirstPersonCamera},
                  true);
    bus.Subscribe(Topics::SwitchThirdPersonCamera, {this, &PlayerThirdCamera::SwitchThirdPersonCamera}, true);
    bus.Subscribe(Topics::SwitchChatChangeCamera, {this, &PlayerThirdCamera::SwitchChatChangeCamera}, true);
    bus.Subscribe(Topics::SetPlayerCameraOffset, {this, &PlayerThirdCamera::SetPlayerCameraOffset}, true);
    bus.Subscribe(Topics::ThirdCameraShowPlayer, {this, &PlayerThirdCamera::OnCamShowPlayer}, true);
    bus.Subscribe(Topics::ThirdCameraHidePlayer, {this, &PlayerThirdCamera::OnCamHidePlayer}, true);
}

void PlayerThirdCamera::MakeCamera(engine::Camera& head) {
    engine::SceneObject* object = engine::SceneObject::Create("ThirdCamera", &Owner());
    // Take over the tag of the head's camera, since canvases in the world find the camera by this tag.
    object->SetTag(head.Owner().Tag());
    thirdCamera = object->AddComponent<engine::Camera>();
    thirdCamera->CopyFrom(head);
    thirdCamera->cullingMask |= engine::layers::Mask("SelfPlayer");
    thirdCamera->hdr = false;
    thirdCamera->farPlane = 80000;
    thirdCamera->fieldOfView = 68;
    GetPervanAdditionalCameraData(*thirdCamera);
    m_ears = &engine::SceneObject::Create("Ears", object)->AddComponent<engine::AudioListener>()->Transform();
    m_headCamera = &head;
    head.SetEnabled(false);
    smoothCamOffset = targetCamOffset = CamOffset;
}

void PlayerThirdCamera::OnDisabled() {
    if (!TransparentCtrl) return;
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
    _distance = ForceOverrideDistance ? value : std::clamp(value, _min_distance, _max_distance);
    // If the camera is at the head, `targetCamOffset` has no direction. Use the direction of `CamOffset`
    // instead.
    const Vector3 way = targetCamOffset == Vector3() ? CamOffset : targetCamOffset;
    if (_cameraType == CameraType::ThirdPerson) targetCamOffset = way.Normalised() * _distance;
}

void PlayerThirdCamera::SetMIN_PLAYERTHIRDCAMERA_DISTANCE(float value) {
    _min_distance = value;
    if (_distance < value) SetDistance(value);
}

void PlayerThirdCamera::SetMAX_PLAYERTHIRDCAMERA_DISTANCE(float value) {
    _max_distance = value;
    if (_distance > value) SetDistance(value);
}

/// Sets the camera's offset from the head. Also updates `_distance`, from which the next zoom starts.
void PlayerThirdCamera::SetOffset(Vector3 offset) {
    if (!(offset.Length() <= LongestOffset))
        return engine::LogError("Ignoring a camera offset that is too long");
    targetCamOffset = offset;
    _distance = offset.Length();
}

void PlayerThirdCamera::SwitchFirstPersonCamera() {
    _cameraType = CameraType::FakeFirstPerson;
    targetCamOffset = {0, 0, 0.1f};
}

void PlayerThirdCamera::SwitchThirdPersonCamera() {
    _cameraType = CameraType::ThirdPerson;
    SetOffset(CamOffset);
}

void PlayerThirdCamera::SwitchChatChangeCamera() {
    _cameraType = CameraType::ChatChange;
    targetCamOffset = CamOffset;
}

void PlayerThirdCamera::SetPlayerCameraOffset(const engine::Message& message) {
    const auto* offset = message.payload.Get<Vector3>();
    SetOffset(offset ? *offset : CamOffset);
}

void PlayerThirdCamera::ResetPerspective() {
    const auto rig = GetComponent<Player>();
    const auto head = Head();
    if (!head) return;
    head->SetRotation({});
    head->SetLocalPosition({});
    if (rig->trackingInterliningTransform) rig->trackingInterliningTransform->SetLocalPosition({0, 1.6f, 0});
    rotationX = 25;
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
    if (_cameraType == CameraType::ChatChange) return;
    if (_cameraType == CameraType::FakeFirstPerson) {
        rotationY = std::clamp(rotationY, -60.f, 60.f);
        rotationX = std::clamp(rotationX, -45.f, 45.f);
        camera.SetLocalEuler({rotationX, rotationY, 0});
        return;
    }
    rotationX = std::clamp(rotationX, std::min(_rotationXMinLimit, ROTATION_X_LIMIT), ROTATION_X_LIMIT);
    const engine::Quaternion target = engine::Quaternion::Euler({rotationX, rotationY, 0});
    if (!_rotLerp) return camera.SetRotation(target);
    const float part = engine::FrameTime() * rotSpeed;
    const Vector3 angles = Slerp(camera.Rotation(), target, part).EulerAngles();
    camera.SetEuler({angles.x, angles.y, 0});
}

void PlayerThirdCamera::HandleCameraCollision(Vector3 head) {
    engine::Transform& camera = thirdCamera->Transform();
    const engine::Quaternion view = camera.Rotation();
    if (TransparentCtrl) TransparentCtrl->UpdateTransparentObject();

    Vector3 offset = targetCamOffset;
    bool isFree = false;
    // Stop when the offset is at most one step long: another step would bring the camera past the head.
    while (offset.Length() >= MinDistance && !(isFree = DoubleViewingPosCheck(head + view * offset)) &&
           offset.Length() > Step)
        offset -= offset.Normalised() * Step;
    if (!isFree) offset = Vector3::One().Normalised() * 0.19f;
    PostPlayerHidden(offset.Length() < MinShowDistance);

    if (TransparentCtrl) TransparentCtrl->RemoveUnuseTransparent();
    const float part = Smooth * engine::FrameTime();
    smoothCamOffset = Lerp(smoothCamOffset, offset, part);
    if (_cameraType != CameraType::ChatChange) camera.SetPosition(head + view * smoothCamOffset);
}

void PlayerThirdCamera::PostPlayerHidden(bool hidden) {
    if (hidden == _hidePlayer) return;
    engine::MessageBus::Get().Post(hidden ? Topics::ThirdCameraHidePlayer : Topics::ThirdCameraShowPlayer);
    _hidePlayer = hidden;
}

// ---- Obstacles between camera and player

bool PlayerThirdCamera::DoubleViewingPosCheck(Vector3 position) {
    return ViewingPosCheck(position) && ReverseViewingPosCheck(position);
}

bool PlayerThirdCamera::ViewingPosCheck(Vector3 position) {
    return IsPathFree(position, Transform().Position() + ViewTarget, LookRadius, nullptr);
}

bool PlayerThirdCamera::ReverseViewingPosCheck(Vector3 position) {
    const Vector3 sight = Transform().Position() + ViewTarget;
    // Check with a thin sphere, too: a sphere cast misses colliders in which it starts, such as a wall on
    // which the player leans.
    return IsPathFree(sight, position, LookRadius, &Owner()) &&
           IsPathFree(sight, position, ThinLook, &Owner());
}

bool PlayerThirdCamera::IsPathFree(Vector3 from, Vector3 to, float radius,
                                   const engine::SceneObject* except) {
    const Vector3 way = (to - from).Normalised();
    float left = engine::Distance(from, to);
    // Go on behind objects that don't block the view, since there may be a wall behind a tree.
    for (int passed = 0; passed < MostPassed && left > 0; ++passed) {
        engine::RayHit hit;
        if (!engine::physics::SphereCast({from, way}, radius, hit, left, CamraCheckLayer)) return true;
        const engine::Transform& met = hit.Object().Transform();
        if (filterRaycastTransparentObject(met)) {
            if (TransparentCtrl) TransparentCtrl->UpdateRayCastHit(hit);
        } else if (!hit.collider->IsTrigger() && FilterCollisionObject(met) && &hit.Object() != except) {
            return false;
        }
        // Start the next cast inside the object that was hit: a cast doesn't hit objects in which it starts.
        from += way * (hit.distance + SkipDistance);
        left -= hit.distance + SkipDistance;
    }
    return true;
}

bool PlayerThirdCamera::FilterCollisionObject(const engine::Transform& transform) {
    const std::string& tag = transform.Owner().Tag();
    const auto collider = transform.GetComponent<engine::Collider>();
    return tag != "SelfPlayer" && tag != "NoCheckCameraCollision" && tag != "Transparent" &&
           !(collider && collider->IsTrigger());
}

bool PlayerThirdCamera::filterRaycastTransparentObject(const engine::Transform& transform) {
    const engine::SceneObject& object = transform.Owner();
    return object.Layer() == RaycastTransparentLayerIndex || object.Tag() == "Transparent";
}

void PlayerThirdCamera::PlayerCheck() {
    const auto head = Head();
    if (!head) return;
    const Vector3 forward = head->Forward(), right = head->Right();
    for (const Vector3 way : {forward, -forward, -right, right}) {
        engine::RayHit hit;
        if (!engine::physics::Raycast({head->Position(), way}, hit, 0.5f, TransparentLayer)) continue;
        if (TransparentCtrl) TransparentCtrl->UpdateRayCastHit(hit);
        return;
    }
}

}  // namespace Telvo::Zuzi::QEL::MetaCore
