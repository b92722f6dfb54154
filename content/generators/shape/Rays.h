#pragma once

#include "content/generators/shape/Surface.h"

namespace content {

/// Triangles in a tree of bounding boxes, for fast raycasts.
class TriangleTree {
public:
    explicit TriangleTree(const std::vector<const Surface*>& surfaces);

    /// Returns whether a ray hits a triangle within `reach` metres.
    bool Hits(Vector3 from, Vector3 direction, float reach) const;
    /// Returns the greatest distance, up to `reach` metres, from which a camera can see the point `from`.
    /// `direction`: direction from the point to the camera. Triangles block the view only from their front.
    /// Assumes that the camera is never inside a solid.
    float ViewDistance(Vector3 from, Vector3 direction, float reach) const;

private:
    /// A corner of a triangle, and the ways from there to the other two corners.
    struct Triangle {
        Vector3 a, ab, ac;
    };
    /// A bounding box around the triangles from index `from` to before `to`. `firstChild` and `secondChild`:
    /// indices of the two nodes that share these triangles. Both are 0 if the node isn't divided.
    struct Node {
        Vector3 low, high;
        int from, to, firstChild = 0, secondChild = 0;
    };

    /// Adds a node for the triangles from index `from` to before `to`, and all nodes below it. Changes the
    /// order of these triangles. Returns the index of the node.
    int BuildSubtree(int from, int to);
    /// Calls `found` with each triangle that the ray hits within `reach` metres, and with its distance, in no
    /// particular order. If a call returns true, stops and returns true; otherwise, returns false. To skip
    /// triangles further away, `found` may lower the caller's variable that `reach` refers to.
    template <typename Found>
    bool AnyHit(Vector3 from, Vector3 direction, const float& reach, Found&& found) const;
    static bool HitsBox(const Node& node, Vector3 from, Vector3 inverse, float reach);
    /// Returns the distance to the triangle along the ray, or infinity if the ray misses it.
    static float DistanceTo(const Triangle& triangle, Vector3 from, Vector3 direction);

    std::vector<Triangle> m_triangles;
    std::vector<Node> m_nodes;
};

/// Returns `count` cosine-weighted directions over the upper half of a sphere: they are denser near the
/// vertical, because steep light counts more than flat light.
std::vector<Vector3> HemisphereDirections(int count);

}  // namespace content
