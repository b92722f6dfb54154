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
    if (!m_usePhysics || GetComponent<engine::Rigidbody>()) return;
    Owner().AddComponent<engine::Rigidbody>()->freezeRotation = true;
}

void LaserDraggable::OnDisabled() {
    if (m_usePhysics && m_destroyRigidbodyWhenDisable) {
        if (const auto body = GetComponent<engine::Rigidbody>()) body->Remove();
    }
    SetDragged(m_beDragged);
}

void LaserDraggable::SetDragged(bool dragged) {
    m_beDragged = dragged;
    if (!m_usePhysics) return;
    if (dragged) {
        for (engine::MeshCollider* collider : Owner().GetComponentsBelow<engine::MeshCollider>()) {
            if (collider->Convex()) continue;
            collider->SetConvex(true);
            m_convexChangedMeshCols.emplace_back(collider);
        }
    } else {
        for (const auto& collider : std::exchange(m_convexChangedMeshCols, {})) {
            if (collider) collider->SetConvex(false);
        }
    }
}

// ---- Events of the laser

void LaserDraggable::OnBeginDrag(GazeType type) {
    Teleport::OnBeginDrag(type);
    if (m_beDragged && curDraggingLaser) return;
    curDraggingLaser = VR::LaserPointerProvider::GetLaserPointer(type);
    if (!curDraggingLaser) return;
    const engine::Transform &laser = curDraggingLaser->Transform(), &own = Transform();
    m_hitPos = curDraggingLaser->pointerData.currentHit.worldPosition;
    transLocalPosition = laser.PointToLocal(own.Position());
    transLocalRotation = laser.Rotation().Inverse() * own.Rotation();
    intersectionLocalPosition = laser.PointToLocal(m_hitPos);
    lastLaserPos = laser.Position();
    lastLaserDirection = laser.Forward();
    SetDragged(true);
    m_followerHitLocalPos = own.PointToLocal(m_hitPos);
    m_lastHandForward = own.Position() - laser.Position();
    const auto stick = dynamic_cast<ControllerLaserPointer*>(curDraggingLaser.Get());
    if (stick && stick->EnableRay()) stick->OnLaserHoldStart(*this);
    OnDragStart.Raise(*this, type, TargetPosition());
}

void LaserDraggable::OnDrag(GazeType type) {
    Teleport::OnDrag(type);
    if (!curDraggingLaser || curDraggingLaser->gazeType != type) return;
    PushAlongRay();
    m_hitPos = curDraggingLaser->Transform().PointToWorld(intersectionLocalPosition);
    OnDragUpdate.Raise(*this, type, TargetPosition(),
                       curDraggingLaser->Transform().Rotation() * transLocalRotation);
}

void LaserDraggable::OnEndDrag(GazeType type) {
    Teleport::OnEndDrag(type);
    if (!curDraggingLaser || curDraggingLaser->gazeType != type) return;
    PushAlongRay();
    m_hitPos = curDraggingLaser->Transform().PointToWorld(intersectionLocalPosition);
    SetDragged(false);
    const auto stick = dynamic_cast<ControllerLaserPointer*>(curDraggingLaser.Get());
    if (stick) stick->OnLaserHoldEnd(*this);
    OnDragEnd.Raise(*this, type, TargetPosition());
    curDraggingLaser = nullptr;
}

Vector3 LaserDraggable::TargetPosition() const {
    return curDraggingLaser->Transform().PointToWorld(transLocalPosition);
}

/// Makes the object move along the ray `ZDragScale` times as far as the hand. The object's position is stored
/// relative to the laser, so it already follows the hand. This function adds the rest of the way.
void LaserDraggable::PushAlongRay() {
    const engine::Transform& laser = curDraggingLaser->Transform();
    const Vector3 direction = (lastLaserDirection + laser.Forward()) / 2;
    if (!(direction == Vector3())) {
        const float way = Dot(laser.Position() - lastLaserPos, direction) / direction.SquaredLength();
        const float push = (ZDragScale - 1) * way / laser.WorldScale().z;
        intersectionLocalPosition.z += push;
        transLocalPosition.z += push;
        const float missing = NearestDragDistance - intersectionLocalPosition.z;
        if (missing > 0) {
            intersectionLocalPosition.z = NearestDragDistance;
            transLocalPosition.z += missing;
        }
    }
    lastLaserPos = laser.Position();
    lastLaserDirection = laser.Forward();
}

// ---- Following the laser

void LaserDraggable::OnFrame() {
    if (!m_beDragged || !curDraggingLaser) return;
    const Vector3 offset = m_hitPos - Transform().PointToWorld(m_followerHitLocalPos);
    if (offset == Vector3()) return;
    const Quaternion rotation = m_targetTransform->Rotation();
    const Vector3 handForward = m_lastHandForward;
    if (m_updateRotate) TurnWithHand();

    const float step = std::max(m_followSpeed, 0.0f) * engine::FrameTime();
    Vector3 move = offset.Length() < step ? offset : offset.Normalised() * step;
    if (m_usePhysics) {
        const auto free = SlideAlong(move);
        if (!free) {
            m_targetTransform->SetRotation(rotation);
            m_lastHandForward = handForward;
            return;
        }
        move = *free;
    }
    m_targetTransform->SetPosition(m_targetTransform->Position() + move);
}

void LaserDraggable::TurnWithHand() {
    const Vector3 to = Transform().Position() - curDraggingLaser->Transform().Position();
    const auto flat = [&](Vector3 v) {
        return m_updateRotateXZ ? v : engine::ProjectOnPlane(v, Vector3::Up());
    };
    m_targetTransform->SetRotation(Quaternion::FromTo(flat(m_lastHandForward), flat(to)) *
                                   m_targetTransform->Rotation());
    m_lastHandForward = to;
}

std::optional<Vector3> LaserDraggable::SlideAlong(Vector3 move) const {
    const auto body = GetComponent<engine::Rigidbody>();
    if (!body) return move;
    /// Additional length of a sweep in metres, so that it also hits obstacles that the object touches.
    constexpr float Skin = 0.001f;
    constexpr int MostSweeps = 10;
    for (int i = 0; i < MostSweeps; ++i) {
        const float length = move.Length();
        if (length <= 1e-5f) return std::nullopt;
        const auto hits = engine::physics::Sweep(*body, move / length, length + Skin, m_collideLayerMask);
        if (hits.empty()) return move;
        float into = -Dot(move, hits.front().normal);
        if (into >= 0.01f) into /= 2;
        move += hits.front().normal * into;
    }
    return std::nullopt;
}

}  // namespace Telvo::APPFramework::InputSDK
