#include "client/player/rig/InputSDKCreator.h"

#include "client/player/rig/CameraCtrl.h"
#include "client/player/rig/InputController_KeyCode.h"
#include "engine/render/Camera.h"
#include "engine/render/Renderer.h"
#include "engine/render/Shapes.h"

namespace Telvo::APPFramework::InputSDK {

using engine::SceneObject;
using engine::Vector3;

namespace {

constexpr Vector3 HandleSize{0.05f, 0.05f, 0.05f};

void AddPart(SceneObject& handle, const char* name, engine::Asset<engine::Mesh> mesh, Vector3 position,
             Vector3 size) {
    SceneObject* part = SceneObject::Create(name, &handle);
    part->Transform().SetLocalPose(position, {}, size);
    const auto renderer = part->AddComponent<engine::MeshRenderer>();
    renderer->SetMesh(std::move(mesh));
    renderer->SetSharedMaterial(
        engine::Asset<engine::Material>::Make(engine::Shader::Find("Standard"), handle.Name()));
}

}  // namespace

/// Adds the missing parts of the rig. Callers pass the whole rig, but only some of its parts are needed.
void InputSDKCreator::Init(Player* /*player*/, SceneObject* Interlining, SceneObject* Head,
                           SceneObject* /*leftEye*/, SceneObject* /*rightEye*/, HeadController* headCtrl,
                           MotionController* motionCtrl, std::span<Hand* const> hands, Hand* /*leftHand*/,
                           Hand* /*rightHand*/, InputManager* /*inputManager*/) {
    AddInputController<InputController_KeyCode>(headCtrl, motionCtrl, Interlining);
    if (Head) AddComponent<CameraCtrl>(*Head)->gazeType = Teleport::GazeType::Reticle;
    for (Hand* hand : hands) {
        // The handle is a marker that shows where the controller points.
        SceneObject* handle = CreateHandle();
        handle->SetParent(&hand->Owner());
        handle->Transform().SetLocalPose({}, {}, HandleSize);
        AddComponent<CameraCtrl>(hand->Owner())->gazeType = hand->gazeType;
    }
}

SceneObject* InputSDKCreator::CreateHandle() {
    SceneObject* handle = SceneObject::Create("Handle");
    handle->Transform().SetLocalScale(HandleSize);
    AddPart(*handle, "Sphere", engine::shapes::Ball(), {}, Vector3::One());
    AddPart(*handle, "Cube", engine::shapes::Cube(), {0, 0, -1}, {0.5f, 0.5f, 1});
    return handle;
}

void InputSDKCreator::ResetTransform(Transform* t) {
    if (t) t->SetLocalPose({}, {}, Vector3::One());
}

void InputSDKCreator::SetParentAndResetTransform(Transform* t, Transform* parent) {
    if (!t) return;
    t->Owner().SetParent(parent ? &parent->Owner() : nullptr);
    ResetTransform(t);
}

/// Switches off HDR for the camera on `eye`. Doesn't change its anti-aliasing, since the pipeline's settings
/// control that for all cameras.
void InputSDKCreator::ResetCamera(SceneObject* eye) {
    const auto camera = eye ? eye->GetComponent<engine::Camera>() : nullptr;
    if (camera) camera->hdr = false;
}

void InputSDKCreator::DestoryObject(SceneObject* obj) {
    if (obj) obj->Destroy();
}

}  // namespace Telvo::APPFramework::InputSDK
