#include "content/generators/shape/TriangleVisibility.h"

#include <algorithm>
#include <cmath>

namespace content {

namespace {

/// `PixelWidth`: width of a pixel of each view, in metres. `Views`: number of views of each pose.
constexpr float PixelWidth = 0.0025f;
constexpr int Views = 60;

/// A view of the shape from far away. Stores the nearest triangle for each pixel.
class VisibilityBuffer {
public:
    VisibilityBuffer(const std::vector<Vector3>& positions, const Quaternion& rotation) {
        // Convert the positions to pixels in x and y, and to the distance from the viewer in z.
        Vector3 low = Vector3::One() * 1e9f, high = low * -1;
        for (const Vector3 position : positions) {
            const Vector3 p = rotation.Inverse() * position / PixelWidth;
            low = {std::min(low.x, p.x), std::min(low.y, p.y), 0};
            high = {std::max(high.x, p.x), std::max(high.y, p.y), 0};
            m_positions.push_back(p);
        }
        for (Vector3& p : m_positions) p -= low;
        m_width = static_cast<int>(high.x - low.x) + 1;
        m_height = static_cast<int>(high.y - low.y) + 1;
        m_nearest.resize(static_cast<size_t>(m_width) * static_cast<size_t>(m_height), {1e9f, None});
    }

    /// Stores the triangle's number for each pixel where it's the nearest triangle so far. Ignores triangles
    /// that show their back.
    void DrawTriangle(uint32_t number, const uint32_t* corners) {
        const Vector3 a = m_positions[corners[0]], b = m_positions[corners[1]], c = m_positions[corners[2]];
        // Twice the area, negative if the corners are in clockwise order, as those of a front are.
        const float area = (b.x - a.x) * (c.y - a.y) - (b.y - a.y) * (c.x - a.x);
        const bool showsBack = area >= 0;
        if (showsBack) return;

        const auto [left, right] = std::minmax({a.x, b.x, c.x});
        const auto [bottom, top] = std::minmax({a.y, b.y, c.y});
        for (int y = static_cast<int>(bottom); y <= static_cast<int>(top); ++y) {
            for (int x = static_cast<int>(left); x <= static_cast<int>(right); ++x) {
                // The pixel's middle, relative to `a`, is (b - a) * toB + (c - a) * toC.
                const float px = static_cast<float>(x) + 0.5f - a.x, py = static_cast<float>(y) + 0.5f - a.y;
                const float toB = (px * (c.y - a.y) - py * (c.x - a.x)) / area;
                const float toC = ((b.x - a.x) * py - (b.y - a.y) * px) / area;
                const bool isOutside = toB < 0 || toC < 0 || toB + toC > 1;
                if (isOutside) continue;
                const float depth = a.z + toB * (b.z - a.z) + toC * (c.z - a.z);
                Nearest& nearest = m_nearest[static_cast<size_t>(y * m_width + x)];
                if (depth < nearest.depth) nearest = {depth, number};
            }
        }
    }
    /// Adds `share` to the entry in `seen` of each triangle that is visible in this view. `share`: the share
    /// of this view in all views.
    void CountVisible(std::vector<float>& seen, float share) const {
        std::vector<bool> isVisible(seen.size());
        for (const Nearest& nearest : m_nearest) {
            if (nearest.triangle != None) isVisible[nearest.triangle] = true;
        }
        for (size_t i = 0; i < seen.size(); ++i) seen[i] += isVisible[i] ? share : 0;
    }

private:
    static constexpr uint32_t None = UINT32_MAX;
    /// The nearest triangle at a pixel, or None.
    struct Nearest {
        float depth;
        uint32_t triangle;
    };
    std::vector<Vector3> m_positions;
    int m_width, m_height;
    std::vector<Nearest> m_nearest;
};

}  // namespace

// Returns the share of views, from 0 to 1, that show each triangle. There are views of each pose from all
// sides.
std::vector<float> TriangleVisibility(const std::vector<std::vector<Vector3>>& poses,
                                      const std::vector<uint32_t>& triangles) {
    std::vector<float> seen(triangles.size() / 3);
    for (const std::vector<Vector3>& positions : poses) {
        for (int view = 0; view < Views; ++view) {
            // The views are spread evenly over a sphere.
            const float elevation = std::asin(2 * (static_cast<float>(view) + 0.5f) / Views - 1);  // radians
            constexpr float GoldenAngle = 137.508f;                                                // degrees
            const float turn = static_cast<float>(view) * GoldenAngle;
            VisibilityBuffer buffer(positions,
                                    Quaternion::Euler({elevation * engine::RadiansToDegrees, turn, 0}));
            for (uint32_t i = 0; i < seen.size(); ++i) buffer.DrawTriangle(i, &triangles[i * 3]);
            buffer.CountVisible(seen, 1 / static_cast<float>(Views * poses.size()));
        }
    }
    return seen;
}

}  // namespace content
