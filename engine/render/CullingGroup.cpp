#include "engine/render/CullingGroup.h"

#include <algorithm>

namespace engine {

void CullingGroup::Update(std::span<const Sphere> spheres) {
    if (!camera || !reference) return;
    const std::array<Plane, 6> planes = camera->FrustumPlanes();
    const Vector3 from = reference->Position();
    m_states.resize(spheres.size());
    for (size_t i = 0; i < spheres.size(); ++i) {
        const Sphere& sphere = spheres[i];
        const State now{std::ranges::all_of(planes,
                                            [&](const Plane& plane) {
                                                return plane.DistanceTo(sphere.centre) >= -sphere.radius;
                                            }),
                        static_cast<int>(std::ranges::upper_bound(limits, Distance(from, sphere.centre)) -
                                         limits.begin())};
        if (now == m_states[i]) continue;
        m_states[i] = now;
        if (changed) changed({i, now.visible, now.band});
        // `changed` may have called Reset().
        if (m_states.size() != spheres.size()) return;
    }
}

}  // namespace engine
