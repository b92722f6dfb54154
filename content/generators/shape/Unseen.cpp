#include "content/generators/shape/Unseen.h"

#include <algorithm>

#include "content/generators/shape/Parallel.h"
#include "content/generators/shape/Rays.h"

namespace content {

namespace {

/// `ViewDirections`: number of directions from which each point is checked. `IgnoredViews`: a point that is
/// visible from at most this many of them counts as hidden, because hardly anybody looks through such a
/// narrow gap.
constexpr int ViewDirections = 64, IgnoredViews = 2;
/// Smallest and largest distance, in metres, between a camera and the point that is checked.
constexpr float Near = 0.3f, Far = 60;
/// Triangles with an edge longer than this, in metres, are always kept: the few points that are checked on a
/// triangle could miss its visible part.
constexpr float LargeEdge = 2.5f;

/// Returns the points of a triangle that are checked for visibility: some all over the triangle, and some
/// close to its edges, because a triangle that is mostly covered may be visible only there.
std::vector<Vector3> SamplePoints(Vector3 a, Vector3 b, Vector3 c) {
    std::vector<Vector3> points;
    // The corners and the middles of the edges, moved a little towards the triangle's middle.
    constexpr float MetresFromEdge = 0.004f;
    const Vector3 middle = (a + b + c) / 3;
    for (const Vector3 edge : {a, b, c, (a + b) / 2, (b + c) / 2, (c + a) / 2})
        points.push_back(Lerp(edge, middle, std::min(MetresFromEdge / Distance(edge, middle), 0.1f)));

    // Rows of points all over the triangle, about 12 cm apart.
    constexpr float MetresBetweenRows = 0.12f;
    const float longest = std::max({Distance(a, b), Distance(b, c), Distance(c, a)});
    const int rows = std::max(static_cast<int>(longest / MetresBetweenRows), 1);
    for (int i = 0; i < rows; ++i) {
        for (int k = 0; i + k < rows; ++k) {
            points.push_back(a + (b - a) * ((static_cast<float>(i) + 1 / 3.0f) / static_cast<float>(rows)) +
                             (c - a) * ((static_cast<float>(k) + 1 / 3.0f) / static_cast<float>(rows)));
        }
    }
    return points;
}

/// Checks which triangles cameras can see. The arguments are those of SeenPart().
class CameraSight {
public:
    CameraSight(const std::vector<const Surface*>& covers, float lowest, const std::vector<ClosedBox>& closed)
        : m_covers(covers), m_lowestCamera(lowest), m_closedBoxes(closed) {}

    /// Returns whether a camera may see the triangle. If in doubt, returns true.
    bool SeesTriangle(Vector3 a, Vector3 b, Vector3 c) const {
        const Vector3 front = Unit(Cross(b - a, c - a));
        const bool isLarge = std::max({Distance(a, b), Distance(b, c), Distance(c, a)}) > LargeEdge;
        if (isLarge) return true;  // the checked points could miss its visible part

        const Quaternion toFront = Quaternion::FromTo({0, 1, 0}, front);
        float turn = 0;
        for (const Vector3 position : SamplePoints(a, b, c)) {
            // Turn the directions by another angle for each point, so that the points are checked from
            // different sides.
            constexpr float TurnPerPoint = 47;  // degrees
            turn += TurnPerPoint;
            const Quaternion rotation = toFront * Quaternion::Euler({0, turn, 0});
            // Begin a little in front of the triangle, so that it doesn't cover itself.
            if (SeesPoint(position + front * 1e-4f, rotation)) return true;
        }
        return false;
    }

private:
    /// Returns whether a point is visible from more than a few directions: hardly anybody looks through a
    /// narrow gap. `rotation` turns the upper half of a sphere to the directions that are checked.
    bool SeesPoint(Vector3 position, const Quaternion& rotation) const {
        int visibleCount = 0;
        for (const Vector3 upright : m_upperHalf) {
            if (!SeesPointFrom(position, rotation * upright)) continue;
            ++visibleCount;
            if (visibleCount > IgnoredViews) return true;
        }
        return false;
    }

    /// Returns whether there is a place in this direction where a camera can be and see the point.
    bool SeesPointFrom(Vector3 position, Vector3 direction) const {
        const float farthest = m_covers.ViewDistance(position, direction, Far);
        // Try some places, from near to far.
        for (float distance = Near; distance <= farthest; distance *= 1.4f) {
            const Vector3 camera = position + direction * distance;
            const auto containsCamera = [&](const ClosedBox& box) { return box.Contains(camera); };
            if (camera.y >= m_lowestCamera && std::ranges::none_of(m_closedBoxes, containsCamera))
                return true;
        }
        return false;
    }

    const TriangleTree m_covers;
    const float m_lowestCamera;
    const std::vector<ClosedBox>& m_closedBoxes;
    const std::vector<Vector3> m_upperHalf = HemisphereDirections(ViewDirections);
};

}  // namespace

// Returns the surface without the triangles that no camera can see. `covers`: everything that hides
// something. Cameras are above the height `lowest` and outside the `closed` boxes.
Surface SeenPart(const Surface& surface, const std::vector<const Surface*>& covers, float lowest,
                 const std::vector<ClosedBox>& closed) {
    const CameraSight sight(covers, lowest, closed);
    // Not a vector of bool, because several threads write to it.
    std::vector<char> isSeen(surface.TriangleCount());
    constexpr int Batch = 32;
    ParallelForBatches(static_cast<int>(surface.TriangleCount()), Batch, [&](int i) {
        const uint32_t* corners = &surface.triangles[static_cast<size_t>(i) * 3];
        isSeen[static_cast<size_t>(i)] = sight.SeesTriangle(
            surface.positions[corners[0]], surface.positions[corners[1]], surface.positions[corners[2]]);
    });

    std::vector<uint32_t> kept;
    for (size_t i = 0; i < isSeen.size(); ++i) {
        const uint32_t* corners = &surface.triangles[i * 3];
        if (isSeen[i]) kept.insert(kept.end(), corners, corners + 3);
    }
    return surface.ExtractTriangles(kept);
}

}  // namespace content
