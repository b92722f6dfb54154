#pragma once

#include "client/player/laser/LaserDraggable.h"
#include "client/player/rig/Bezier.h"
#include "client/player/rig/ControllerStick.h"
#include "client/player/rig/LaserPointer.h"

namespace Telvo::APPFramework::InputSDK {

/// The laser of a hand: a stick up to what it points at, which bends towards a thing that it drags.
class ControllerLaserPointer : public VR::LaserPointer, public IStickDrawer {
public:
    /// Points of the stick between its ends.
    int32_t m_stickPointCount = 25;
    /// How much the stick bends: 0 is straight.
    float m_curveCoefficient = 1;
    /// Degrees: a steeper pull bends no further.
    float m_maxAngle = 70;

    /// What lies at the stick's end; none when that can't be dragged.
    engine::Maybe<LaserDraggable> CurHitLaserDraggable();
    void OnLaserHoldStart(LaserDraggable& dragObj);
    void OnLaserHoldEnd(LaserDraggable& dragObj);
    /// Holds a thing that the ray needn't meet; none lets go.
    void DrawObj(LaserDraggable* dragObj);
    void DrawObj(LaserDraggable* dragObj, const engine::RayHit& hit);

    /// The mark is placed with the stick, not here.
    void UpdatePointer(bool hit) override;
    const std::vector<engine::Vector3>& GetKeyPoints() override;
    bool IsValid() override { return enableRay; }

    void OnCreated() override;
    void OnFrame() override;

    BOOST_DESCRIBE_CLASS(ControllerLaserPointer, (VR::LaserPointer),
                         (m_stickPointCount, m_curveCoefficient, m_maxAngle), (), ())

private:
    void UpdateCtrlPoints();

    engine::Ref<LaserDraggable> m_dragObj, _curHitLaserDraggable;
    engine::Ref<engine::SceneObject> _curHitObject;
    /// The stick's end on the dragged thing, in that thing's space.
    engine::Vector3 m_rayPeakLocalPos;
    VR::Bezier m_bezier;
    std::vector<engine::Vector3> m_keyPointsCache;
};

}  // namespace Telvo::APPFramework::InputSDK
