#include "content/generators/shape/Simplify.h"

#include <algorithm>
#include <cmath>
#include <queue>

namespace content {

namespace {

/// The error that a vertex has at a position: the weighted sum of the squared distances from this position to
/// the planes and points that were added.
struct Quadric {
    double xx = 0, xy = 0, xz = 0, yy = 0, yz = 0, zz = 0, x = 0, y = 0, z = 0, rest = 0;

    /// Adds the plane with the normal `n`. For all points p on it, Dot(n, p) + d is 0.
    void AddPlane(Vector3 n, double d, double weight) {
        xx += weight * n.x * n.x, xy += weight * n.x * n.y, xz += weight * n.x * n.z;
        yy += weight * n.y * n.y, yz += weight * n.y * n.z, zz += weight * n.z * n.z;
        x += weight * n.x * d, y += weight * n.y * d, z += weight * n.z * d;
        rest += weight * d * d;
    }
    void AddPoint(Vector3 p, double weight) {
        xx += weight, yy += weight, zz += weight;
        x -= weight * p.x, y -= weight * p.y, z -= weight * p.z;
        rest += weight * p.SquaredLength();
    }
    Quadric operator+(const Quadric& o) const {
        return {xx + o.xx, xy + o.xy, xz + o.xz, yy + o.yy, yz + o.yz,
                zz + o.zz, x + o.x,   y + o.y,   z + o.z,   rest + o.rest};
    }
    double ErrorAt(Vector3 p) const {
        return xx * p.x * p.x + yy * p.y * p.y + zz * p.z * p.z +
               2 * (xy * p.x * p.y + xz * p.x * p.z + yz * p.y * p.z) + 2 * (x * p.x + y * p.y + z * p.z) +
               rest;
    }
    /// Sets `position` to where the error is smallest. Returns false if there is no such single position, for
    /// example if all planes are nearly parallel.
    bool FindMinimum(Vector3& position) const {
        // The slope is 0 there in all three directions. Solve these equations by Cramer's rule.
        const double a = yy * zz - yz * yz, b = xz * yz - xy * zz, c = xy * yz - xz * yy;
        const double determinant = xx * a + xy * b + xz * c;
        // Like the determinant, the limit grows with the third power of the planes' weights.
        const bool isAmbiguous = std::fabs(determinant) < 1e-9 * std::pow(xx + yy + zz, 3);
        if (isAmbiguous) return false;
        position.x = static_cast<float>(-(a * x + b * y + c * z) / determinant);
        position.y =
            static_cast<float>(-(b * x + (xx * zz - xz * xz) * y + (xy * xz - xx * yz) * z) / determinant);
        position.z =
            static_cast<float>(-(c * x + (xy * xz - xx * yz) * y + (xx * yy - xy * xy) * z) / determinant);
        return true;
    }
};

/// A possible step of the simplification: merges the vertices `from` and `to` into one at `position`.
struct Collapse {
    float cost;
    uint32_t from, to;
    uint32_t version;  // sum of both vertices' versions; if it has changed, the collapse is outdated
    Vector3 position;

    /// Puts the cheapest collapse first in a priority queue, which begins with the largest element. The
    /// vertices decide between equal costs, so that the result is always the same.
    bool operator<(const Collapse& o) const {
        if (cost != o.cost) return cost > o.cost;
        if (from != o.from) return from > o.from;
        return to > o.to;
    }
};

class Simplifier {
public:
    Simplifier(Surface& surface, const SimplifyOptions& options)
        : m_positions(surface.positions),
          m_triangles(surface.triangles),
          m_options(options),
          m_quadrics(m_positions.size()),
          m_around(m_positions.size()),
          m_versions(m_positions.size()),
          m_onBorder(m_positions.size()),
          m_alive(surface.TriangleCount(), true) {
        for (uint32_t corner = 0; corner < m_triangles.size(); ++corner)
            m_around[m_triangles[corner]].push_back(corner / 3);
        for (uint32_t t = 0; t < m_alive.size(); ++t) AddTrianglePlane(t);
        for (uint32_t v = 0; v < m_positions.size(); ++v) ConstrainBorder(v);
        for (uint32_t v = 0; v < m_positions.size(); ++v) {
            for (const uint32_t other : Neighbours(v)) {
                // Both ends of an edge have each other as neighbours. Queue the edge only once.
                if (v < other) QueueCollapse(v, other);
            }
        }
    }

    /// Merges vertices, the cheapest pair first, until few enough triangles are left.
    void Run() {
        size_t triangleCount = m_alive.size();
        while (triangleCount > m_options.triangles && !m_queue.empty()) {
            const Collapse next = m_queue.top();
            m_queue.pop();

            const bool isOutdated = next.version != m_versions[next.from] + m_versions[next.to];
            if (isOutdated) continue;
            // A vertex may have lost all its triangles when its neighbours were merged.
            const bool isUnused = m_around[next.from].empty() || m_around[next.to].empty();
            if (isUnused || !CanCollapse(next)) continue;
            triangleCount -= Apply(next);
        }
    }

