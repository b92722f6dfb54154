#include "client/voice/Ears.h"

#include <cmath>

#include "client/player/camera/PlayerThirdCamera.h"
#include "client/player/rig/Player.h"

namespace Telvo::Zuzi::QEL::Rtc {

using engine::Vector3;

std::optional<Ears> Ears::Find() {
    using APPFramework::InputSDK::Player;
    if (!Player::IsInstanceValid()) return std::nullopt;
    const Player* player = Player::Instance();
    const engine::Transform* head = player ? player->hmdTransform() : nullptr;
    if (!head) return std::nullopt;

    // The direction is that of the third-person camera if there is one, otherwise that of the head.
    const engine::Transform* view = head;
    if (const auto thirdPersonView = player->GetComponent<MetaCore::PlayerThirdCamera>()) {
        if (const auto camera = thirdPersonView->GetThirdCamera()) view = &camera->Transform();
    }
    return Ears{.place = head->Position(), .forward = view->Forward(), .euler = view->Euler()};
}

/// Returns the direction and distance from the ears to another position, as the voice rooms expect them.
Ears::Direction Ears::Towards(Vector3 other) const {
    const Vector3 offset = other - place;
    const Vector3 horizontalOffset = offset.Horizontal();

    // Angle() has no sign. The cross product tells on which side the other position is.
    const bool isRight = offset.x * forward.z - offset.z * forward.x >= 0;
    const float angleFromAhead = engine::Angle(forward.Horizontal(), horizontalOffset);
    const float angleToTheRight = isRight ? angleFromAhead : -angleFromAhead;

    const float elevation = std::atan2(offset.y, horizontalOffset.Length()) * engine::RadiansToDegrees;
    // The voice rooms expect angles from 0 to 360. They count the horizontal one from the right to the left:
    // 0 is right, 90 is ahead.
    return {.horiAngle = engine::WrapDegrees(90 - angleToTheRight),
            .vertAngle = engine::WrapDegrees(elevation),
            .distance = offset.Length()};
}

}  // namespace Telvo::Zuzi::QEL::Rtc
