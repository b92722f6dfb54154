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

}  // namespace

void LaserStretchable::OnTriggerDown(GazeType type) {
    Teleport::OnTriggerDown(type);
    VR::LaserPointer* laser = LaserOf(type);
    if (!laser || std::count(HoldingLasers.begin(), HoldingLasers.end(), laser) > 0) return;
    HoldingLasers.emplace_back(laser);
    if (HoldingLasers.size() == 2) StartStretch();
}

void LaserStretchable::OnTriggerUp(GazeType type) {
    Teleport::OnTriggerUp(type);
    const auto held = std::find(HoldingLasers.begin(), HoldingLasers.end(), LaserOf(type).Get());
    if (held == HoldingLasers.end()) return;
    const bool stretches = CanStrech() && held - HoldingLasers.begin() < 2;
    HoldingLasers.erase(held);
    if (!stretches) return;
    StopStretch();
    if (CanStrech()) StartStretch();
}

void LaserStretchable::OnDisabled() {
    StopStretch();
    HoldingLasers.clear();
}

void LaserStretchable::StartStretch() { m_stretch = StartTask(HandStretch()); }

engine::Task<> LaserStretchable::HandStretch() {
    LaserHoldInfo held[2];
    for (size_t i = 0; i < 2; ++i) {
        held[i].curLaserPointer = HoldingLasers[i];
        held[i].intersectionLocalPosition = HoldingLasers[i]->Transform().PointToLocal(
            HoldingLasers[i]->pointerData.currentHit.worldPosition);
    }
    const auto apart = [&] {
        const auto place = [](const LaserHoldInfo& info) {
            return info.curLaserPointer->Transform().PointToWorld(info.intersectionLocalPosition);
        };
        return std::max(engine::Distance(place(held[0]), place(held[1])), minStretchDistance);
    };
    float last = apart();
    while (true) {
        co_await engine::NextFrame();
        const float now = apart();
        Transform().SetLocalScale(Transform().LocalScale() * (now / std::exchange(last, now)));
    }
}

}  // namespace Telvo::APPFramework::InputSDK
