#include "client/player/rig/Bezier.h"

namespace Telvo::VR {

engine::Vector3 Bezier::GetPos(float t) const {
    if (m_ctrlPoints.empty()) return {};

    m_points = m_ctrlPoints;  // a member only so that its memory is used again
    // De Casteljau's algorithm: each pass interpolates between neighbouring points, until one point is left.
    for (size_t count = m_points.size() - 1; count > 0; --count) {
        for (size_t i = 0; i < count; ++i) m_points[i] = engine::Lerp(m_points[i], m_points[i + 1], t);
    }
    return m_points.front();
}

}  // namespace Telvo::VR
