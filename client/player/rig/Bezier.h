#pragma once

#include <vector>

#include "engine/base/Vector.h"

namespace Telvo::VR {

/// A Bézier curve of any degree.
class Bezier {
public:
    std::vector<engine::Vector3> m_ctrlPoints;

    /// Returns the point at `t`, which is clamped to the range from 0 to 1. Returns the zero vector if there
    /// are no control points.
    engine::Vector3 GetPos(float t) const;

private:
    /// Memory in which GetPos() calculates, kept between calls.
    mutable std::vector<engine::Vector3> m_points;
};

}  // namespace Telvo::VR
