#pragma once

#include <vector>

#include "engine/base/Vector.h"

namespace Telvo::VR {

/// A Bézier curve of any degree.
class Bezier {
public:
    std::vector<engine::Vector3> m_ctrlPoints;

    /// `t` is held within 0 and 1. Zero without control points.
    engine::Vector3 GetPos(float t) const;

private:
    mutable std::vector<engine::Vector3> m_points;
};

}  // namespace Telvo::VR
