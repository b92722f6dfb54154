#include "client/player/teleport/TeleportLaserAutoHide.h"

#include "client/player/teleport/MoveTeleport.h"

namespace Telvo::APPFramework::InputSDK {

void TeleportLaserAutoHide::OnFrame() {
    const auto teleport = MoveTeleport::instance();
    const auto hand = teleport ? teleport->PointerHand() : nullptr;
    if (!(pointerHand == hand)) HideLaserOf(hand);
}

void TeleportLaserAutoHide::HideLaserOf(engine::Maybe<Hand> hand) {
    const auto before = pointerHand ? pointerHand->LaserPointer() : nullptr;
    if (before && LaserHided) before->Owner().SetActive(true);
    pointerHand = hand;
    const auto laser = hand ? hand->LaserPointer() : nullptr;
    LaserHided = laser && laser->Owner().Active();
    if (LaserHided) laser->Owner().SetActive(false);
}

}  // namespace Telvo::APPFramework::InputSDK