    /// Returns the triangles that are left, with only the vertices that they use.
    Surface Result() const {
        Surface result;
        // For each old vertex, its index in `result`, or UINT32_MAX if it hasn't been added yet.
        std::vector<uint32_t> newIndices(m_positions.size(), UINT32_MAX);
        for (uint32_t t = 0; t < m_alive.size(); ++t) {
            if (!m_alive[t]) continue;
            for (uint32_t corner = t * 3; corner < t * 3 + 3; ++corner) {
                uint32_t& index = newIndices[m_triangles[corner]];
                if (index == UINT32_MAX) index = result.Add(m_positions[m_triangles[corner]]);
                result.triangles.push_back(index);
            }
        }
        return result;
    }

private:
    Vector3 Corner(uint32_t triangle, int corner) const {
        return m_positions[m_triangles[triangle * 3 + corner]];
    }
    Vector3 Normal(uint32_t triangle) const {
        const Vector3 a = Corner(triangle, 0);
        return Cross(Corner(triangle, 1) - a, Corner(triangle, 2) - a);
    }

    /// Makes it costly to move the triangle's vertices out of its plane.
    void AddTrianglePlane(uint32_t triangle) {
        const Vector3 normal = Normal(triangle);
        const double area = normal.Length() * 0.5;
        const Vector3 unit = Unit(normal);
        for (int corner = 0; corner < 3; ++corner) {
            const Vector3 position = Corner(triangle, corner);
            const double weight = area * (m_options.importance ? m_options.importance(position) : 1);
            Quadric& quadric = m_quadrics[m_triangles[triangle * 3 + corner]];
            quadric.AddPlane(unit, -Dot(unit, position), weight);
            // Pull slightly towards the old position, so that triangles in flat areas keep similar sizes.
            quadric.AddPoint(position, weight * 0.002);
        }
    }

    /// If the vertex is on an open border, notes that, and makes it costly to move the vertex off the border.
    void ConstrainBorder(uint32_t vertex) {
        for (const uint32_t other : Neighbours(vertex)) {
            // An edge is on a border if only one triangle has it.
            uint32_t triangleCount = 0, triangle = 0;
            for (const uint32_t t : m_around[vertex]) {
                if (!HasVertex(t, other)) continue;
                ++triangleCount;
                triangle = t;
            }
            if (triangleCount != 1) continue;
            m_onBorder[vertex] = true;

            // The plane through the edge that is perpendicular to the triangle. Leaving it costs far more
            // than leaving the plane of a triangle.
            constexpr float BorderWeight = 50;
            const Vector3 along = m_positions[other] - m_positions[vertex];
            const Vector3 normal = Unit(Cross(along, Normal(triangle)));
            m_quadrics[vertex].AddPlane(normal, -Dot(normal, m_positions[vertex]),
                                        along.SquaredLength() * BorderWeight);
        }
    }

    bool HasVertex(uint32_t triangle, uint32_t vertex) const {
        const uint32_t* corners = &m_triangles[triangle * 3];
        return corners[0] == vertex || corners[1] == vertex || corners[2] == vertex;
    }

    std::vector<uint32_t> Neighbours(uint32_t vertex) const {
        std::vector<uint32_t> result;
        for (const uint32_t t : m_around[vertex]) {
            for (uint32_t corner = t * 3; corner < t * 3 + 3; ++corner) {
                if (m_triangles[corner] != vertex) result.push_back(m_triangles[corner]);
            }
        }
        // Two triangles have the same neighbour where they share an edge. List it only once.
        std::sort(result.begin(), result.end());
        result.erase(std::unique(result.begin(), result.end()), result.end());
        return result;
    }

    /// Returns whether the vertex is shared with the mirrored half of the shape.
    bool IsShared(uint32_t vertex) const { return m_options.isRightHalf && m_positions[vertex].x == 0; }

    /// Queues the collapse of an edge, with the best position for the merged vertex and the error there.
    void QueueCollapse(uint32_t from, uint32_t to) {
        const Quadric sum = m_quadrics[from] + m_quadrics[to];
        const Vector3 middle = (m_positions[from] + m_positions[to]) * 0.5f;
        const float length = Distance(m_positions[from], m_positions[to]);
        // If one of the two vertices is less free to move, the merged vertex gets its position. Vertices on a
        // border must stay there, and vertices that are shared with the mirrored half must stay at x = 0.
        const auto constraintCount = [&](uint32_t v) { return m_onBorder[v] + IsShared(v); };
        Vector3 position;
        if (constraintCount(from) != constraintCount(to))
            position = m_positions[constraintCount(from) > constraintCount(to) ? from : to];
        else if (!sum.FindMinimum(position) || Distance(position, middle) > length)
            position = middle;  // there is no best position, or it's far from the edge
        if (IsShared(from) && IsShared(to)) position.x = 0;
        // Rounding can make a tiny error negative.
        const auto cost = static_cast<float>(std::max(sum.ErrorAt(position), 0.0));
        m_queue.push({cost, from, to, m_versions[from] + m_versions[to], position});
    }

