#pragma once

#include "client/player/laser/LaserDraggable.h"
#include "client/player/rig/Bezier.h"
#include "client/player/rig/ControllerStick.h"
#include "client/player/rig/LaserPointer.h"

namespace Telvo::APPFramework::InputSDK {

/// The laser pointer of a hand. Its beam ends at the object to which it points, and bends towards an object
/// that it drags. A ControllerStick draws the beam.
class ControllerLaserPointer : public VR::LaserPointer, public IStickDrawer {
public:
    /// Number of points along the beam, not counting its two ends.
    int32_t m_stickPointCount = 25;
    /// How much the beam bends during a drag; 0 is straight.
    float m_curveCoefficient = 1;
    /// If the dragged object is more than this many degrees away from the ray's direction, the beam doesn't
    /// bend any further.
    float m_maxAngle = 70;

    /// Returns the draggable object at the end of the beam, or null if there is none.
    engine::Maybe<LaserDraggable> CurHitLaserDraggable();
    void OnLaserHoldStart(LaserDraggable& object);
    void OnLaserHoldEnd(LaserDraggable& object);
    /// Bends the beam to an object to which the laser needn't point, and locks the laser to it. To undo both,
    /// pass null and then call UnLock().
    void DrawObj(LaserDraggable* object);
    /// Does the same, as if the laser had hit the object at `hit`.
    void DrawObj(LaserDraggable* object, const engine::RayHit& hit);

    /// Stores only the distance of the hit. OnFrame() places the mark at the end of the beam.
    void UpdatePointer(bool hit) override;
    const std::vector<engine::Vector3>& GetKeyPoints() override;
    bool IsValid() override { return enableRay; }

    void OnCreated() override;
    void OnFrame() override;

    BOOST_DESCRIBE_CLASS(ControllerLaserPointer, (VR::LaserPointer),
                         (m_stickPointCount, m_curveCoefficient, m_maxAngle), (), ())

private:
    void UpdateCtrlPoints();
    engine::Vector3 BeamEnd();
    engine::Vector3 BendPoint(engine::Vector3 end) const;

    /// `m_draggedObject`: the object that the laser drags. `m_lastHitDraggable`: the LaserDraggable of
    /// `m_lastHitObject`, stored so that it's looked up only once.
    engine::Ref<LaserDraggable> m_draggedObject, m_lastHitDraggable;
    engine::Ref<engine::SceneObject> m_lastHitObject;
    /// Where the beam ends on the dragged object, in the object's local space.
    engine::Vector3 m_beamEndOnObject;
    VR::Bezier m_beamCurve;
    std::vector<engine::Vector3> m_keyPoints;
};

}  // namespace Telvo::APPFramework::InputSDK
