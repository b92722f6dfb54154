#include "client/player/laser/LaserStretchable.h"

#include <algorithm>

#include "client/player/rig/HeadController.h"
#include "client/player/rig/MotionController.h"

namespace Telvo::APPFramework::InputSDK {

namespace {

engine::Maybe<VR::LaserPointer> LaserOf(Teleport::GazeType type) {
    if (type == Teleport::GazeType::Reticle) return HeadController::Instance()->GetLaserPointer(type);
    const auto hand = MotionController::Instance()->GetHand(type);
    return hand ? hand->LaserPointer() : nullptr;
}

/// Returns the laser with the point that it hits now, at which it holds the object.
LaserHoldInfo HoldBy(VR::LaserPointer& laser) {
    return {&laser, laser.Transform().PointToLocal(laser.pointerData.currentHit.worldPosition)};
}

/// Returns the world position to which the laser has moved the point at which it holds the object.
engine::Vector3 HeldPoint(const LaserHoldInfo& hold) {
    return hold.curLaserPointer->Transform().PointToWorld(hold.intersectionLocalPosition);
}

}  // namespace

/// Lets the laser `type` hold the object. Two lasers can resize it.
void LaserStretchable::OnTriggerDown(GazeType type) {
    Teleport::OnTriggerDown(type);
    VR::LaserPointer* laser = LaserOf(type);
    if (!laser) return;
    const bool holdsAlready =
        std::find(HoldingLasers.begin(), HoldingLasers.end(), laser) != HoldingLasers.end();
    if (holdsAlready) return;

    HoldingLasers.emplace_back(laser);
    if (HoldingLasers.size() == 2) StartStretch();
}

void LaserStretchable::OnTriggerUp(GazeType type) {
    Teleport::OnTriggerUp(type);
    const auto held = std::find(HoldingLasers.begin(), HoldingLasers.end(), LaserOf(type).Get());
    if (held == HoldingLasers.end()) return;
    // If several lasers hold the object, the first two resize it.
    const bool isAmongFirstTwo = held - HoldingLasers.begin() < 2;
    const bool wasStretching = CanStrech() && isAmongFirstTwo;
    HoldingLasers.erase(held);
    if (!wasStretching) return;

    // Go on with another pair of lasers if there is one.
    StopStretch();
    if (CanStrech()) StartStretch();
}

void LaserStretchable::OnDisabled() {
    StopStretch();
    HoldingLasers.clear();
}

void LaserStretchable::StartStretch() { m_stretch = StartTask(HandStretch()); }

/// Resizes the object while the two lasers move apart or together. Ends only when StopStretch() stops it.
engine::Task<> LaserStretchable::HandStretch() {
    const LaserHoldInfo first = HoldBy(*HoldingLasers[0]);
    const LaserHoldInfo second = HoldBy(*HoldingLasers[1]);
    const auto measureDistance = [&] {
        return std::max(engine::Distance(HeldPoint(first), HeldPoint(second)), minStretchDistance);
    };

    float lastDistance = measureDistance();
    while (true) {
        co_await engine::NextFrame();
        const float distance = measureDistance();
        Transform().SetLocalScale(Transform().LocalScale() * (distance / lastDistance));
        lastDistance = distance;
    }
}

}  // namespace Telvo::APPFramework::InputSDK
