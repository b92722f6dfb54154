#include "content/generators/shape/Openness.h"

#include <algorithm>
#include <cmath>

#include "content/generators/shape/Parallel.h"

namespace content {

namespace {

struct Triangle {
    Vector3 a, ab, ac;
};

/// Triangles sorted into halves of halves, so that a ray meets few of them.
class Halves {
public:
    explicit Halves(std::vector<Triangle> triangles) : m_triangles(std::move(triangles)) {
        m_nodes.reserve(m_triangles.size());
        Build(0, static_cast<int>(m_triangles.size()));
    }

    bool Hits(Vector3 from, Vector3 way, float reach) const {
        if (m_triangles.empty()) return false;
        const Vector3 inverse{1 / way.x, 1 / way.y, 1 / way.z};
        int waiting[64] = {0};
        for (int count = 1; count > 0;) {
            const Node& node = m_nodes[waiting[--count]];
            if (!Meets(node, from, inverse, reach)) continue;
            if (node.second == 0) {
                for (int i = node.from; i < node.to; ++i) {
                    if (Meets(m_triangles[i], from, way, reach)) return true;
                }
            } else {
                waiting[count++] = node.first;
                waiting[count++] = node.second;
            }
        }
        return false;
    }

private:
    struct Node {
        Vector3 low, high;
        int from, to, first = 0, second = 0;
    };

    int Build(int from, int to) {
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
        if (to - from <= 4) return index;
        const Vector3 size = node.high - node.low;
        const int axis = size.x >= size.y && size.x >= size.z ? 0 : size.y >= size.z ? 1 : 2;
        const auto middle = [axis](const Triangle& t) {
            const Vector3 sum = t.a * 3 + t.ab + t.ac;
            return (&sum.x)[axis];
        };
        const int half = (from + to) / 2;
        std::nth_element(m_triangles.begin() + from, m_triangles.begin() + half, m_triangles.begin() + to,
                         [&](const Triangle& a, const Triangle& b) { return middle(a) < middle(b); });
        const int first = Build(from, half), second = Build(half, to);
        m_nodes[index].first = first;
        m_nodes[index].second = second;
        return index;
    }

    static bool Meets(const Node& node, Vector3 from, Vector3 inverse, float reach) {
        const Vector3 a = (node.low - from) * inverse, b = (node.high - from) * inverse;
        const float near = std::max({std::min(a.x, b.x), std::min(a.y, b.y), std::min(a.z, b.z), 0.0f});
        const float far = std::min({std::max(a.x, b.x), std::max(a.y, b.y), std::max(a.z, b.z), reach});
        return near <= far;
    }

    static bool Meets(const Triangle& t, Vector3 from, Vector3 way, float reach) {
        const Vector3 p = Cross(way, t.ac);
        const float determinant = Dot(t.ab, p);
        if (std::fabs(determinant) < 1e-12f) return false;
        const Vector3 s = from - t.a;
        const float u = Dot(s, p) / determinant;
        if (u < 0 || u > 1) return false;
        const Vector3 q = Cross(s, t.ab);
        const float v = Dot(way, q) / determinant;
        if (v < 0 || u + v > 1) return false;
        const float distance = Dot(t.ac, q) / determinant;
        return distance > 0 && distance < reach;
    }

    std::vector<Triangle> m_triangles;
    std::vector<Node> m_nodes;
};

/// Directions that lie evenly over half a ball, more of them upright than flat, as light counts.
std::vector<Vector3> Ways(int count) {
    std::vector<Vector3> ways;
    for (int i = 0; i < count; ++i) {
        const float height = std::sqrt(1 - (i + 0.5f) / count), turn = i * 2.3999632f;
        const float level = std::sqrt(1 - height * height);
        ways.push_back({std::cos(turn) * level, height, std::sin(turn) * level});
    }
    return ways;
}

}  // namespace

void BakeOpenness(const std::vector<Surface*>& surfaces, float reach, bool onGround, int rays,
                  const std::vector<Surface>& others) {
    std::vector<Triangle> triangles;
    std::vector<const Surface*> all(surfaces.begin(), surfaces.end());
    for (const Surface& other : others) all.push_back(&other);
    for (const Surface* surface : all) {
        for (size_t t = 0; t < surface->triangles.size(); t += 3) {
            const Vector3 a = surface->positions[surface->triangles[t]];
            triangles.push_back({a, surface->positions[surface->triangles[t + 1]] - a,
                                 surface->positions[surface->triangles[t + 2]] - a});
        }
    }
    const Halves halves(std::move(triangles));
    const std::vector<Vector3> ways = Ways(rays);
    for (Surface* surface : surfaces) {
        constexpr int Batch = 128;
        const int count = static_cast<int>(surface->VertexCount());
        Parallel((count + Batch - 1) / Batch, [&](int batch) {
            for (int i = batch * Batch; i < std::min(count, (batch + 1) * Batch); ++i) {
                const Vector3 normal = surface->normals[i];
                const Quaternion turned = Quaternion::FromTo({0, 1, 0}, normal);
                const Vector3 from = surface->positions[i] + normal * 0.01f;
                float open = 0;
                for (const Vector3& way : ways) {
                    const Vector3 direction = turned * way;
                    if (halves.Hits(from, direction, reach)) continue;
                    // The ground throws light back unless it's right there.
                    const bool down = onGround && direction.y < 0;
                    open += down ? std::min(std::max(from.y, 0.0f) / (-direction.y * 0.6f), 1.0f) : 1;
                }
                // Some light always finds its way around.
                surface->colours[i].a = 0.18f + 0.82f * open / static_cast<float>(rays);
            }
        });
    }
}

}  // namespace content
