#include "client/player/rig/LaserPointer.h"

#include <algorithm>
#include <cmath>

#include "client/player/rig/TouchEventModule.h"
#include "engine/render/Renderer.h"
#include "engine/render/Shapes.h"

namespace Telvo::VR {

using engine::SceneObject;
using engine::Vector2;
using engine::Vector3;
using engine::ui::TouchPhase;

// ---- Lifecycle

void LaserPointer::OnCreated() {
    // Unless the scene has set `pointer`, the mark at the end of the ray, create it, or find it by its
    // PointerEvent.
    if (!pointer && pointerPrefab) pointer = engine::Instantiate(pointerPrefab->Root(), &Owner());
    if (!pointer) {
        const auto mark = Owner().GetComponentBelow<PointerEvent>(/*withInactive=*/true);
        if (mark) pointer = &mark->Owner();
    }
    if (pointer) InitMark();
    if (!head) head = Owner().GetComponentAbove<engine::Camera>();
}

/// Stores the scale of `pointer`, the mark at the end of the ray, and gives the mark a mesh if it has none.
void LaserPointer::InitMark() {
    pointerBaseScale = pointer->Transform().LocalScale();

    const auto renderer = pointer->GetComponent<engine::Renderer>();
    const bool needsMesh = renderer && !renderer->Mesh();
    if (!needsMesh) return;
    // The mark of a gaze is drawn by a shader, on a square. All other marks are balls.
    const bool isGaze = gazeType == GazeType::Reticle || gazeType == GazeType::ReticleCountDown;
    renderer->SetMesh(isGaze ? engine::shapes::Square() : engine::shapes::Ball());
}

void LaserPointer::OnStarted() {
    eventCamera = GetComponent<engine::Camera>();
    if (!eventCamera) {
        eventCamera = Owner().AddComponent<engine::Camera>();
        // Disable the camera, since it's only for raycasts and draws nothing.
        eventCamera->SetEnabled(false);
    }
    eventCamera->farPlane = distMax;

    physicsRaycaster = GetComponent<engine::PhysicsRayCaster>();
    if (!physicsRaycaster) {
        physicsRaycaster = Owner().AddComponent<engine::PhysicsRayCaster>();
        // Disable the ray caster, so that the event system doesn't use it for the mouse and for fingers.
        physicsRaycaster->SetEnabled(false);
    }
    physicsRaycaster->eventMask = layerMask;

    // While somebody needs the ray, it has to be enabled; see AddRayRef().
    if (rayRefCount > 0) enableRay = true;
}

void LaserPointer::OnEnabled() { LaserPointerProvider::AddLaserPointer(*this); }
void LaserPointer::OnDisabled() { LaserPointerProvider::RemoveLaserPointer(*this); }

// ---- Enabling and locking

void LaserPointer::AddRayRef() {
    ++rayRefCount;
    // The count is still 0 or less if ReleaseRayRef() was called first.
    if (rayRefCount > 0) enableRay = true;
}

void LaserPointer::ReleaseRayRef() {
    --rayRefCount;
    if (rayRefCount == 0) enableRay = false;
}

void LaserPointer::Lock(SceneObject* targetObject) {
    m_isLocked = true;
    LaserPointerProvider::Lock(*this, targetObject);
}

engine::Maybe<PointerEvent> LaserPointer::pointerEvent() const {
    const auto own = pointer ? pointer->GetComponent<PointerEvent>() : nullptr;
    return own ? own : Owner().GetComponentBelow<PointerEvent>(/*withInactive=*/true);
}

// ---- Direction of the ray

/// Turns the ray so that it passes through this pixel of the user's view.
void LaserPointer::LookAt(Vector2 pixel) {
    const float width = static_cast<float>(head->PixelWidth());
    const float height = static_cast<float>(head->PixelHeight());
    // Height of the visible area at a distance of one metre from the camera.
    const float viewHeight = 2 * std::tan(head->fieldOfView * engine::DegreesToRadians / 2);
    const Vector3 direction{(pixel.x - width / 2) / height * viewHeight,
                            (pixel.y - height / 2) / height * viewHeight, 1};
    Transform().SetLocalPose({}, engine::Quaternion::LookRotation(direction), Transform().LocalScale());
    LaserScreenPosition = pixel;
}

void LaserPointer::UpdateLaserTransform() {
    if (eventCamera) {
        ScreenCenterPosition = {static_cast<float>(eventCamera->PixelWidth()) / 2,
                                static_cast<float>(eventCamera->PixelHeight()) / 2};
    }

    raycastEnable = true;
    if (gazeType == GazeType::Mouse && head) {
        LookAt(engine::ui::InputSource::Current().MousePosition());
    } else if (gazeType == GazeType::Touch && head) {
        FollowTouch();
    } else {
        // The rays of gazes and hands point where their parent, the head or the hand, points.
        Transform().SetLocalPose(/*position=*/{}, /*rotation=*/{}, Transform().LocalScale());
    }
}

/// Points the ray at the finger. Without a finger on the screen, the pointer can't hit anything.
void LaserPointer::FollowTouch() {
    // All touch pointers share this module, so choose the finger each time.
    TouchEventModule& touches = TouchEventModule::Instance();
    touches.SetTouchID(id);
    const auto touch = touches.CurrentTouch();
    raycastEnable = touch.has_value();
    if (!touch) return;

    // Don't turn the ray when the finger is lifted: it still points where the finger was in the last frame.
    const bool isLifted = touch->phase == TouchPhase::Ended || touch->phase == TouchPhase::Cancelled;
    if (isLifted)
        LaserScreenPosition = touch->position;
    else
        LookAt(touch->position);
}

// ---- The mark

void LaserPointer::UpdatePointer(bool bHit) {
    if (pointer) pointer->SetActive(raycastEnable);

    // Beyond its range, the ray counts as hitting nothing.
    const bool isHitWithinRange = bHit && curHit.distance < distMax;
    if (isHitWithinRange) predist = curHit.distance;
    if (!pointer) return;

    if (isHitWithinRange) {
        // Place the mark slightly behind the hit; see `pointerDistance`.
        const Vector3 direction = (curHit.worldPosition - Transform().Position()).Normalised();
        pointer->Transform().SetLocalPosition(
            Transform().PointToLocal(curHit.worldPosition + direction * pointerDistance));
    } else {
        pointer->Transform().SetLocalPosition({0, 0, distDefault});
    }
    ScalePointer();
}

void LaserPointer::ScalePointer() {
    if (!pointer || !head) return;
    // Tangent of half of 120 degrees, the field of view for which `pointerScaleCoefficient` is meant.
    constexpr float ReferenceTangent = 1.7320509f;
    const float distance = engine::Distance(pointer->Transform().Position(), head->Transform().Position());
    const float scale = pointerScaleCoefficient * distance *
                        std::tan(head->fieldOfView * engine::DegreesToRadians / 2) / ReferenceTangent;
    pointer->Transform().SetLocalScale(pointerBaseScale * std::max(scale, pointerMinScale));
}

// ---- The list of enabled pointers

void LaserPointerProvider::AddLaserPointer(LaserPointer& pointer) {
    onAddLaserPointer.Raise(pointer);
    LaserPointers.push_back(&pointer);
}

void LaserPointerProvider::RemoveLaserPointer(LaserPointer& pointer) {
    const auto found = std::find(LaserPointers.begin(), LaserPointers.end(), &pointer);
    if (found != LaserPointers.end()) LaserPointers.erase(found);
    onRemoveLaserPointer.Raise(pointer);
}

engine::Maybe<LaserPointer> LaserPointerProvider::GetLaserPointer(Teleport::GazeType type) {
    const auto found = std::find_if(LaserPointers.begin(), LaserPointers.end(),
                                    [&](const LaserPointer* pointer) { return pointer->gazeType == type; });
    return found == LaserPointers.end() ? nullptr : *found;
}

}  // namespace Telvo::VR
