#pragma once

#include "client/player/rig/LaserPointer.h"

namespace Telvo::APPFramework::InputSDK {

/// A laser that holds an object, and the point at which it holds the object, in the laser's local space.
struct LaserHoldInfo {
    engine::Ref<VR::LaserPointer> curLaserPointer;
    engine::Vector3 intersectionLocalPosition;
};

/// An object that grows and shrinks when the user holds it with two lasers and moves them apart or together.
class LaserStretchable : public Teleport {
public:
    /// While the points at which the two lasers hold the object are less than this many metres apart, the
    /// object keeps its size.
    float minStretchDistance = 0.1f;
    /// The lasers that hold the object, in the order in which they pressed it. The first two resize it.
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
