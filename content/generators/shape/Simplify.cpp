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
    bool FindMinimum(Vector3& position) const {
        const double a = yy * zz - yz * yz, b = xz * yz - xy * zz, c = xy * yz - xz * yy;
        const double determinant = xx * a + xy * b + xz * c;
        if (std::fabs(determinant) < 1e-9 * std::pow(xx + yy + zz, 3)) return false;
        position.x = static_cast<float>(-(a * x + b * y + c * z) / determinant);
        position.y =
            static_cast<float>(-(b * x + (xx * zz - xz * xz) * y + (xy * xz - xx * yz) * z) / determinant);
        position.z =
            static_cast<float>(-(c * x + (xy * xz - xx * yz) * y + (xx * yy - xy * xy) * z) / determinant);
        return true;
    }
};

struct Collapse {
    float cost;
    uint32_t from, to;
    uint32_t stamp;  // sum of both vertices' stamps; if it has changed, the collapse is outdated
    Vector3 position;

    bool operator<(const Collapse& o) const {
        return cost != o.cost ? cost > o.cost : from != o.from ? from > o.from : to > o.to;
    }
};

class Simplifier {
public:
    Simplifier(Surface& surface, const SimplifyOptions& options)
        : m_places(surface.positions),
          m_triangles(surface.triangles),
          m_options(options),
          m_quadrics(m_places.size()),
          m_around(m_places.size()),
          m_stamps(m_places.size()),
          m_onBorder(m_places.size()),
          m_alive(surface.TriangleCount(), true) {
        for (uint32_t corner = 0; corner < m_triangles.size(); ++corner)
            m_around[m_triangles[corner]].push_back(corner / 3);
        for (uint32_t t = 0; t < m_alive.size(); ++t) AddTrianglePlane(t);
        for (uint32_t v = 0; v < m_places.size(); ++v) ConstrainBorder(v);
        for (uint32_t v = 0; v < m_places.size(); ++v) {
            for (const uint32_t other : Neighbours(v)) {
                if (v < other) QueueCollapse(v, other);
            }
        }
    }

    void Run() {
        size_t left = m_alive.size();
        while (left > m_options.triangles && !m_queue.empty()) {
            const Collapse next = m_queue.top();
            m_queue.pop();
            if (next.stamp != m_stamps[next.from] + m_stamps[next.to]) continue;
            if (m_around[next.from].empty() || m_around[next.to].empty() || !CanCollapse(next)) continue;
            left -= Apply(next);
        }
    }

    Surface Result() const {
        Surface result;
        std::vector<uint32_t> renamed(m_places.size(), UINT32_MAX);
        for (uint32_t t = 0; t < m_alive.size(); ++t) {
            for (uint32_t corner = t * 3; m_alive[t] && corner < t * 3 + 3; ++corner) {
                uint32_t& name = renamed[m_triangles[corner]];
                if (name == UINT32_MAX) name = result.Add(m_places[m_triangles[corner]]);
                result.triangles.push_back(name);
            }
        }
        return result;
    }

private:
    Vector3 Corner(uint32_t triangle, int corner) const {
        return m_places[m_triangles[triangle * 3 + corner]];
    }
    Vector3 Normal(uint32_t triangle) const {
        const Vector3 a = Corner(triangle, 0);
        return Cross(Corner(triangle, 1) - a, Corner(triangle, 2) - a);
    }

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

