#include "client/player/teleport/TeleportLaserAutoHide.h"

#include "client/player/teleport/MoveTeleport.h"

namespace Telvo::APPFramework::InputSDK {

void TeleportLaserAutoHide::OnFrame() {
    const auto teleport = MoveTeleport::instance();
    const auto hand = teleport ? teleport->PointerHand() : nullptr;
    const bool hasChanged = pointerHand != hand;
    if (hasChanged) HideLaserOf(hand);
}

/// Shows the laser that this component has hidden, and hides that of `hand`, which may be null.
void TeleportLaserAutoHide::HideLaserOf(engine::Maybe<Hand> hand) {
    const auto formerLaser = pointerHand ? pointerHand->LaserPointer() : nullptr;
    if (formerLaser && m_hasHiddenLaser) formerLaser->Owner().SetActive(true);

    pointerHand = hand;
    const auto laser = hand ? hand->LaserPointer() : nullptr;
    m_hasHiddenLaser = laser && laser->Owner().Active();
    if (m_hasHiddenLaser) laser->Owner().SetActive(false);
}

}  // namespace Telvo::APPFramework::InputSDK
