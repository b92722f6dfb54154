#pragma once

#include "client/player/teleport/TeleportSurface.h"

namespace Telvo::APPFramework::InputSDK {

/// A wall that throws the laser pointer's arc back to the ground.
class TeleportReflection : public TeleportSurface {
public:
    enum class ReflectType : int32_t {
        /// To the ground right before the wall.
        Foot,
        /// To the ground below `reflectPoint`.
        Point
    };
    BOOST_DESCRIBE_NESTED_ENUM(ReflectType, Foot, Point)

    ReflectType reflectType = ReflectType::Foot;
    /// Metres from the wall.
    float reflectDist = 0.3f;
    engine::Ref<engine::Transform> reflectPoint;

    engine::Vector3 CalculateReflectPoint() const { return {}; }

    BOOST_DESCRIBE_CLASS(TeleportReflection, (TeleportSurface), (reflectType, reflectDist, reflectPoint), (),
                         ())
};

}  // namespace Telvo::APPFramework::InputSDK
