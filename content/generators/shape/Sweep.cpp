#include "content/generators/shape/Sweep.h"

#include <algorithm>
#include <cmath>

namespace content {

Surface Sweep(const std::vector<CrossSection>& sections, int sides) {
    // Each cross-section has a ring of vertices.
    Surface surface;
    const auto firstVertex = [&](size_t section) { return static_cast<uint32_t>(section * sides); };
    for (size_t i = 0; i < sections.size(); ++i) {
        const float v = static_cast<float>(i) / (sections.size() - 1);
        for (int k = 0; k < sides; ++k) {
            const float turn = 6.2831853f * k / sides;
            surface.Add(sections[i].centre + sections[i].side * std::cos(turn) +
                        sections[i].up * std::sin(turn));
            surface.coordinates.push_back({static_cast<float>(k) / sides, v});
        }
    }
    for (size_t i = 1; i < sections.size(); ++i) {
        for (int k = 0; k < sides; ++k) {
            const int next = (k + 1) % sides;
            const uint32_t previousRing = firstVertex(i - 1), ring = firstVertex(i);
            surface.AddQuad(previousRing + k, previousRing + next, ring + next, ring + k);
        }
    }

    // Close both ends with triangles around a vertex in the middle. The two ends face opposite ways.
    for (const size_t end : {size_t{0}, sections.size() - 1}) {
        const bool isLast = end > 0;
        const uint32_t middle = surface.Add(sections[end].centre);
        surface.coordinates.push_back({0.5f, isLast ? 1.0f : 0.0f});
        for (int k = 0; k < sides; ++k) {
            const uint32_t here = firstVertex(end) + k, next = firstVertex(end) + (k + 1) % sides;
            if (isLast)
                surface.AddTriangle(here, next, middle);
            else
                surface.AddTriangle(next, here, middle);
        }
    }
    return surface.ComputeNormals();
}

// Returns an arch through the upper halves of the cross-sections. It is open below, where it lies on a
// surface.
Surface SweepUpperHalf(const std::vector<CrossSection>& sections, int pieces) {
    Surface surface;
    for (size_t i = 0; i < sections.size(); ++i) {
        for (int k = 0; k <= pieces; ++k) {
            const float turn = 3.1415927f * k / pieces;
            surface.Add(sections[i].centre + sections[i].side * std::cos(turn) +
                        sections[i].up * std::sin(turn));
            surface.coordinates.push_back(
                {static_cast<float>(k) / pieces, static_cast<float>(i) / (sections.size() - 1)});
            // Connect the vertex with the previous cross-section and with the previous vertex of this one.
            if (i == 0 || k == 0) continue;
            const auto here = static_cast<uint32_t>(surface.VertexCount() - 1), previous = here - pieces - 1;
            surface.AddQuad(previous - 1, previous, here, here - 1);
        }
    }
    return surface.ComputeNormals();
}

// Returns a smooth curve through all points, with `between` new points in each gap.
std::vector<Vector3> CurveThrough(const std::vector<Vector3>& points, int between) {
    std::vector<Vector3> result;
    const auto at = [&](int i) { return points[std::clamp(i, 0, static_cast<int>(points.size()) - 1)]; };
    // A Catmull-Rom spline: the curve from `b` to `c` also depends on the points before and after them.
    for (int i = 0; i + 1 < static_cast<int>(points.size()); ++i) {
        const Vector3 a = at(i - 1), b = at(i), c = at(i + 1), d = at(i + 2);
        for (int k = 0; k <= between; ++k) {
            const float t = static_cast<float>(k) / (between + 1);
            result.push_back((b * 2 + (c - a) * t + (a * 2 - b * 5 + c * 4 - d) * (t * t) +
                              (b * 3 - a - c * 3 + d) * (t * t * t)) *
                             0.5f);
        }
    }
    result.push_back(points.back());
    return result;
}

// `halfSize` returns half the width and half the height at a position along the path, from 0 to 1. `upAt`
// returns which way is up at a point.
std::vector<CrossSection> SectionsAlong(const std::vector<Vector3>& path,
                                        const std::function<Vector2(float)>& halfSize,
                                        const std::function<Vector3(Vector3)>& upAt) {
    std::vector<CrossSection> sections;
    for (size_t i = 0; i < path.size(); ++i) {
        const Vector3 next = path[std::min(i + 1, path.size() - 1)], previous = path[i == 0 ? 0 : i - 1];
        const Vector3 along = (next - previous).Normalised();
        const Vector3 up = ProjectOnPlane(upAt(path[i]), along).Normalised();
        const Vector2 half = halfSize(static_cast<float>(i) / (path.size() - 1));
        sections.push_back({path[i], Cross(up, along) * half.x, up * half.y});
    }
    return sections;
}

}  // namespace content
