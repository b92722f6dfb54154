#include "engine/render/CullingGroup.h"

#include <algorithm>

namespace engine {

namespace {

/// Returns false if the sphere is completely behind one of the planes.
bool IsInside(const Sphere& sphere, std::span<const Plane> planes) {
    return std::ranges::all_of(
        planes, [&](const Plane& plane) { return plane.DistanceTo(sphere.centre) >= -sphere.radius; });
}

}  // namespace

void CullingGroup::Update(std::span<const Sphere> spheres) {
    if (!camera || !reference) return;
    const std::array<Plane, 6> planes = camera->FrustumPlanes();
    const Vector3 referencePosition = reference->Position();

    // A new sphere has the band -1, so it differs from any state below and is reported.
    m_states.resize(spheres.size());
    for (size_t i = 0; i < spheres.size(); ++i) {
        const float distance = Distance(referencePosition, spheres[i].centre);
        const auto band = std::ranges::upper_bound(limits, distance) - limits.begin();
        const State now{.visible = IsInside(spheres[i], planes), .band = static_cast<int>(band)};
        if (now == m_states[i]) continue;

        m_states[i] = now;
        if (changed) changed({.sphere = i, .visible = now.visible, .band = now.band});
        // `changed` may have called Reset().
        if (m_states.size() != spheres.size()) return;
    }
}

}  // namespace engine
