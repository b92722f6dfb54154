#include "client/player/laser/ControllerLaserPointer.h"

#include <cmath>

#include "client/player/rig/Player.h"

namespace Telvo::APPFramework::InputSDK {

using engine::Vector3;

void ControllerLaserPointer::OnCreated() {
    // The laser belongs to the hand to which it is attached.
    if (const auto hand = Owner().GetComponentAbove<Hand>()) gazeType = hand->gazeType;
    // The size of the mark at the end of the beam depends on its distance from the user's camera.
    if (!head && Player::IsInstanceValid()) {
        if (const auto eyes = Player::Instance()->hmdTransform()) head = eyes->GetComponent<engine::Camera>();
    }
    LaserPointer::OnCreated();
}

// ---- The dragged object

engine::Maybe<LaserDraggable> ControllerLaserPointer::CurHitLaserDraggable() {
    if (!curHitObject) return nullptr;
    const bool isKnown = m_lastHitObject == curHitObject.Get() && m_lastHitDraggable;
    if (!isKnown) {
        m_lastHitObject = curHitObject;
        m_lastHitDraggable = curHitObject->GetComponent<LaserDraggable>();
    }
    return m_lastHitDraggable.Get();
}

/// Makes the beam end at the point where the laser has grabbed the object, slightly in front of its surface.
void ControllerLaserPointer::OnLaserHoldStart(LaserDraggable& object) {
    m_draggedObject = &object;
    m_beamEndOnObject =
        object.Transform().PointToLocal(curHit.worldPosition + curHit.worldNormal * pointerDistance);
}

void ControllerLaserPointer::OnLaserHoldEnd(LaserDraggable& /*object*/) { m_draggedObject = nullptr; }

namespace {

/// Returns the point at which a laser's beam can end on an object. If the laser doesn't point at the object's
/// collider, this is the point that a ray towards the object's position hits, or the position itself.
engine::RayHit FindBeamEnd(const LaserDraggable& object, const engine::Transform& laser) {
    const Vector3 start = laser.Position();
    const Vector3 objectPosition = object.Transform().Position();
    if (const auto collider = object.GetComponent<engine::Collider>()) {
        for (const Vector3 direction : {laser.Forward(), objectPosition - start}) {
            const bool hasDirection = direction != Vector3();
            engine::RayHit hit;
            if (hasDirection && collider->Raycast({start, direction.Normalised()}, hit)) return hit;
        }
    }
    return {.collider = nullptr,
            .point = objectPosition,
            .normal = (start - objectPosition).Normalised(),
            .distance = engine::Distance(start, objectPosition)};
}

}  // namespace

void ControllerLaserPointer::DrawObj(LaserDraggable* object) {
    if (object)
        DrawObj(object, FindBeamEnd(*object, Transform()));
    else
        DrawObj(nullptr, engine::RayHit());
}

/// Bends the beam to the object.
void ControllerLaserPointer::DrawObj(LaserDraggable* object, const engine::RayHit& hit) {
    if (m_draggedObject == object) return;
    m_draggedObject = object;
    if (!object) return;  // the caller unlocks the laser

    Lock(&object->Owner());
    curHit = {};
    curHit.worldPosition = hit.point;
    curHit.worldNormal = hit.normal;
    curHit.distance = hit.distance;
}

// ---- The beam

void ControllerLaserPointer::UpdatePointer(bool hit) {
    if (hit && curHit.distance < distMax) predist = curHit.distance + eventCamera->nearPlane;
}

void ControllerLaserPointer::OnFrame() {
    UpdateCtrlPoints();
    if (pointer && pointer->Active()) ScalePointer();
}

/// Calculates the control points of the beam's curve, and places the mark (`pointer`) at its end.
void ControllerLaserPointer::UpdateCtrlPoints() {
    if (pointer) pointer->SetActive(enableRay);
    if (!enableRay) return;
    // Don't bend the beam towards an object that can't be dragged any more.
    if (m_draggedObject && !m_draggedObject->Enabled()) m_draggedObject = nullptr;

    const Vector3 end = BeamEnd();
    std::vector<Vector3>& points = m_beamCurve.m_ctrlPoints;
    points.clear();
    // In the laser's local space, the beam begins at zero.
    points.push_back(Vector3());
    if (m_draggedObject) points.push_back(BendPoint(end));
    points.push_back(end);
    if (pointer) pointer->Transform().SetLocalPosition(end);
}

/// Returns where the beam ends, in the laser's local space, where z points straight ahead.
Vector3 ControllerLaserPointer::BeamEnd() {
    if (m_draggedObject)
        return Transform().PointToLocal(m_draggedObject->Transform().PointToWorld(m_beamEndOnObject));
    if (!curHitObject) return {0, 0, distDefault};
    // On a draggable object, the beam ends slightly in front of the surface, as it does during a drag.
    if (CurHitLaserDraggable())
        return Transform().PointToLocal(curHit.worldPosition + curHit.worldNormal * pointerDistance);
    return {0, 0, predist};  // the distance of the hit
}

/// Returns the control point that bends the beam towards `end`, both in the laser's local space.
Vector3 ControllerLaserPointer::BendPoint(Vector3 end) const {
    const Vector3 middle = end / 2;
    const float angle = std::min(engine::Angle(middle, Vector3::Forward()), m_maxAngle);
    const float cosine = std::cos(angle * engine::DegreesToRadians);

    // A point straight ahead of the laser, so that the beam leaves the hand in this direction. The farther
    // the object is to the side, the farther ahead this point is.
    const Vector3 ahead = cosine != 0 ? Vector3::Forward() * (middle.Length() / cosine) : middle;
    // With a coefficient of 1, the beam bends most; with 0, it's straight.
    return ahead * m_curveCoefficient + middle * (1 - m_curveCoefficient);
}

/// Returns points along the beam, for the ControllerStick that draws it.
const std::vector<Vector3>& ControllerLaserPointer::GetKeyPoints() {
    m_keyPoints.clear();
    const int32_t segments = m_stickPointCount + 1;  // `m_stickPointCount` doesn't count the beam's two ends
    for (int32_t i = 0; i <= segments; ++i)
        m_keyPoints.push_back(m_beamCurve.GetPos(static_cast<float>(i) / static_cast<float>(segments)));
    return m_keyPoints;
}

}  // namespace Telvo::APPFramework::InputSDK
