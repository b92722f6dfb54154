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
    if (!pointer && pointerPrefab) pointer = engine::Instantiate(pointerPrefab->Root(), &Owner());
    if (!pointer) {
        if (const auto mark = Owner().GetComponentBelow<PointerEvent>(true)) pointer = &mark->Owner();
    }
    if (pointer) {
        pointerBaseScale = pointer->Transform().LocalScale();
        // If the mark at the end of the ray has no mesh, give it one: a ball, or for a gaze a square on which
        // a shader draws the mark.
        const auto shown = pointer->GetComponent<engine::Renderer>();
        const bool gazes = gazeType == GazeType::Reticle || gazeType == GazeType::ReticleCountDown;
        if (shown && !shown->Mesh())
            shown->SetMesh(gazes ? engine::shapes::Square() : engine::shapes::Ball());
    }
    if (!head) head = Owner().GetComponentAbove<engine::Camera>();
}

void LaserPointer::OnStarted() {
    eventCamera = GetComponent<engine::Camera>();
    if (!eventCamera) {
        eventCamera = Owner().AddComponent<engine::Camera>();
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
    if (rayRefCount > 0) enableRay = true;
}

void LaserPointer::OnEnabled() { LaserPointerProvider::AddLaserPointer(*this); }
void LaserPointer::OnDisabled() { LaserPointerProvider::RemoveLaserPointer(*this); }

// ---- Enabling and locking

void LaserPointer::AddRayRef() {
    if (++rayRefCount > 0) enableRay = true;
}

void LaserPointer::ReleaseRayRef() {
    if (rayRefCount-- == 1) enableRay = false;
}

void LaserPointer::Lock(SceneObject* targetObject) {
    rayPointerInLocked = true;
    LaserPointerProvider::Lock(*this, targetObject);
}

engine::Maybe<PointerEvent> LaserPointer::pointerEvent() const {
    const auto own = pointer ? pointer->GetComponent<PointerEvent>() : nullptr;
    return own ? own : Owner().GetComponentBelow<PointerEvent>(true);
}

// ---- Direction of the ray

void LaserPointer::LookAt(Vector2 pixel) {
    const float width = static_cast<float>(head->PixelWidth()),
                height = static_cast<float>(head->PixelHeight());
    const float slope = 2 * std::tan(head->fieldOfView * engine::DegreesToRadians / 2);
    const Vector3 direction{(pixel.x - width / 2) / height * slope, (pixel.y - height / 2) / height * slope,
                            1};
    Transform().SetLocalPose({}, engine::Quaternion::LookRotation(direction), Transform().LocalScale());
    LaserScreenPosition = pixel;
}

void LaserPointer::UpdateLaserTransform() {
    if (eventCamera) {
        ScreenCenterPosition = {static_cast<float>(eventCamera->PixelWidth()) / 2,
                                static_cast<float>(eventCamera->PixelHeight()) / 2};
    }
    raycastEnable = true;
    if (gazeType == GazeType::Mouse && head)
        return LookAt(engine::ui::InputSource::Current().MousePosition());
    if (gazeType == GazeType::Touch && head) {
        TouchEventModule& source = TouchEventModule::Instance();
        source.SetTouchID(id);
        const auto touch = source.CurrentTouch();
        raycastEnable = touch.has_value();
        if (!touch) return;
        if (touch->phase == TouchPhase::Ended || touch->phase == TouchPhase::Cancelled)
            LaserScreenPosition = touch->position;
        else
            LookAt(touch->position);
        return;
    }
    Transform().SetLocalPose({}, {}, Transform().LocalScale());
}

// ---- The mark

void LaserPointer::UpdatePointer(bool bHit) {
    if (pointer) pointer->SetActive(raycastEnable);
    if (bHit && curHit.distance < distMax) {
        predist = curHit.distance;
        if (!pointer) return;
        const Vector3 way = (curHit.worldPosition - Transform().Position()).Normalised();
        pointer->Transform().SetLocalPosition(
            Transform().PointToLocal(curHit.worldPosition + way * pointerDistance));
    } else if (pointer) {
        pointer->Transform().SetLocalPosition({0, 0, distDefault});
    }
    ScalePointer();
}

void LaserPointer::ScalePointer() {
    if (!pointer || !head) return;
    // Tangent of half of 120 degrees, the field of view for which `pointerScaleCoefficient` is meant.
    constexpr float Wide = 1.7320509f;
    const float distance = engine::Distance(pointer->Transform().Position(), head->Transform().Position());
    const float scale = pointerScaleCoefficient * distance *
                        std::tan(head->fieldOfView * engine::DegreesToRadians / 2) / Wide;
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
