#include "client/voice/Ears.h"

#include <cmath>

#include "client/player/camera/PlayerThirdCamera.h"
#include "client/player/rig/Player.h"

namespace Telvo::Zuzi::QEL::Rtc {

using engine::Vector3;

std::optional<Ears> Ears::Find() {
    using APPFramework::InputSDK::Player;
    if (!Player::IsInstanceValid()) return std::nullopt;
    const Player* rig = Player::Instance();
    const engine::Transform* head = rig ? rig->hmdTransform() : nullptr;
    if (!head) return std::nullopt;
    const engine::Transform* look = head;
    if (const auto view = rig->GetComponent<MetaCore::PlayerThirdCamera>()) {
        if (const auto camera = view->GetThirdCamera()) look = &camera->Transform();
    }
    return Ears{head->Position(), look->Forward(), look->Euler()};
}

Ears::Direction Ears::Towards(Vector3 other) const {
    const Vector3 way = other - place;
    const Vector3 along = way.Horizontal(), ahead = forward.Horizontal();
    const bool isRight = way.x * forward.z - way.z * forward.x >= 0;
    const float turn = engine::Angle(ahead, along) * (isRight ? 1 : -1);
    const float elevation = std::atan2(way.y, along.Length()) * engine::RadiansToDegrees;
    return {engine::WrapDegrees(90 - turn), engine::WrapDegrees(elevation), way.Length()};
}

}  // namespace Telvo::Zuzi::QEL::Rtc
