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

/// Adds a visible shape to a handle, the marker that shows where a controller points.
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

void InputSDKCreator::Init(Player* /*player*/, SceneObject* Interlining, SceneObject* Head,
                           SceneObject* /*leftEye*/, SceneObject* /*rightEye*/, HeadController* headCtrl,
                           MotionController* motionCtrl, std::span<Hand* const> hands, Hand* /*leftHand*/,
                           Hand* /*rightHand*/, InputManager* /*inputManager*/) {
    AddInputController<InputController_KeyCode>(headCtrl, motionCtrl, Interlining);
    // A CameraCtrl tells scene scripts which pointer its object belongs to.
    if (Head) AddComponent<CameraCtrl>(*Head)->gazeType = Teleport::GazeType::Reticle;
    for (Hand* hand : hands) {
        SceneObject* handle = CreateHandle();  // shows where the controller points
        handle->SetParent(&hand->Owner());
        // SetParent() has kept the handle's pose in the world. Place it in the hand.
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
