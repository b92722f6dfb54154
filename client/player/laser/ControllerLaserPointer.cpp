#include "client/player/laser/ControllerLaserPointer.h"

#include <cmath>

#include "client/player/rig/Player.h"

namespace Telvo::APPFramework::InputSDK {

using engine::Vector3;

void ControllerLaserPointer::OnCreated() {
    if (const auto hand = Owner().GetComponentAbove<Hand>()) gazeType = hand->gazeType;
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
    const Vector3 goal = object.Transform().Position();
    if (const auto collider = object.GetComponent<engine::Collider>()) {
        for (const Vector3 direction : {laser.Forward(), goal - start}) {
            const bool hasDirection = direction != Vector3();
            engine::RayHit hit;
            if (hasDirection && collider->Raycast({start, direction.Normalised()}, hit)) return hit;
        }
    }
    return {/*collider=*/nullptr, goal, (start - goal).Normalised(), engine::Distance(start, goal)};
}

}  // namespace

void ControllerLaserPointer::DrawObj(LaserDraggable* object) {
    if (object)
        DrawObj(object, FindBeamEnd(*object, Transform()));
    else
        DrawObj(nullptr, engine::RayHit());
}

/// Makes the beam end at `hit` on the object, and locks the laser to the object. With null, only releases the
/// beam from the former object.
void ControllerLaserPointer::DrawObj(LaserDraggable* object, const engine::RayHit& hit) {
    if (m_draggedObject == object) return;
    m_draggedObject = object;
    if (!object) return;

    // The laser may not point at the object, so lock it there and set the end of its beam.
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

void ControllerLaserPointer::UpdateCtrlPoints() {
    if (pointer) pointer->SetActive(enableRay);
    if (!enableRay) return;
    if (m_draggedObject && !m_draggedObject->Enabled()) m_draggedObject = nullptr;

    const Vector3 end = BeamEnd();
    std::vector<Vector3>& points = m_beamCurve.m_ctrlPoints;
    points.clear();
    points.push_back(Vector3());
    if (m_draggedObject) points.push_back(BendPoint(end));
    points.push_back(end);
    if (pointer) pointer->Transform().SetLocalPosition(end);
}

Vector3 ControllerLaserPointer::BeamEnd() {
    if (m_draggedObject)
        return Transform().PointToLocal(m_draggedObject->Transform().PointToWorld(m_beamEndOnObject));
    if (!curHitObject) return {0, 0, distDefault};
    if (CurHitLaserDraggable())
        return Transform().PointToLocal(curHit.worldPosition + curHit.worldNormal * pointerDistance);
    return {0, 0, predist};
}

Vector3 ControllerLaserPointer::BendPoint(Vector3 end) const {
    const Vector3 middle = end / 2;
    const float angle = std::min(engine::Angle(middle, Vector3::Forward()), m_maxAngle);
    const float cosine = std::cos(angle * engine::DegreesToRadians);

    // A point straight ahead of the laser, so that the beam leaves the hand in this direction. The farther
    // the object is to the side, the farther ahead this point is.
    const Vector3 ahead = cosine != 0 ? Vector3::Forward() * (middle.Length() / cosine) : middle;
    return ahead * m_curveCoefficient + middle * (1 - m_curveCoefficient);
}

const std::vector<Vector3>& ControllerLaserPointer::GetKeyPoints() {
    m_keyPoints.clear();
    const int32_t segments = m_stickPointCount + 1;
    for (int32_t i = 0; i <= segments; ++i)
        m_keyPoints.push_back(m_beamCurve.GetPos(static_cast<float>(i) / static_cast<float>(segments)));
    return m_keyPoints;
}

}  // namespace Telvo::APPFramework::InputSDK
