#pragma once

#include <array>
#include <cstdint>
#include <limits>
#include <string>

#include "engine/base/Describe.h"
#include "engine/base/Vector.h"

namespace Telvo::Zuzi::QEL::Config::Define::Avatar {

/// The next three values stand for numbers that are missing in a text. 0 can't be used for that, since it's a
/// valid number.
constexpr float UnsetNumber = std::numeric_limits<float>::lowest();
constexpr engine::Vector3 UnsetVector{UnsetNumber, UnsetNumber, UnsetNumber};
constexpr int32_t UnsetMirror = std::numeric_limits<int32_t>::lowest();

/// A control of the avatar editor. It moves, rotates or scales a bone within limits. With `mirror`, it also
/// changes the matching bone on the other side.
struct ControlItem {
    enum ControlFactor : int32_t {
        CONTROL_FACTOR_NONE,
        CONTROL_FACTOR_ROTATION,
        CONTROL_FACTOR_SCALE,
        CONTROL_FACTOR_POSITION
    };
    enum ControlXYZ : int32_t { CONTROL_XYZ_X, CONTROL_XYZ_Y, CONTROL_XYZ_Z, CONTROL_XYZ_ERROR };
    enum ControlType : int32_t {
        CONTROL_DEFAULT = -1,
        CONTROL_BODY = 0,
        CONTROL_HEAD = 1,
        CONTROL_TYPE_NUMBER = 2
    };

    /// Number of bones that a control can change. JSON keys end with the number of the bone, counted from 1,
    /// as in "PositionXmin1".
    static constexpr size_t configNum = 1;
    template <typename T>
    using Slots = std::array<T, configNum>;

    ControlFactor ctrlFactor = CONTROL_FACTOR_NONE;
    ControlXYZ ctrlXYZ = CONTROL_XYZ_ERROR;
    ControlType ctrlType = CONTROL_HEAD;
    int32_t Id = 0;
    Slots<std::string> controlName;
    Slots<engine::Vector3> positionMin, positionMax, rotationMin, rotationMax, scaleMin, scaleMax;
    /// Number from the table. The client itself doesn't use it.
    Slots<int32_t> nodeImpact{};
    /// `mirror`: 1 if the control also changes the matching bone on the other side of the body. `mirrortype`:
    /// a number from the table, which the client itself doesn't use.
    Slots<int32_t> mirror{UnsetMirror}, mirrortype{UnsetMirror};

    /// Removes all limits.
    void InitItem() {
        for (auto* limits : {&positionMin, &positionMax, &rotationMin, &rotationMax, &scaleMin, &scaleMax})
            limits->fill(UnsetVector);
    }
};
BOOST_DESCRIBE_ENUM(ControlItem::ControlFactor, CONTROL_FACTOR_NONE, CONTROL_FACTOR_ROTATION,
                    CONTROL_FACTOR_SCALE, CONTROL_FACTOR_POSITION)
BOOST_DESCRIBE_ENUM(ControlItem::ControlXYZ, CONTROL_XYZ_X, CONTROL_XYZ_Y, CONTROL_XYZ_Z, CONTROL_XYZ_ERROR)
BOOST_DESCRIBE_ENUM(ControlItem::ControlType, CONTROL_DEFAULT, CONTROL_BODY, CONTROL_HEAD,
                    CONTROL_TYPE_NUMBER)

/// The data of a control for a single bone.
struct ControlItemSingle {
    int32_t Id = 0, Index = 0;
    std::string controlName;
    engine::Vector3 positionMin = UnsetVector, positionMax = UnsetVector, rotationMin = UnsetVector,
                    rotationMax = UnsetVector, scaleMin = UnsetVector, scaleMax = UnsetVector;
    int32_t nodeImpact = 0, mirror = UnsetMirror, mirrortype = UnsetMirror;
};

}  // namespace Telvo::Zuzi::QEL::Config::Define::Avatar
