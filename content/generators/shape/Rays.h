#pragma once

#include "content/generators/shape/Surface.h"

namespace content {

/// Triangles sorted into halves of halves, so that a ray meets few of them.
class Halves {
public:
    explicit Halves(const std::vector<const Surface*>& surfaces);

    /// Whether a ray meets anything before `reach` metres.
    bool Hits(Vector3 from, Vector3 way, float reach) const;
    /// Whether something hides the place from an eye `reach` metres away along `way`, which sees fronts only.
    bool Hides(Vector3 from, Vector3 way, float reach) const;

private:
    struct Triangle {
        Vector3 a, ab, ac;
    };
    struct Node {
        Vector3 low, high;
        int from, to, first = 0, second = 0;
    };

    int Build(int from, int to);
    template <typename Counts>
    bool Any(Vector3 from, Vector3 way, float reach, Counts&& counts) const;
    static bool Meets(const Node& node, Vector3 from, Vector3 inverse, float reach);
    static bool Meets(const Triangle& triangle, Vector3 from, Vector3 way, float reach);

    std::vector<Triangle> m_triangles;
    std::vector<Node> m_nodes;
};

/// Directions that lie evenly over the upper half of a ball, more of them upright than flat, as light counts.
std::vector<Vector3> WaysUp(int count);

}  // namespace content
