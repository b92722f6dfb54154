#pragma once

#include "client/player/teleport/TeleportSurface.h"

namespace Telvo::APPFramework::InputSDK {

/// A wall that bends the arc of a TeleportLaserPointer back to the ground.
class TeleportReflection : public TeleportSurface {
public:
    enum class ReflectType : int32_t {
        /// The arc bends to the ground directly in front of the wall.
        Foot,
        /// The arc bends to the ground below `reflectPoint`.
        Point
    };
    BOOST_DESCRIBE_NESTED_ENUM(ReflectType, Foot, Point)

    ReflectType reflectType = ReflectType::Foot;
    /// For Foot: distance in metres between the wall and the point where the arc ends.
    float reflectDist = 0.3f;
    engine::Ref<engine::Transform> reflectPoint;

    /// Always returns zero. Kept for scripts that call it.
    engine::Vector3 CalculateReflectPoint() const { return {}; }

    BOOST_DESCRIBE_CLASS(TeleportReflection, (TeleportSurface), (reflectType, reflectDist, reflectPoint), (),
                         ())
};

}  // namespace Telvo::APPFramework::InputSDK