    void ConstrainBorder(uint32_t vertex) {
        for (const uint32_t other : Neighbours(vertex)) {
            uint32_t shared = 0, last = 0;
            for (const uint32_t t : m_around[vertex]) {
                if (!HasVertex(t, other)) continue;
                ++shared;
                last = t;
            }
            if (shared != 1) continue;
            m_onBorder[vertex] = true;
            const Vector3 along = m_places[other] - m_places[vertex];
            const Vector3 side = Unit(Cross(along, Normal(last)));
            m_quadrics[vertex].AddPlane(side, -Dot(side, m_places[vertex]), along.SquaredLength() * 50);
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
        std::sort(result.begin(), result.end());
        result.erase(std::unique(result.begin(), result.end()), result.end());
        return result;
    }

    /// Returns whether the vertex is shared with the mirrored half of the shape.
    bool IsShared(uint32_t vertex) const { return m_options.isRightHalf && m_places[vertex].x == 0; }

    void QueueCollapse(uint32_t from, uint32_t to) {
        const Quadric sum = m_quadrics[from] + m_quadrics[to];
        const Vector3 middle = (m_places[from] + m_places[to]) * 0.5f;
        const float length = Distance(m_places[from], m_places[to]);
        // If one of the two vertices is less free to move, the merged vertex gets its position. A vertex on a
        // border must stay on the border. A vertex that the mirrored half of the shape also has must stay at
        // x = 0, too.
        const auto ties = [&](uint32_t v) { return m_onBorder[v] + IsShared(v); };
        Vector3 position;
        if (ties(from) != ties(to))
            position = m_places[ties(from) > ties(to) ? from : to];
        else if (!sum.FindMinimum(position) || Distance(position, middle) > length)
            position = middle;
        if (IsShared(from) && IsShared(to)) position.x = 0;
        m_queue.push({static_cast<float>(std::max(sum.ErrorAt(position), 0.0)), from, to,
                      m_stamps[from] + m_stamps[to], position});
    }

    bool CanCollapse(const Collapse& collapse) const {
        const std::vector<uint32_t> a = Neighbours(collapse.from), b = Neighbours(collapse.to);
        std::vector<uint32_t> common;
        std::set_intersection(a.begin(), a.end(), b.begin(), b.end(), std::back_inserter(common));
        size_t shared = 0;
        for (const uint32_t t : m_around[collapse.from]) shared += HasVertex(t, collapse.to);
        // Refuse collapses that would pinch the surface together at one vertex, or that would close a narrow
        // band between two borders.
        if (common.size() != shared) return false;
        if (shared > 1 && m_onBorder[collapse.from] && m_onBorder[collapse.to]) return false;
        if (m_options.longestEdge) {
            const float limit = m_options.longestEdge(collapse.position);
            for (const auto* side : {&a, &b}) {
                for (const uint32_t other : *side) {
                    if (other != collapse.from && other != collapse.to &&
                        Distance(m_places[other], collapse.position) > limit)
                        return false;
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
            const Vector3 now = Cross(corner[1] - corner[0], corner[2] - corner[0]);
            if (Dot(Unit(now), Unit(Normal(t))) < 0.3f) return false;
            const float edges = (corner[1] - corner[0]).SquaredLength() +
                                (corner[2] - corner[1]).SquaredLength() +
                                (corner[0] - corner[2]).SquaredLength();
            if (now.Length() < edges * 0.06f) return false;
        }
        return true;
    }

    size_t Apply(const Collapse& collapse) {
        const uint32_t from = collapse.from, to = collapse.to;
        size_t removed = 0;
        for (const uint32_t t : m_around[from]) {
            if (HasVertex(t, to)) {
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
        m_places[to] = collapse.position;
        m_quadrics[to] = m_quadrics[to] + m_quadrics[from];
        m_onBorder[to] = m_onBorder[to] || m_onBorder[from];
        ++m_stamps[from];
        ++m_stamps[to];
        for (const uint32_t other : Neighbours(to)) QueueCollapse(std::min(to, other), std::max(to, other));
        return removed;
    }

    std::vector<Vector3> m_places;
    std::vector<uint32_t> m_triangles;
    const SimplifyOptions& m_options;
    std::vector<Quadric> m_quadrics;
    std::vector<std::vector<uint32_t>> m_around;
    std::vector<uint32_t> m_stamps;
    std::vector<bool> m_onBorder;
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
