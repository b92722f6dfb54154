#pragma once

#include <optional>

#include "client/player/rig/LaserPointer.h"
#include "engine/physics/Physics.h"

namespace Telvo::APPFramework::InputSDK {

/// Follows the laser that drags it: the grabbed point stays at the ray's end. Moving the hand along the ray
/// pushes it away or pulls it near. With physics it slides along what is in its way.
class LaserDraggable : public Teleport {
public:
    using DragEvent = engine::Event<LaserDraggable&, GazeType, engine::Vector3>;
    using DragEventEx = engine::Event<LaserDraggable&, GazeType, engine::Vector3, engine::Quaternion>;

    /// What moves; the own object when it isn't set.
    engine::Ref<engine::Transform> m_targetTransform;
    /// Metres a second.
    float m_followSpeed = 20;
    /// Whether it turns with the hand; without the second only about the vertical.
    bool m_updateRotate = false, m_updateRotateXZ = false;
    bool m_usePhysics = false;
    uint32_t m_collideLayerMask = engine::layers::All;
    bool m_destroyRigidbodyWhenDisable = true;
    /// How much further than the hand it goes along the ray, and the nearest that it comes.
    float ZDragScale = 5, NearestDragDistance = 0.05f;

    /// With the place that the object would have without limits of speed and without obstacles.
    DragEvent OnDragStart, OnDragEnd;
    DragEventEx OnDragUpdate;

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
    void PushAlongRay();
    void TurnWithHand();
    /// What is left of a move when things stand in its way; none when there is no way.
    std::optional<engine::Vector3> SlideAlong(engine::Vector3 move) const;
    engine::Vector3 WantedPlace() const;

    bool m_beDragged = false;
    engine::Ref<VR::LaserPointer> curDraggingLaser;
    /// In the laser's space: the object, and the grabbed point.
    engine::Vector3 transLocalPosition, intersectionLocalPosition;
    engine::Quaternion transLocalRotation;
    engine::Vector3 lastLaserDirection, lastLaserPos;
    /// The grabbed point on the object, and where in the world it should be.
    engine::Vector3 m_followerHitLocalPos, m_hitPos;
    engine::Vector3 m_lastHandForward;
    /// Sweeps need hulls.
    std::vector<engine::Ref<engine::MeshCollider>> m_convexChangedMeshCols;
};

}  // namespace Telvo::APPFramework::InputSDK
