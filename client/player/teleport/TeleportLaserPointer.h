#pragma once

#include "client/player/rig/Bezier.h"
#include "client/player/rig/ControllerStick.h"
#include "client/player/teleport/TeleportArc.h"

namespace Telvo::APPFramework::InputSDK {

/// A teleport arc that is drawn as one long stick. If it hits a wall with a TeleportReflection, it bends back
/// to the ground.
class TeleportLaserPointer : public TeleportArc, public IStickDrawer {
public:
    /// Number of points on the curve from a wall to the ground. The arc ends in such a curve if it hits a
    /// wall with a TeleportReflection.
    int32_t m_bezierKeyPointCount = 20;
    /// How far the curve from a wall to the ground bulges: distance of its middle control point from the
    /// straight line between its ends, in metres.
    float m_curveCoefficient = 0.5f;

    const std::vector<engine::Vector3>& GetKeyPoints() override { return m_keyPoints; }
    bool IsValid() override { return true; }

    void Show() override;
    void Hide() override;
    bool DrawArc(engine::RayHit& hitInfo) override;
    void SetColor(engine::Colour color) override;

    void OnStarted() override;
    void OnFrame() override {}

    BOOST_DESCRIBE_CLASS(TeleportLaserPointer, (TeleportArc), (m_bezierKeyPointCount, m_curveCoefficient), (),
                         ())

private:
    engine::Maybe<ControllerStick> FindArcStick();
    float FindKeyPoints(engine::RayHit& hitInfo);
    bool BendToGround(const class TeleportReflection& wall, engine::RayHit& hitInfo);
    void AddCurve(engine::Vector3 wallPoint, engine::Vector3 wallNormal, engine::Vector3 ground);

    engine::Ref<ControllerStick> m_controllerStick;
    std::vector<engine::Vector3> m_keyPoints;
    VR::Bezier m_bezier;
};

}  // namespace Telvo::APPFramework::InputSDK
