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
    SetDragged(m_isDragged);
}

void LaserDraggable::SetDragged(bool dragged) {
    m_isDragged = dragged;
    if (!m_usePhysics) return;

    // Make mesh colliders convex during the drag (see `m_collidersMadeConvex`).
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
    const bool isAlreadyDragged = m_isDragged && m_laser;
    if (isAlreadyDragged) return;
    m_laser = VR::LaserPointerProvider::GetLaserPointer(type);
    if (!m_laser) return;

    // Store where the object and the grabbed point are relative to the laser.
    const engine::Transform& laser = m_laser->Transform();
    const engine::Transform& own = Transform();
    m_grabbedPointGoal = m_laser->pointerData.currentHit.worldPosition;
    m_positionAtLaser = laser.PointToLocal(own.Position());
    m_rotationAtLaser = laser.Rotation().Inverse() * own.Rotation();
    m_grabbedPointAtLaser = laser.PointToLocal(m_grabbedPointGoal);
    m_lastLaserPosition = laser.Position();
    m_lastLaserDirection = laser.Forward();

    SetDragged(true);
    m_grabbedPointOnObject = own.PointToLocal(m_grabbedPointGoal);
    m_lastLaserToObject = own.Position() - laser.Position();

    // The beam of a hand's laser bends towards the object.
    const auto beam = dynamic_cast<ControllerLaserPointer*>(m_laser.Get());
    if (beam && beam->EnableRay()) beam->OnLaserHoldStart(*this);
    OnDragStart.Raise(*this, type, TargetPosition());
}

void LaserDraggable::OnDrag(GazeType type) {
    Teleport::OnDrag(type);
    if (!IsDraggedBy(type)) return;
    UpdateHitPosition();
    OnDragUpdate.Raise(*this, type, TargetPosition(), m_laser->Transform().Rotation() * m_rotationAtLaser);
}

void LaserDraggable::OnEndDrag(GazeType type) {
    Teleport::OnEndDrag(type);
    if (!IsDraggedBy(type)) return;
    UpdateHitPosition();
    SetDragged(false);
    const auto beam = dynamic_cast<ControllerLaserPointer*>(m_laser.Get());
    if (beam) beam->OnLaserHoldEnd(*this);
    OnDragEnd.Raise(*this, type, TargetPosition());
    m_laser = nullptr;
}

bool LaserDraggable::IsDraggedBy(GazeType type) const { return m_laser && m_laser->gazeType == type; }

Vector3 LaserDraggable::TargetPosition() const {
    return m_laser->Transform().PointToWorld(m_positionAtLaser);
}

void LaserDraggable::UpdateHitPosition() {
    PushAlongRay();
    m_grabbedPointGoal = m_laser->Transform().PointToWorld(m_grabbedPointAtLaser);
}

/// Makes the object move along the ray `ZDragScale` times as far as the hand. The object's position is stored
/// relative to the laser, so it already follows the hand. This function adds the rest of the way.
void LaserDraggable::PushAlongRay() {
    const engine::Transform& laser = m_laser->Transform();
    const Vector3 handMove = laser.Position() - m_lastLaserPosition;
    // Use the ray's mean direction, since it may have turned.
    const Vector3 direction = (m_lastLaserDirection + laser.Forward()) / 2;
    m_lastLaserPosition = laser.Position();
    m_lastLaserDirection = laser.Forward();
    if (direction == Vector3()) return;

    // Convert the way along the ray to the laser's local space, in which both positions are stored.
    const float moveAlongRay = Dot(handMove, direction) / direction.SquaredLength();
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

std::optional<Vector3> LaserDraggable::SlideAlong(Vector3 move) const {
    const auto body = GetComponent<engine::Rigidbody>();
    if (!body) return move;

    /// Additional length of a sweep in metres, so that it also hits obstacles that the object touches.
    constexpr float Skin = 0.001f;
    constexpr float ShortestMove = 1e-5f;
    constexpr int MostSweeps = 10;
    for (int i = 0; i < MostSweeps; ++i) {
        const float length = move.Length();
        if (length <= ShortestMove) return std::nullopt;
        const auto hits = engine::physics::Sweep(*body, move / length, length + Skin, m_collideLayerMask);
        if (hits.empty()) return move;

        // Take back the part of the move that leads into the obstacle, or half of it if that part is long.
        // The next sweep checks the new move.
        const Vector3 normal = hits.front().normal;
        float depth = -Dot(move, normal);
        if (depth >= 0.01f) depth /= 2;
        move += normal * depth;
    }
    return std::nullopt;
}

}  // namespace Telvo::APPFramework::InputSDK
