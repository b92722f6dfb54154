#pragma once

#include <optional>

#include "engine/scene/SceneObject.h"

namespace Telvo::Zuzi::QEL::Rtc {

/// Position and direction from which the user hears. The position is that of the local player's head, but the
/// direction is that of the camera: in third-person view, the head itself may face anywhere.
struct Ears {
    engine::Vector3 place;
    /// The camera's forward direction. It may point up or down.
    engine::Vector3 forward;
    /// The camera's Euler angles in degrees.
    engine::Vector3 euler;

    /// Returns std::nullopt if there is no InputSDK::Player, or if the player has no head.
    static std::optional<Ears> Find();

    /// Direction and distance from the ears to another position, as the voice rooms expect them. `horiAngle`,
    /// in degrees: 0 is right, 90 ahead, 180 left and 270 behind. `vertAngle`, in degrees: 0 is level, 90
    /// above and 270 below. `distance` is in metres.
    struct Direction {
        float horiAngle, vertAngle, distance;
    };
    Direction Towards(engine::Vector3 other) const;
};

}  // namespace Telvo::Zuzi::QEL::Rtc
