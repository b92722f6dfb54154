#pragma once

#include "client/player/rig/LaserPointer.h"

namespace Telvo::APPFramework::InputSDK {

/// A laser and the point that it holds, in the laser's space.
struct LaserHoldInfo {
    engine::Ref<VR::LaserPointer> curLaserPointer;
    engine::Vector3 intersectionLocalPosition;
};

/// Grows and shrinks between two lasers that hold it.
class LaserStretchable : public Teleport {
public:
    /// Metres: points that are closer count as this far apart.
    float minStretchDistance = 0.1f;
    /// In the order in which they pressed; the first two stretch.
    std::vector<engine::Ref<VR::LaserPointer>> HoldingLasers;

    bool CanStrech() const { return HoldingLasers.size() > 1; }

    void OnTriggerDown(GazeType type) override;
    void OnTriggerUp(GazeType type) override;
    void OnDisabled() override;

    BOOST_DESCRIBE_CLASS(LaserStretchable, (Teleport), (minStretchDistance), (), ())

private:
    void StartStretch();
    void StopStretch() { m_stretch.Stop(); }
    engine::Task<> HandStretch();

    engine::TaskHandle m_stretch;
};

}  // namespace Telvo::APPFramework::InputSDK
