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
    if (_curHitObject != curHitObject.Get() || !_curHitLaserDraggable) {
        _curHitObject = curHitObject;
        _curHitLaserDraggable = curHitObject->GetComponent<LaserDraggable>();
    }
    return _curHitLaserDraggable.Get();
}

void ControllerLaserPointer::OnLaserHoldStart(LaserDraggable& dragObj) {
    m_dragObj = &dragObj;
    m_rayPeakLocalPos =
        dragObj.Transform().PointToLocal(curHit.worldPosition + curHit.worldNormal * pointerDistance);
}

void ControllerLaserPointer::OnLaserHoldEnd(LaserDraggable& /*dragObj*/) { m_dragObj = nullptr; }

void ControllerLaserPointer::DrawObj(LaserDraggable* dragObj) {
    engine::RayHit hit;
    if (!dragObj) return DrawObj(nullptr, hit);
    const Vector3 start = Transform().Position(), goal = dragObj->Transform().Position();
    const auto collider = dragObj->GetComponent<engine::Collider>();
    const auto meets = [&](Vector3 direction) {
        return collider && !(direction == Vector3()) &&
               collider->Raycast({start, direction.Normalised()}, hit);
    };
    if (!meets(Transform().Forward()) && !meets(goal - start))
        hit = {nullptr, goal, (start - goal).Normalised(), engine::Distance(start, goal)};
    DrawObj(dragObj, hit);
}

void ControllerLaserPointer::DrawObj(LaserDraggable* dragObj, const engine::RayHit& hit) {
    if (dragObj ? m_dragObj == dragObj : !m_dragObj) return;
    m_dragObj = dragObj;
    if (!dragObj) return;
    Lock(&dragObj->Owner());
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
    if (m_dragObj && !m_dragObj->Enabled()) m_dragObj = nullptr;

    std::vector<Vector3>& points = m_bezier.m_ctrlPoints;
    points.clear();
    points.push_back({});
    Vector3 end;
    if (m_dragObj) {
        end = Transform().PointToLocal(m_dragObj->Transform().PointToWorld(m_rayPeakLocalPos));
        const Vector3 half = end / 2;
        const float angle = std::min(engine::Angle(half, Vector3::Forward()), m_maxAngle);
        const float slope = std::cos(angle * engine::DegreesToRadians);
        const Vector3 ahead = slope != 0 ? Vector3::Forward() * (half.Length() / slope) : half;
        points.push_back(ahead * m_curveCoefficient + half * (1 - m_curveCoefficient));
    } else if (!curHitObject) {
        end = {0, 0, distDefault};
    } else if (CurHitLaserDraggable()) {
        end = Transform().PointToLocal(curHit.worldPosition + curHit.worldNormal * pointerDistance);
    } else {
        end = {0, 0, predist};
    }
    points.push_back(end);
    if (pointer) pointer->Transform().SetLocalPosition(end);
}

const std::vector<Vector3>& ControllerLaserPointer::GetKeyPoints() {
    m_keyPointsCache.clear();
    const int32_t parts = m_stickPointCount + 1;
    for (int32_t i = 0; i <= parts; ++i)
        m_keyPointsCache.push_back(m_bezier.GetPos(static_cast<float>(i) / static_cast<float>(parts)));
    return m_keyPointsCache;
}

}  // namespace Telvo::APPFramework::InputSDK
