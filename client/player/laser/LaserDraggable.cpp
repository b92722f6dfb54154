#include "client/player/laser/LaserDraggable.h"

#include <algorithm>

#include "client/player/laser/ControllerLaserPointer.h"
#include "engine/scene/Application.h"

namespace Telvo::APPFramework::InputSDK {

using engine::Dot;
using engine::Quaternion;
using engine::Vector3;

// ---- Preparing the object

void LaserDraggable::OnCreated() {
    if (!m_targetTransform) m_targetTransform = &Transform();
}

void LaserDraggable::OnEnabled() {
    const bool needsRigidbody = m_usePhysics && !GetComponent<engine::Rigidbody>();
    if (needsRigidbody) Owner().AddComponent<engine::Rigidbody>()->freezeRotation = true;
}

void LaserDraggable::OnDisabled() {
    if (m_usePhysics && m_destroyRigidbodyWhenDisable) {
        if (const auto body = GetComponent<engine::Rigidbody>()) body->Remove();
    }
    // This doesn't end a drag: only the laser does, by OnEndDrag(). It only makes those mesh colliders convex
    // that were added during the drag.
    SetDragged(m_isDragged);
}

void LaserDraggable::SetDragged(bool dragged) {
    m_isDragged = dragged;
    if (!m_usePhysics) return;

    // Make mesh colliders convex during the drag, since SlideAlong() can only sweep convex shapes.
    if (dragged) {
        for (engine::MeshCollider* collider : Owner().GetComponentsBelow<engine::MeshCollider>()) {
            if (collider->Convex()) continue;
            collider->SetConvex(true);
            m_collidersMadeConvex.emplace_back(collider);
        }
    } else {
        for (const auto& collider : std::exchange(m_collidersMadeConvex, {})) {
            if (collider) collider->SetConvex(false);
        }
    }
}

// ---- Events of the laser

// The point at which the laser grabbed the object is stored three times: relative to the laser, relative to
// the object, and as `m_grabbedPointGoal`, the position in the world to which the laser pulls it. OnFrame()
// moves the object until the point is there.

void LaserDraggable::OnBeginDrag(GazeType type) {
    Teleport::OnBeginDrag(type);
    // Only one laser at a time can drag the object.
    const bool isAlreadyDragged = m_isDragged && m_laser;
    if (isAlreadyDragged) return;
    m_laser = VR::LaserPointerProvider::GetLaserPointer(type);
    if (!m_laser) return;

    // Store where the object, the grabbed point and the laser are relative to each other.
    const engine::Transform& laser = m_laser->Transform();
    const engine::Transform& own = Transform();
    const Vector3 grabbedPoint = m_laser->pointerData.currentHit.worldPosition;
    m_positionAtLaser = laser.PointToLocal(own.Position());
    m_rotationAtLaser = laser.Rotation().Inverse() * own.Rotation();
    m_grabbedPointAtLaser = laser.PointToLocal(grabbedPoint);
    m_lastLaserPosition = laser.Position();
    m_lastLaserDirection = laser.Forward();
    m_grabbedPointOnObject = own.PointToLocal(grabbedPoint);
    m_lastLaserToObject = own.Position() - laser.Position();

    m_grabbedPointGoal = grabbedPoint;  // the laser doesn't pull the object anywhere yet
    SetDragged(true);

    // The beam of a hand's laser bends towards the object.
    const auto beam = dynamic_cast<ControllerLaserPointer*>(m_laser.Get());
    const bool isBeamOn = beam && beam->EnableRay();
    if (isBeamOn) beam->OnLaserHoldStart(*this);
    OnDragStart.Raise(*this, type, GoalPosition());
}

/// Updates the position to which the laser pulls the object. OnFrame() moves the object there.
void LaserDraggable::OnDrag(GazeType type) {
    Teleport::OnDrag(type);
    if (!IsDraggedBy(type)) return;
    UpdateDragGoal();
    // The rotation that the object would have if it turned with the laser.
    const Quaternion rotation = m_laser->Transform().Rotation() * m_rotationAtLaser;
    OnDragUpdate.Raise(*this, type, GoalPosition(), rotation);
}

void LaserDraggable::OnEndDrag(GazeType type) {
    Teleport::OnEndDrag(type);
    if (!IsDraggedBy(type)) return;
    UpdateDragGoal();
    SetDragged(false);
    const auto beam = dynamic_cast<ControllerLaserPointer*>(m_laser.Get());
    if (beam) beam->OnLaserHoldEnd(*this);
    OnDragEnd.Raise(*this, type, GoalPosition());
    m_laser = nullptr;
}

bool LaserDraggable::IsDraggedBy(GazeType type) const { return m_laser && m_laser->gazeType == type; }

/// Returns the position to which the laser pulls the object.
Vector3 LaserDraggable::GoalPosition() const { return m_laser->Transform().PointToWorld(m_positionAtLaser); }

/// Updates where the laser pulls the object, after the laser has moved.
void LaserDraggable::UpdateDragGoal() {
    PushAlongRay();
    m_grabbedPointGoal = m_laser->Transform().PointToWorld(m_grabbedPointAtLaser);
}

/// If the hand moves along the ray, moves the object `ZDragScale` times as far. The object already moves once
/// as far, since its position is stored relative to the laser. This function adds the rest.
void LaserDraggable::PushAlongRay() {
    const engine::Transform& laser = m_laser->Transform();
    const Vector3 handMove = laser.Position() - m_lastLaserPosition;
    // Use the ray's mean direction, since it may have turned.
    const Vector3 direction = (m_lastLaserDirection + laser.Forward()) / 2;
    m_lastLaserPosition = laser.Position();
    m_lastLaserDirection = laser.Forward();
    if (direction == Vector3()) return;

    // How far the hand has moved along the ray, in metres, since `direction` is about a metre long.
    const float moveAlongRay = Dot(handMove, direction) / direction.SquaredLength();
    // Convert the rest of the way to the laser's local space, in which both positions are stored.
    const float push = (ZDragScale - 1) * moveAlongRay / laser.WorldScale().z;
    m_grabbedPointAtLaser.z += push;
    m_positionAtLaser.z += push;

    // Don't let the grabbed point come too close to the laser.
    const float missing = NearestDragDistance - m_grabbedPointAtLaser.z;
    if (missing > 0) {
        m_grabbedPointAtLaser.z = NearestDragDistance;
        m_positionAtLaser.z += missing;
    }
}

// ---- Following the laser

/// Moves `m_targetTransform`, by default this object's own transform, after the laser. Doesn't move it faster
/// than `m_followSpeed`, nor through obstacles.
void LaserDraggable::OnFrame() {
    if (!m_isDragged || !m_laser) return;
    // The laser pulls the grabbed point of the object to `m_grabbedPointGoal`.
    const Vector3 offset = m_grabbedPointGoal - Transform().PointToWorld(m_grabbedPointOnObject);
    if (offset == Vector3()) return;

    const Quaternion oldRotation = m_targetTransform->Rotation();
    const Vector3 oldLaserToObject = m_lastLaserToObject;
    if (m_updateRotate) TurnWithHand();

    const float longestMove = std::max(m_followSpeed, 0.0f) * engine::FrameTime();
    const bool reachesGoal = offset.Length() < longestMove;
    Vector3 move = reachesGoal ? offset : offset.Normalised() * longestMove;
    if (m_usePhysics) {
        const std::optional<Vector3> freeMove = SlideAlong(move);
        if (!freeMove) {
            // Obstacles block the object, so it doesn't turn either.
            m_targetTransform->SetRotation(oldRotation);
            m_lastLaserToObject = oldLaserToObject;
            return;
        }
        move = *freeMove;
    }
    m_targetTransform->SetPosition(m_targetTransform->Position() + move);
}

/// Turns `m_targetTransform`, by default this object's own transform, by the angle by which the hand has
/// moved around the object since the last call.
void LaserDraggable::TurnWithHand() {
    const Vector3 laserToObject = Transform().Position() - m_laser->Transform().Position();
    Vector3 from = m_lastLaserToObject;
    Vector3 to = laserToObject;
    if (!m_updateRotateXZ) {
        // Turn only about the vertical axis.
        from = engine::ProjectOnPlane(from, Vector3::Up());
        to = engine::ProjectOnPlane(to, Vector3::Up());
    }
    m_targetTransform->SetRotation(Quaternion::FromTo(from, to) * m_targetTransform->Rotation());
    m_lastLaserToObject = laserToObject;
}

/// Returns `move`, diverted so that the object slides along obstacles. Returns std::nullopt if they block the
/// move completely, or if `MostSweeps` attempts find no free way.
std::optional<Vector3> LaserDraggable::SlideAlong(Vector3 move) const {
    const auto body = GetComponent<engine::Rigidbody>();
    if (!body) return move;

    // Additional length of a sweep in metres, so that it also hits obstacles that the object touches.
    constexpr float Skin = 0.001f;
    constexpr float ShortestMove = 1e-5f, LongDepth = 0.01f;  // metres
    constexpr int MostSweeps = 10;
    for (int i = 0; i < MostSweeps; ++i) {
        const float length = move.Length();
        if (length <= ShortestMove) return std::nullopt;
        const auto hits = engine::physics::Sweep(*body, move / length, length + Skin, m_collideLayerMask);
        if (hits.empty()) return move;

        // Take back `depth`, the part of the move that leads into the obstacle. If it's long, take back only
        // half, so that the object can still come closer to the obstacle. The next sweep checks the new move.
        const Vector3 normal = hits.front().normal;
        float depth = -Dot(move, normal);
        if (depth >= LongDepth) depth /= 2;
        move += normal * depth;
    }
    return std::nullopt;
}

}  // namespace Telvo::APPFramework::InputSDK
