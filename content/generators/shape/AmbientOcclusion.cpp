#include "content/generators/shape/AmbientOcclusion.h"

#include <algorithm>

#include "content/generators/shape/Parallel.h"
#include "content/generators/shape/Rays.h"

namespace content {

namespace {

/// Returns how many rays from a vertex are open: they reach the sky, or the ground, which counts less if it
/// is close. `upperHalf`: the directions of the rays if the vertex's normal points upwards.
float CountOpenRays(const TriangleTree& blockers, const std::vector<Vector3>& upperHalf, Vector3 position,
                    Vector3 normal, float reach, bool onGround) {
    const Quaternion toNormal = Quaternion::FromTo({0, 1, 0}, normal);
    // Begin a little above the surface, so that the rays don't hit the vertex's own triangles.
    const Vector3 start = position + normal * 0.01f;
    float open = 0;
    for (const Vector3& upright : upperHalf) {
        const Vector3 direction = toNormal * upright;
        if (blockers.Hits(start, direction, reach)) continue;

        const bool hitsGround = onGround && direction.y < 0;
        if (hitsGround) {
            // The ground reflects light, so the ray counts fully if the ground is at least 0.6 m away.
            open += std::min(std::max(start.y, 0.0f) / (-direction.y * 0.6f), 1.0f);
        } else {
            open += 1;
        }
    }
    return open;
}

}  // namespace

// Stores in the alpha of each vertex colour how much of the sky the vertex sees. `others` also hide the
// sky, but don't get such values.
void BakeAmbientOcclusion(const std::vector<Surface*>& surfaces, float reach, bool onGround, int rays,
                          const std::vector<Surface>& others) {
    std::vector<const Surface*> all(surfaces.begin(), surfaces.end());
    for (const Surface& other : others) all.push_back(&other);
    const TriangleTree blockers(all);
    const std::vector<Vector3> upperHalf = HemisphereDirections(rays);

    constexpr int Batch = 128;
    for (Surface* surface : surfaces) {
        ParallelForBatches(static_cast<int>(surface->VertexCount()), Batch, [&](int i) {
            const float open = CountOpenRays(blockers, upperHalf, surface->positions[i], surface->normals[i],
                                             reach, onGround);
            // Even hidden places get some light, so the result is from 0.18 to 1.
            surface->colours[i].a = 0.18f + 0.82f * open / static_cast<float>(rays);
        });
    }
}

}  // namespace content
