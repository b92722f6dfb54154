#pragma once

#include <optional>

#include "client/player/rig/LaserPointer.h"
#include "engine/physics/Physics.h"

namespace Telvo::APPFramework::InputSDK {

/// An object that lasers can drag. The point at which the laser grabbed the object stays on the laser's ray.
/// If the user moves the hand along the ray, the object moves away or comes closer. With `m_usePhysics`, the
/// object can't pass through obstacles, but slides along them.
class LaserDraggable : public Teleport {
public:
    using DragEvent = engine::Event<LaserDraggable&, GazeType, engine::Vector3>;
    using DragEventEx = engine::Event<LaserDraggable&, GazeType, engine::Vector3, engine::Quaternion>;

    /// The transform that lasers move. If null at the start, this object's own transform is used.
    engine::Ref<engine::Transform> m_targetTransform;
    /// Highest speed at which the object follows the laser, in metres per second.
    float m_followSpeed = 20;
    /// With `m_updateRotate`, the object turns with the hand, but only about the vertical axis. With
    /// `m_updateRotateXZ` as well, it turns about all axes.
    bool m_updateRotate = false, m_updateRotateXZ = false;
    bool m_usePhysics = false;
    uint32_t m_collideLayerMask = engine::layers::All;
    bool m_destroyRigidbodyWhenDisable = true;
    /// `ZDragScale`: if the hand moves along the ray, the object moves this many times as far.
    /// `NearestDragDistance`: smallest distance between the laser and the grabbed point, in metres.
    float ZDragScale = 5, NearestDragDistance = 0.05f;

    /// These events pass the position to which the laser pulls the object. The object itself may be
    /// elsewhere, since its speed is limited and obstacles can stop it.
    DragEvent OnDragStart, OnDragEnd;
    DragEventEx OnDragUpdate;

    /// Marks the object as dragged or not. With `m_usePhysics`, also prepares its colliders.
    void SetDragged(bool dragged);

    void OnBeginDrag(GazeType type) override;
    void OnDrag(GazeType type) override;
    void OnEndDrag(GazeType type) override;

    void OnCreated() override;
    void OnEnabled() override;
    void OnDisabled() override;
    void OnFrame() override;

    BOOST_DESCRIBE_CLASS(LaserDraggable, (Teleport),
                         (m_targetTransform, m_followSpeed, m_updateRotate, m_updateRotateXZ, m_usePhysics,
                          m_collideLayerMask, m_destroyRigidbodyWhenDisable, ZDragScale, NearestDragDistance),
                         (), ())

private:
    bool IsDraggedBy(GazeType type) const;
    void UpdateDragGoal();
    void PushAlongRay();
    void TurnWithHand();
    std::optional<engine::Vector3> SlideAlong(engine::Vector3 move) const;
    engine::Vector3 GoalPosition() const;

    bool m_isDragged = false;
    engine::Ref<VR::LaserPointer> m_laser;
    /// All in the laser's local space. `m_positionAtLaser`, `m_rotationAtLaser`: pose of the dragged
    /// object. `m_grabbedPointAtLaser`: the point at which the laser grabbed the object.
    engine::Vector3 m_positionAtLaser, m_grabbedPointAtLaser;
    engine::Quaternion m_rotationAtLaser;
    /// Direction and position of the laser in the last frame in which it dragged the object.
    engine::Vector3 m_lastLaserDirection, m_lastLaserPosition;
    /// `m_grabbedPointOnObject`: the grabbed point in the object's local space. `m_grabbedPointGoal`: the
    /// position in the world to which the laser pulls this point.
    engine::Vector3 m_grabbedPointOnObject, m_grabbedPointGoal;
    /// The vector from the laser to the object when the object was last turned.
    engine::Vector3 m_lastLaserToObject;
    /// Mesh colliders that are convex only during the drag, since physics sweeps need convex shapes.
    std::vector<engine::Ref<engine::MeshCollider>> m_collidersMadeConvex;
};

}  // namespace Telvo::APPFramework::InputSDK
