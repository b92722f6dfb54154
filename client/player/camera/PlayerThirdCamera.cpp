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

/// Metres: how much an offset is shortened at a time, and how thick a look is.
constexpr float Step = 0.2f, LookRadius = 0.2f, ThinLook = 0.02f;
constexpr float LongestOffset = 100;
/// How many things a look passes, and how far into each of them it goes on.
constexpr int MostPassed = 8;
constexpr float Past = 0.01f;
/// Above the rig: whom the camera has to see.
constexpr Vector3 Sight{0, 0.5f, 0};

}  // namespace

// ---- The camera's own object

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
    // Canvases in the world look for the camera by this tag.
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

// ---- What it is asked for

void PlayerThirdCamera::SetDistance(float value) {
    _distance = ForceOverrideDistance ? value : std::clamp(value, _min_distance, _max_distance);
    // What has come to the head still knows which way it goes back.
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

/// The distance goes along, or the next zoom would jump.
void PlayerThirdCamera::SetOffset(Vector3 offset) {
    if (!(offset.Length() <= LongestOffset)) return engine::LogError("No camera can stand so far away");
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
    Turn();
    HandleCameraCollision(head->Position());
    m_ears->SetPosition(head->Position());
}

void PlayerThirdCamera::Turn() {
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
    // What is no longer than a step would come out on the other side of the head.
    while (offset.Length() >= MinDistance && !(isFree = DoubleViewingPosCheck(head + view * offset)) &&
           offset.Length() > Step)
        offset -= offset.Normalised() * Step;
    if (!isFree) offset = Vector3::One().Normalised() * 0.19f;
    Report(offset.Length() < MinShowDistance);

    if (TransparentCtrl) TransparentCtrl->RemoveUnuseTransparent();
    const float part = Smooth * engine::FrameTime();
    smoothCamOffset = Lerp(smoothCamOffset, offset, part);
    if (_cameraType != CameraType::ChatChange) camera.SetPosition(head + view * smoothCamOffset);
}

void PlayerThirdCamera::Report(bool hidden) {
    if (hidden == _hidePlayer) return;
    engine::MessageBus::Get().Post(hidden ? Topics::ThirdCameraHidePlayer : Topics::ThirdCameraShowPlayer);
    _hidePlayer = hidden;
}

// ---- What is in the way

bool PlayerThirdCamera::DoubleViewingPosCheck(Vector3 position) {
    return ViewingPosCheck(position) && ReverseViewingPosCheck(position);
}

bool PlayerThirdCamera::ViewingPosCheck(Vector3 position) {
    return IsFree(position, Transform().Position() + Sight, LookRadius, nullptr);
}

bool PlayerThirdCamera::ReverseViewingPosCheck(Vector3 position) {
    const Vector3 sight = Transform().Position() + Sight;
    // Whoever leans on a wall touches it already, and a thick look doesn't meet what it starts in.
    return IsFree(sight, position, LookRadius, &Owner()) && IsFree(sight, position, ThinLook, &Owner());
}

bool PlayerThirdCamera::IsFree(Vector3 from, Vector3 to, float radius, const engine::SceneObject* except) {
    const Vector3 way = (to - from).Normalised();
    float left = engine::Distance(from, to);
    // There may be a wall behind a tree, and a parasol behind a chair.
    for (int passed = 0; passed < MostPassed && left > 0; ++passed) {
        engine::RayHit hit;
        if (!engine::physics::SphereCast({from, way}, radius, hit, left, CamraCheckLayer)) return true;
        const engine::Transform& met = hit.Object().Transform();
        if (filterRaycastTransparentObject(met)) {
            if (TransparentCtrl) TransparentCtrl->UpdateRayCastHit(hit);
        } else if (!hit.collider->IsTrigger() && FilterCollisionObject(met) && &hit.Object() != except) {
            return false;
        }
        // Nothing is met by a look that starts inside it.
        from += way * (hit.distance + Past);
        left -= hit.distance + Past;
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
