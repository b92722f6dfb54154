#pragma once

#include "client/player/rig/Bezier.h"
#include "client/player/rig/ControllerStick.h"
#include "client/player/teleport/TeleportArc.h"

namespace Telvo::APPFramework::InputSDK {

/// The arc as one long stick, which walls with a TeleportReflection throw back to the ground.
class TeleportLaserPointer : public TeleportArc, public IStickDrawer {
public:
    /// Points of the curve behind a wall's hit.
    int32_t m_bezierKeyPointCount = 20;
    /// Metres that this curve bends away from the straight line.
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
    engine::Maybe<ControllerStick> Stick();
    float FindKeyPoints(engine::RayHit& hitInfo);
    /// Ends at the ground; false when it leads nowhere.
    bool Reflect(const class TeleportReflection& wall, engine::RayHit& hitInfo);

    engine::Ref<ControllerStick> m_controllerStick;
    std::vector<engine::Vector3> m_keyPoints;
    VR::Bezier m_bezier;
};

}  // namespace Telvo::APPFramework::InputSDK
