#pragma once

#include "content/generators/shape/Surface.h"

namespace content {

/// Triangles sorted into halves of halves, so that a ray meets few of them.
class Halves {
public:
    explicit Halves(const std::vector<const Surface*>& surfaces);

    /// Whether a ray meets anything before `reach` metres.
    bool Hits(Vector3 from, Vector3 way, float reach) const;
    /// How many metres away along `way` an eye may be that sees the place, up to `reach`. It sees fronts
    /// only, and is never inside of anything.
    float Sight(Vector3 from, Vector3 way, float reach) const;

private:
    struct Triangle {
        Vector3 a, ab, ac;
    };
    struct Node {
        Vector3 low, high;
        int from, to, first = 0, second = 0;
    };

    int Build(int from, int to);
    /// Until `found`, which gets each triangle on the way and its distance, is content. It may shorten the
    /// reach.
    template <typename Found>
    bool Any(Vector3 from, Vector3 way, const float& reach, Found&& found) const;
    static bool Meets(const Node& node, Vector3 from, Vector3 inverse, float reach);
    /// Infinite where it's missed.
    static float DistanceTo(const Triangle& triangle, Vector3 from, Vector3 way);

    std::vector<Triangle> m_triangles;
    std::vector<Node> m_nodes;
};

/// Directions that lie evenly over the upper half of a ball, more of them upright than flat, as light counts.
std::vector<Vector3> WaysUp(int count);

}  // namespace content