    /// Returns whether a collapse keeps the surface intact and its edges short enough.
    bool CanCollapse(const Collapse& collapse) const {
        const std::vector<uint32_t> a = Neighbours(collapse.from), b = Neighbours(collapse.to);
        std::vector<uint32_t> common;
        std::set_intersection(a.begin(), a.end(), b.begin(), b.end(), std::back_inserter(common));
        size_t sharedTriangles = 0;
        for (const uint32_t t : m_around[collapse.from]) sharedTriangles += HasVertex(t, collapse.to);

        // A common neighbour beyond those in the shared triangles: the collapse would pinch the surface
        // together at one vertex.
        if (common.size() != sharedTriangles) return false;
        // An edge across a narrow band between two borders: the collapse would close the band.
        const bool isBetweenBorders =
            sharedTriangles > 1 && m_onBorder[collapse.from] && m_onBorder[collapse.to];
        if (isBetweenBorders) return false;

        if (m_options.longestEdge) {
            const float limit = m_options.longestEdge(collapse.position);
            for (const auto* neighbours : {&a, &b}) {
                for (const uint32_t other : *neighbours) {
                    const bool disappears = other == collapse.from || other == collapse.to;
                    if (!disappears && Distance(m_positions[other], collapse.position) > limit) return false;
                }
            }
        }
        return CanMove(collapse.from, collapse.to, collapse.position) &&
               CanMove(collapse.to, collapse.from, collapse.position);
    }

    /// Returns whether `vertex` can move to `position` without flipping a triangle or making it very thin.
    /// Ignores triangles that also have the vertex `gone`, because they disappear.
    bool CanMove(uint32_t vertex, uint32_t gone, Vector3 position) const {
        for (const uint32_t t : m_around[vertex]) {
            if (HasVertex(t, gone)) continue;
            Vector3 corner[3];
            for (int i = 0; i < 3; ++i)
                corner[i] = m_triangles[t * 3 + i] == vertex ? position : Corner(t, i);
            // The length of a triangle's normal is twice its area.
            const Vector3 newNormal = Cross(corner[1] - corner[0], corner[2] - corner[0]);
            // Also avoid triangles that turn by more than about 70 degrees.
            const bool flips = Dot(Unit(newNormal), Unit(Normal(t))) < 0.3f;
            if (flips) return false;
            const float squaredEdges = (corner[1] - corner[0]).SquaredLength() +
                                       (corner[2] - corner[1]).SquaredLength() +
                                       (corner[0] - corner[2]).SquaredLength();
            // For comparison: an equilateral triangle has 0.29.
            const bool isThin = newNormal.Length() < squaredEdges * 0.06f;
            if (isThin) return false;
        }
        return true;
    }

    /// Merges the vertex `from` of the collapse into `to`. Returns the number of triangles that this removes.
    size_t Apply(const Collapse& collapse) {
        const uint32_t from = collapse.from, to = collapse.to;
        size_t removed = 0;
        for (const uint32_t t : m_around[from]) {
            const bool disappears = HasVertex(t, to);
            if (disappears) {
                m_alive[t] = false;
                ++removed;
                for (uint32_t corner = t * 3; corner < t * 3 + 3; ++corner) {
                    if (m_triangles[corner] != from) std::erase(m_around[m_triangles[corner]], t);
                }
                continue;
            }
            std::replace(&m_triangles[t * 3], &m_triangles[t * 3] + 3, from, to);
            m_around[to].push_back(t);
        }
        m_around[from].clear();

        m_positions[to] = collapse.position;
        m_quadrics[to] = m_quadrics[to] + m_quadrics[from];
        m_onBorder[to] = m_onBorder[to] || m_onBorder[from];
        // This makes the queued collapses of both vertices outdated, so queue new ones.
        ++m_versions[from];
        ++m_versions[to];
        for (const uint32_t other : Neighbours(to)) QueueCollapse(std::min(to, other), std::max(to, other));
        return removed;
    }

    std::vector<Vector3> m_positions;
    std::vector<uint32_t> m_triangles;
    const SimplifyOptions& m_options;
    std::vector<Quadric> m_quadrics;
    /// For each vertex, the triangles that have it as a corner.
    std::vector<std::vector<uint32_t>> m_around;
    /// For each vertex, how many times it has been merged.
    std::vector<uint32_t> m_versions;
    /// For each vertex, whether it is on an open border.
    std::vector<bool> m_onBorder;
    /// For each triangle, whether it still exists.
    std::vector<bool> m_alive;
    std::priority_queue<Collapse> m_queue;
};

}  // namespace

void Simplify(Surface& surface, const SimplifyOptions& options) {
    Simplifier simplifier(surface, options);
    simplifier.Run();
    surface = simplifier.Result();
}

}  // namespace content
