#include "content/generators/shape/Rays.h"

#include <algorithm>
#include <cmath>
#include <limits>

namespace content {

TriangleTree::TriangleTree(const std::vector<const Surface*>& surfaces) {
    for (const Surface* surface : surfaces) {
        for (size_t t = 0; t < surface->triangles.size(); t += 3) {
            const Vector3 a = surface->positions[surface->triangles[t]];
            m_triangles.push_back({a, surface->positions[surface->triangles[t + 1]] - a,
                                   surface->positions[surface->triangles[t + 2]] - a});
        }
    }
    m_nodes.reserve(m_triangles.size());
    Build(0, static_cast<int>(m_triangles.size()));
}

bool TriangleTree::Hits(Vector3 from, Vector3 way, float reach) const {
    return AnyHit(from, way, reach, [](const Triangle&, float) { return true; });
}

float TriangleTree::ViewDistance(Vector3 from, Vector3 way, float reach) const {
    // The ray runs from the point towards the camera. `begin`: distance at which it first enters a solid,
    // through the front of a triangle. `end`: distance at which it first leaves a solid, through the back of
    // a triangle. A camera beyond `end` sees the front of that triangle instead of the point. Between `begin`
    // and `end`, it would be inside the solid.
    float begin = reach, end = reach;
    AnyHit(from, way, end, [&](const Triangle& t, float distance) {
        float& nearest = Dot(Cross(t.ab, t.ac), way) > 0 ? end : begin;
        nearest = std::min(nearest, distance);
        return false;
    });
    if (end == reach) return reach;
    return begin < end ? begin : 0;
}

template <typename Found>
bool TriangleTree::AnyHit(Vector3 from, Vector3 way, const float& reach, Found&& found) const {
    if (m_triangles.empty()) return false;
    const Vector3 inverse{1 / way.x, 1 / way.y, 1 / way.z};
    int waiting[64] = {0};
    for (int count = 1; count > 0;) {
        const Node& node = m_nodes[waiting[--count]];
        if (!HitsBox(node, from, inverse, reach)) continue;
        if (node.second == 0) {
            for (int i = node.from; i < node.to; ++i) {
                const float distance = DistanceTo(m_triangles[i], from, way);
                if (distance < reach && found(m_triangles[i], distance)) return true;
            }
        } else {
            waiting[count++] = node.first;
            waiting[count++] = node.second;
        }
    }
    return false;
}

int TriangleTree::Build(int from, int to) {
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

bool TriangleTree::HitsBox(const Node& node, Vector3 from, Vector3 inverse, float reach) {
    const Vector3 a = (node.low - from) * inverse, b = (node.high - from) * inverse;
    const float near = std::max({std::min(a.x, b.x), std::min(a.y, b.y), std::min(a.z, b.z), 0.0f});
    const float far = std::min({std::max(a.x, b.x), std::max(a.y, b.y), std::max(a.z, b.z), reach});
    return near <= far;
}

float TriangleTree::DistanceTo(const Triangle& t, Vector3 from, Vector3 way) {
    constexpr float Missed = std::numeric_limits<float>::infinity();
    const Vector3 p = Cross(way, t.ac);
    const float determinant = Dot(t.ab, p);
    if (std::fabs(determinant) < 1e-12f) return Missed;
    const Vector3 s = from - t.a;
    const float u = Dot(s, p) / determinant;
    if (u < 0 || u > 1) return Missed;
    const Vector3 q = Cross(s, t.ab);
    const float v = Dot(way, q) / determinant;
    if (v < 0 || u + v > 1) return Missed;
    const float distance = Dot(t.ac, q) / determinant;
    return distance > 0 ? distance : Missed;
}

std::vector<Vector3> HemisphereDirections(int count) {
    std::vector<Vector3> ways;
    for (int i = 0; i < count; ++i) {
        const float height = std::sqrt(1 - (i + 0.5f) / count), turn = i * 2.3999632f;
        const float level = std::sqrt(1 - height * height);
        ways.push_back({std::cos(turn) * level, height, std::sin(turn) * level});
    }
    return ways;
}

}  // namespace content
