#include "content/generators/shape/AmbientOcclusion.h"

#include <algorithm>

#include "content/generators/shape/Parallel.h"
#include "content/generators/shape/Rays.h"

namespace content {

void BakeAmbientOcclusion(const std::vector<Surface*>& surfaces, float reach, bool onGround, int rays,
                          const std::vector<Surface>& others) {
    std::vector<const Surface*> all(surfaces.begin(), surfaces.end());
    for (const Surface& other : others) all.push_back(&other);
    const TriangleTree tree(all);
    const std::vector<Vector3> ways = HemisphereDirections(rays);
    for (Surface* surface : surfaces) {
        constexpr int Batch = 128;
        const int count = static_cast<int>(surface->VertexCount());
        ParallelFor((count + Batch - 1) / Batch, [&](int batch) {
            for (int i = batch * Batch; i < std::min(count, (batch + 1) * Batch); ++i) {
                const Vector3 normal = surface->normals[i];
                const Quaternion turned = Quaternion::FromTo({0, 1, 0}, normal);
                const Vector3 from = surface->positions[i] + normal * 0.01f;
                float open = 0;
                for (const Vector3& way : ways) {
                    const Vector3 direction = turned * way;
                    if (tree.Hits(from, direction, reach)) continue;
                    // The ground reflects light, so rays that hit it count as open. They count less if the
                    // ground is closer than 0.6 m.
                    const bool down = onGround && direction.y < 0;
                    open += down ? std::min(std::max(from.y, 0.0f) / (-direction.y * 0.6f), 1.0f) : 1;
                }
                // Even hidden places get some light, so the result is never 0.
                surface->colours[i].a = 0.18f + 0.82f * open / static_cast<float>(rays);
            }
        });
    }
}

}  // namespace content
