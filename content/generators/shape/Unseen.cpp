#include "content/generators/shape/Unseen.h"

#include <algorithm>

#include "content/generators/shape/Parallel.h"
#include "content/generators/shape/Rays.h"

namespace content {

namespace {

/// `Looks`: number of directions from which each point is checked. `Chance`: a point that is visible from at
/// most this many of them counts as hidden, because hardly anybody looks through such a narrow gap.
constexpr int Looks = 64, Chance = 2;
/// Smallest and largest distance, in metres, between a camera and the point that is checked.
constexpr float Near = 0.3f, Far = 60;
/// Triangles with an edge longer than this, in metres, are always kept: the few points that are checked on a
/// triangle could miss its visible part.
constexpr float Large = 2.5f;

/// Returns the points of a triangle that are checked for visibility: some all over the triangle, and some
/// close to its edges, because a triangle that is mostly covered may be visible only there.
std::vector<Vector3> SamplePoints(Vector3 a, Vector3 b, Vector3 c) {
    constexpr float Apart = 0.12f, Inwards = 0.004f;
    std::vector<Vector3> places;
    const Vector3 middle = (a + b + c) / 3;
    for (const Vector3 edge : {a, b, c, (a + b) / 2, (b + c) / 2, (c + a) / 2})
        places.push_back(Lerp(edge, middle, std::min(Inwards / Distance(edge, middle), 0.1f)));
    const float longest = std::max({Distance(a, b), Distance(b, c), Distance(c, a)});
    const int rows = std::max(static_cast<int>(longest / Apart), 1);
    for (int i = 0; i < rows; ++i) {
        for (int k = 0; i + k < rows; ++k) {
            places.push_back(a + (b - a) * ((static_cast<float>(i) + 1 / 3.0f) / static_cast<float>(rows)) +
                             (c - a) * ((static_cast<float>(k) + 1 / 3.0f) / static_cast<float>(rows)));
        }
    }
    return places;
}

}  // namespace

Surface SeenPart(const Surface& surface, const std::vector<const Surface*>& covers, float lowest,
                 const std::vector<ClosedBox>& closed) {
    const TriangleTree tree(covers);
    const std::vector<Vector3> ways = HemisphereDirections(Looks);
    const auto sees = [&](Vector3 position, Vector3 way) {
        const float sight = tree.ViewDistance(position, way, Far);
        for (float away = Near; away <= sight; away *= 1.4f) {
            const Vector3 eye = position + way * away;
            const auto isClosed = [&](const ClosedBox& box) { return box.Contains(eye); };
            if (eye.y >= lowest && std::ranges::none_of(closed, isClosed)) return true;
        }
        return false;
    };
    const auto isSeen = [&](const uint32_t* corner) {
        const Vector3 a = surface.positions[corner[0]], b = surface.positions[corner[1]],
                      c = surface.positions[corner[2]], front = Unit(Cross(b - a, c - a));
        if (std::max({Distance(a, b), Distance(b, c), Distance(c, a)}) > Large) return true;
        const Quaternion upright = Quaternion::FromTo({0, 1, 0}, front);
        float turn = 0;
        return std::ranges::any_of(SamplePoints(a, b, c), [&](Vector3 position) {
            // Turn the directions in `ways` by another angle for each point, so that the points are checked
            // from different sides.
            const Quaternion turned = upright * Quaternion::Euler({0, turn += 47, 0});
            int met = 0;
            return std::ranges::any_of(ways, [&](Vector3 way) {
                return sees(position + front * 1e-4f, turned * way) && ++met > Chance;
            });
        });
    };
    const int count = static_cast<int>(surface.TriangleCount());
    std::vector<char> seen(surface.TriangleCount());
    constexpr int Batch = 32;
    ParallelFor((count + Batch - 1) / Batch, [&](int batch) {
        for (int i = batch * Batch; i < std::min(count, (batch + 1) * Batch); ++i)
            seen[static_cast<size_t>(i)] = isSeen(&surface.triangles[static_cast<size_t>(i) * 3]);
    });
    std::vector<uint32_t> left;
    for (size_t i = 0; i < seen.size(); ++i) {
        const uint32_t* corner = &surface.triangles[i * 3];
        if (seen[i]) left.insert(left.end(), corner, corner + 3);
    }
    return surface.ExtractTriangles(left);
}

}  // namespace content
