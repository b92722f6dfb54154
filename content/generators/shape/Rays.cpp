#include "content/generators/shape/Rays.h"

#include <algorithm>
#include <cmath>
#include <limits>

namespace content {

namespace {

/// Returns the index of the largest coordinate: 0 for x, 1 for y, 2 for z.
int LongestAxis(Vector3 size) {
    if (size.x >= size.y && size.x >= size.z) return 0;
    return size.y >= size.z ? 1 : 2;
}

}  // namespace

TriangleTree::TriangleTree(const std::vector<const Surface*>& surfaces) {
    for (const Surface* surface : surfaces) {
        for (size_t t = 0; t < surface->triangles.size(); t += 3) {
            const Vector3 a = surface->positions[surface->triangles[t]];
            m_triangles.push_back({a, surface->positions[surface->triangles[t + 1]] - a,
                                   surface->positions[surface->triangles[t + 2]] - a});
        }
    }
    m_nodes.reserve(m_triangles.size());
    BuildSubtree(0, static_cast<int>(m_triangles.size()));
}

bool TriangleTree::Hits(Vector3 from, Vector3 direction, float reach) const {
    return AnyHit(from, direction, reach, [](const Triangle&, float) { return true; });
}

// Returns the greatest distance, up to `reach` metres, from which a camera in this direction sees the point
// `from`.
float TriangleTree::ViewDistance(Vector3 from, Vector3 direction, float reach) const {
    // Follow the ray from the point towards the camera. It enters a solid through the front of a triangle,
    // and leaves it through the back of one. These are the distances of the first entry and the first exit.
    float entryDistance = reach, exitDistance = reach;
    const auto onHit = [&](const Triangle& t, float distance) {
        const bool isExit = Dot(Cross(t.ab, t.ac), direction) > 0;
        if (isExit)
            exitDistance = std::min(exitDistance, distance);
        else
            entryDistance = std::min(entryDistance, distance);
        return false;  // go on: the next triangle may be nearer
    };
    // The ray ends at the nearest exit that has been found so far, so `exitDistance` is also its length.
    AnyHit(from, direction, exitDistance, onHit);

    const bool isUncovered = exitDistance == reach;
    if (isUncovered) return reach;
    // A camera beyond the exit sees the triangle there instead of the point. Between the entry and the exit,
    // it would be inside a solid. If the ray leaves a solid without entering one, the point itself is inside,
    // where no camera sees it.
    return entryDistance < exitDistance ? entryDistance : 0;
}

// Calls `found` with each triangle that the ray hits, until a call returns true. Returns whether one did.
// `reach` is a reference, because `found` may shorten the ray.
template <typename Found>
bool TriangleTree::AnyHit(Vector3 from, Vector3 direction, const float& reach, Found&& found) const {
    if (m_triangles.empty()) return false;
    const Vector3 inverse{1 / direction.x, 1 / direction.y, 1 / direction.z};
    // Indices of the nodes that are still to be checked, beginning with the root. There are never many: each
    // level of the tree adds at most one.
    int waiting[64] = {0};
    int count = 1;
    while (count > 0) {
        --count;
        const Node& node = m_nodes[waiting[count]];
        if (!HitsBox(node, from, inverse, reach)) continue;

        const bool isLeaf = node.secondChild == 0;
        if (isLeaf) {
            for (int i = node.from; i < node.to; ++i) {
                const float distance = DistanceTo(m_triangles[i], from, direction);
                if (distance < reach && found(m_triangles[i], distance)) return true;
            }
        } else {
            waiting[count++] = node.firstChild;
            waiting[count++] = node.secondChild;
        }
    }
    return false;
}

// Adds a node for the triangles from index `from` to before `to`, and all nodes below it. Returns its index.
int TriangleTree::BuildSubtree(int from, int to) {
    // The box around the triangles is still empty: its low corner is above the high one.
    Node node{{1e9f, 1e9f, 1e9f}, {-1e9f, -1e9f, -1e9f}, from, to};
    const auto include = [&](Vector3 p) {
        node.low = {std::min(node.low.x, p.x), std::min(node.low.y, p.y), std::min(node.low.z, p.z)};
        node.high = {std::max(node.high.x, p.x), std::max(node.high.y, p.y), std::max(node.high.z, p.z)};
    };
    for (int i = from; i < to; ++i) {
        const Triangle& t = m_triangles[i];
        include(t.a);
        include(t.a + t.ab);
        include(t.a + t.ac);
    }
    const int index = static_cast<int>(m_nodes.size());
    m_nodes.push_back(node);
    constexpr int TrianglesInLeaf = 4;
    if (to - from <= TrianglesInLeaf) return index;

    // Divide the triangles into two halves along the longest side of the box.
    const int axis = LongestAxis(node.high - node.low);
    const auto position = [axis](const Triangle& t) {
        const Vector3 sum = t.a * 3 + t.ab + t.ac;  // of all corners
        return (&sum.x)[axis];
    };
    const int half = (from + to) / 2;
    std::nth_element(m_triangles.begin() + from, m_triangles.begin() + half, m_triangles.begin() + to,
                     [&](const Triangle& a, const Triangle& b) { return position(a) < position(b); });
    const int firstChild = BuildSubtree(from, half);
    const int secondChild = BuildSubtree(half, to);

    m_nodes[index].firstChild = firstChild;
    m_nodes[index].secondChild = secondChild;
    return index;
}

// `inverse`: 1 divided by each coordinate of the ray's direction.
bool TriangleTree::HitsBox(const Node& node, Vector3 from, Vector3 inverse, float reach) {
    // Distances along the ray to the planes of the box. On each axis, the ray is between the two planes from
    // the smaller distance to the larger one. It hits the box if it is between all of them at once.
    const Vector3 a = (node.low - from) * inverse, b = (node.high - from) * inverse;
    const float near = std::max({std::min(a.x, b.x), std::min(a.y, b.y), std::min(a.z, b.z), 0.0f});
    const float far = std::min({std::max(a.x, b.x), std::max(a.y, b.y), std::max(a.z, b.z), reach});
    return near <= far;
}

// Returns the distance to the triangle along the ray, or infinity if the ray misses it. This is the algorithm
// of Möller and Trumbore.
float TriangleTree::DistanceTo(const Triangle& t, Vector3 from, Vector3 direction) {
    constexpr float Missed = std::numeric_limits<float>::infinity();
    const Vector3 p = Cross(direction, t.ac);
    const float determinant = Dot(t.ab, p);
    const bool isParallel = std::fabs(determinant) < 1e-12f;
    if (isParallel) return Missed;

    // The ray hits the triangle's plane at t.a + t.ab * u + t.ac * v.
    const Vector3 s = from - t.a;
    const float u = Dot(s, p) / determinant;
    if (u < 0 || u > 1) return Missed;
    const Vector3 q = Cross(s, t.ab);
    const float v = Dot(direction, q) / determinant;
    if (v < 0 || u + v > 1) return Missed;
    const float distance = Dot(t.ac, q) / determinant;
    return distance > 0 ? distance : Missed;
}

// Returns `count` directions, spread over the upper half of a sphere.
std::vector<Vector3> HemisphereDirections(int count) {
    std::vector<Vector3> directions;
    for (int i = 0; i < count; ++i) {
        // The square root makes the directions denser near the vertical, because steep light is brighter on
        // the surface than flat light.
        const float height = std::sqrt(1 - (i + 0.5f) / count);
        // Turning by the golden angle each time spreads the directions evenly.
        constexpr float GoldenAngle = 2.3999632f;  // radians
        const float turn = i * GoldenAngle;
        const float horizontal = std::sqrt(1 - height * height);
        directions.push_back({std::cos(turn) * horizontal, height, std::sin(turn) * horizontal});
    }
    return directions;
}

}  // namespace content
