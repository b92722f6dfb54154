#pragma once

#include <optional>

#include "engine/scene/SceneObject.h"

namespace Telvo::Zuzi::QEL::Rtc {

/// How the user hears: from the own player's head, but turned as the picture shows the world. Seen from
/// behind, the player's head may look anywhere.
struct Ears {
    engine::Vector3 place;
    /// Along the look. It needn't be level.
    engine::Vector3 forward;
    /// Of the look, in degrees.
    engine::Vector3 euler;

    /// None without a rig and its head.
    static std::optional<Ears> Find();

    /// Where another place is, as the rooms want it: degrees, 90 ahead, 0 right, 180 left and 270 behind; the
    /// elevation, 0 level, 90 above and 270 below; metres.
    struct Direction {
        float horiAngle, vertAngle, distance;
    };
    Direction Towards(engine::Vector3 other) const;
};

}  // namespace Telvo::Zuzi::QEL::Rtc
