#include "client/player/teleport/TeleportLaserAutoHide.h"

#include "client/player/teleport/MoveTeleport.h"

namespace Telvo::APPFramework::InputSDK {

/// Hides the laser of the hand that aims a teleport, so that only the teleport's arc starts at this hand.
void TeleportLaserAutoHide::OnFrame() {
    const auto teleport = MoveTeleport::instance();
    const auto hand = teleport ? teleport->PointerHand() : nullptr;
    const bool hasChanged = pointerHand != hand;
    if (hasChanged) HideOnlyLaserOf(hand);
}

/// Hides the laser of `hand`, which may be null. Before that, shows the laser again that this component has
/// hidden for another hand.
void TeleportLaserAutoHide::HideOnlyLaserOf(engine::Maybe<Hand> hand) {
    const auto formerLaser = pointerHand ? pointerHand->LaserPointer() : nullptr;
    if (formerLaser && m_hasHiddenLaser) formerLaser->Owner().SetActive(true);

    pointerHand = hand;
    const auto laser = hand ? hand->LaserPointer() : nullptr;
    m_hasHiddenLaser = laser && laser->Owner().Active();
    if (m_hasHiddenLaser) laser->Owner().SetActive(false);
}

}  // namespace Telvo::APPFramework::InputSDK
