#include "content/generators/icons/Painter.h"

#include <algorithm>
#include <cmath>
#include <limits>

namespace content {

namespace {

float Dot(Vector2 a, Vector2 b) { return a.x * b.x + a.y * b.y; }

/// Rotates a point around the origin, counter-clockwise.
Vector2 Rotate(Vector2 at, float degrees) {
    const float angle = degrees * 3.14159265f / 180, cosine = std::cos(angle), sine = std::sin(angle);
    return {at.x * cosine - at.y * sine, at.x * sine + at.y * cosine};
}

float DistanceToSegment(Vector2 at, Vector2 from, Vector2 to) {
    const Vector2 segment = to - from, fromStart = at - from;
    const float squaredLength = std::max(segment.SquaredLength(), 1e-9f);  // never 0, because it's a divisor
    // The nearest point of the segment, from 0 at its beginning to 1 at its end.
    const float nearest = std::clamp(Dot(fromStart, segment) / squaredLength, 0.0f, 1.0f);
    return (fromStart - segment * nearest).Length();
}

/// Returns the points of a smooth curve through the given points.
std::vector<Vector2> CurveThrough(const std::vector<Vector2>& points, bool closed) {
    constexpr int Steps = 7;  // between two given points
    const int count = static_cast<int>(points.size());
    const int sections = closed ? count : count - 1;
    // Beyond its ends, a closed curve starts again, and an open one repeats its first or last point.
    const auto point = [&](int i) {
        const int index = closed ? (i + count) % count : std::clamp(i, 0, count - 1);
        return points[static_cast<size_t>(index)];
    };

    // A Catmull-Rom spline: the section between b and c depends also on their neighbours a and d.
    std::vector<Vector2> curve;
    for (int i = 0; i < sections; ++i) {
        const Vector2 a = point(i - 1), b = point(i), c = point(i + 1), d = point(i + 2);
        for (int step = 0; step < Steps; ++step) {
            const float t = static_cast<float>(step) / Steps;
            curve.push_back((b * 2 + (c - a) * t + (a * 2 - b * 5 + c * 4 - d) * (t * t) +
                             (b * 3 - a - c * 3 + d) * (t * t * t)) *
                            0.5f);
        }
    }
    if (!closed) curve.push_back(points.back());
    return curve;
}

/// Distance function of a line or, if `isArea` is true, of the area that the line encloses. Far away, where
/// the exact value doesn't matter, it returns a quick estimate.
class Outline {
public:
    Outline(std::vector<Vector2> points, bool isArea) : m_points(std::move(points)), m_isArea(isArea) {
        for (const Vector2 point : m_points) {
            m_boxLow = {std::min(m_boxLow.x, point.x), std::min(m_boxLow.y, point.y)};
            m_boxHigh = {std::max(m_boxHigh.x, point.x), std::max(m_boxHigh.y, point.y)};
        }
    }

    /// Returns the distance of a point to the line or to the area's edge, negative inside the area.
    float operator()(Vector2 at) const {
        // Far away, return a quick estimate: the distance to the box around all points.
        constexpr float Far = 0.3f;
        const float boxDistance =
            std::max({m_boxLow.x - at.x, at.x - m_boxHigh.x, m_boxLow.y - at.y, at.y - m_boxHigh.y});
        if (boxDistance > Far) return boxDistance;

        float distance = std::numeric_limits<float>::max();
        bool isInside = false;
        // An area also has an edge from the last point to the first.
        for (size_t i = m_isArea ? 0 : 1; i < m_points.size(); ++i) {
            const Vector2 to = m_points[i], from = m_points[i ? i - 1 : m_points.size() - 1];
            distance = std::min(distance, DistanceToSegment(at, from, to));
            // A point is inside if a line from there to the right crosses an odd number of edges.
            if (IsCrossed(at, from, to)) isInside = !isInside;
        }
        return m_isArea && isInside ? -distance : distance;
    }

private:
    /// Returns whether the edge from `from` to `to` crosses the level line from `at` to the right.
    static bool IsCrossed(Vector2 at, Vector2 from, Vector2 to) {
        const bool reachesHeight = (from.y > at.y) != (to.y > at.y);
        // Compare with the x that the edge has at this height.
        return reachesHeight && at.x < (to.x - from.x) * (at.y - from.y) / (to.y - from.y) + from.x;
    }

    std::vector<Vector2> m_points;
    bool m_isArea;
    /// Corners of the box around all points. Before the first point is added, they are far outside of icons.
    Vector2 m_boxLow{9, 9}, m_boxHigh{-9, -9};
};

/// Returns how much of a pixel a shape covers, from 0 to 1. `distance`: from the pixel to the shape's edge,
/// negative inside the shape; `soft`: half of the width over which the edge fades out.
float Coverage(float distance, float soft) {
    return engine::EaseInOut(engine::Clamp01(0.5f - distance / (2 * soft)));
}

/// Puts `colour` over the colour `below`, which may be transparent, too. `coverage`: the share of the pixel
/// that `colour` covers.
void BlendOver(Colour& below, Colour colour, float coverage) {
    const float opacity = coverage * colour.a;
    const float totalOpacity = opacity + below.a * (1 - opacity);
    const float share = totalOpacity > 0 ? opacity / totalOpacity : 0;  // of `colour` in the result
    below = {engine::Lerp(below.r, colour.r, share), engine::Lerp(below.g, colour.g, share),
             engine::Lerp(below.b, colour.b, share), totalOpacity};
}

/// Returns the colour of a layer in the light. `distance`: from the point `at` to the edge of the layer's
/// shape, negative inside the shape.
Colour LitColour(const Layer& layer, Vector2 at, float distance) {
    constexpr Vector2 StepToLight{0.028f, 0.050f};
    float brightness = 0.97f + 0.07f * at.y;  // a little more at the top of the icon

    // On the rounded edge, brighten the side that faces the light, and darken the other side. Where the edge
    // faces the light, a step towards it leads out of the shape, so the distance grows.
    const bool isOnBevel = layer.bevel > 0 && distance > -layer.bevel;
    if (isOnBevel) {
        const float slope = (layer.shape(at + StepToLight) - distance) / StepToLight.Length();
        const float nearness = std::clamp(1 + distance / layer.bevel, 0.0f, 1.0f);  // 1 at the edge
        brightness += 0.20f * std::clamp(slope, -1.0f, 1.0f) * nearness * nearness;
    }

    const auto lit = [brightness](float channel) { return std::clamp(channel * brightness, 0.0f, 1.0f); };
    return {lit(layer.colour.r), lit(layer.colour.g), lit(layer.colour.b), layer.colour.a};
}

/// Returns the colour of a pixel: all layers, and below them the shadow of the opaque ones.
Colour ColourAt(const Drawing& drawing, Vector2 at) {
    // Half of the width over which the edges of layers and of the shadow fade out. For layers, it's about
    // half a pixel.
    constexpr float EdgeSoftness = 1.2f / Icon::Side, ShadowSoftness = 0.07f;
    constexpr Vector2 ShadowOffset{0, 0.06f};  // from the shadow up to what casts it
    constexpr Colour Shadow{0.30f, 0.20f, 0.18f, 0.30f};

    float shadowDistance = std::numeric_limits<float>::max();
    for (const Layer& layer : drawing) {
        const bool isOpaque = layer.colour.a == 1;
        if (isOpaque) shadowDistance = std::min(shadowDistance, layer.shape(at + ShadowOffset));
    }
    // Transparent pixels have the shadow's colour, too, because texture filtering mixes it into the edges.
    Colour colour{Shadow.r, Shadow.g, Shadow.b, 0};
    BlendOver(colour, Shadow, Coverage(shadowDistance, ShadowSoftness));

    for (const Layer& layer : drawing) {
        const float distance = layer.shape(at);
        const bool coversPixel = distance < EdgeSoftness;
        if (coversPixel) BlendOver(colour, LitColour(layer, at, distance), Coverage(distance, EdgeSoftness));
    }
    return colour;
}

}  // namespace

Shape Disc(Vector2 middle, float radius) {
    return [=](Vector2 at) { return (at - middle).Length() - radius; };
}

Shape Oval(Vector2 middle, Vector2 half) {
    return [=](Vector2 at) {
        // Scale the oval to a circle with the radius 1. The distance to this circle is `length - 1`. Divide
        // it by how fast it grows at this point, to estimate the distance to the oval.
        const Vector2 offset = at - middle, scaled{offset.x / half.x, offset.y / half.y};
        const float length = scaled.Length();
        const Vector2 gradient{scaled.x / half.x, scaled.y / half.y};
        const bool isMiddle = length < 0.01f;  // the estimate would divide by almost 0 there
        return isMiddle ? -std::min(half.x, half.y) : length * (length - 1) / gradient.Length();
    };
}

Shape RoundedRectangle(Vector2 middle, Vector2 half, float radius, float turn) {
    return [=](Vector2 at) {
        // Imagine a smaller rectangle with sharp corners: the edge is `radius` away from it on all sides.
        // `outside`: how far the point is outside of the smaller one on each axis, below 0 inside.
        const Vector2 offset = Rotate(at - middle, -turn);
        const Vector2 outside{std::fabs(offset.x) - half.x + radius, std::fabs(offset.y) - half.y + radius};
        return std::hypot(std::max(outside.x, 0.0f), std::max(outside.y, 0.0f)) +
               std::min(std::max(outside.x, outside.y), 0.0f) - radius;
    };
}

Shape Stroke(std::vector<Vector2> path, float width) {
    return [outline = Outline(std::move(path), /*isArea=*/false), width](Vector2 at) {
        return outline(at) - width / 2;
    };
}

Shape Curve(const std::vector<Vector2>& path, float width) {
    return Stroke(CurveThrough(path, /*closed=*/false), width);
}

Shape Polygon(std::vector<Vector2> corners, float radius) {
    return [outline = Outline(std::move(corners), /*isArea=*/true), radius](Vector2 at) {
        return outline(at) - radius;
    };
}

Shape Blob(const std::vector<Vector2>& points) {
    return Polygon(CurveThrough(points, /*closed=*/true), /*radius=*/0);
}

Shape Union(std::vector<Shape> shapes) {
    return [shapes = std::move(shapes)](Vector2 at) {
        // The edge of the nearest shape counts.
        float distance = std::numeric_limits<float>::max();
        for (const Shape& shape : shapes) distance = std::min(distance, shape(at));
        return distance;
    };
}

Shape Intersection(Shape shape, Shape frame) {
    return [=](Vector2 at) { return std::max(shape(at), frame(at)); };
}

Shape Difference(Shape shape, Shape hole) {
    return [=](Vector2 at) { return std::max(shape(at), -hole(at)); };
}

Shape EdgeLine(Shape shape, float width) {
    return [=](Vector2 at) { return std::fabs(shape(at)) - width / 2; };
}

Shape Mirror(Shape shape) {
    return [=](Vector2 at) { return shape({-at.x, at.y}); };
}

/// Returns the points `right`, followed by their mirror image at x = 0 in reverse order.
std::vector<Vector2> SymmetricOutline(std::vector<Vector2> right) {
    std::vector<Vector2> outline = right;
    std::ranges::reverse(right);
    for (const Vector2 point : right) {
        const bool isOnAxis = point.x == 0;  // it would be its own mirror image
        if (!isOnAxis) outline.push_back({-point.x, point.y});
    }
    return outline;
}

Icon Paint(const std::string& name, const Drawing& drawing) {
    // Show a little more than the area from -1 to 1, to leave room for the shadow.
    constexpr float Size = 1.08f;
    Icon icon{name, {}};
    for (int y = 0; y < Icon::Side; ++y) {  // from the bottom to the top
        for (int x = 0; x < Icon::Side; ++x) {
            const Vector2 pixel{static_cast<float>(x) + 0.5f, static_cast<float>(y) + 0.5f};
            const Vector2 at = (pixel * (2.0f / Icon::Side) - Vector2{1, 1}) * Size;
            icon.pixels.push_back(ColourAt(drawing, at));
        }
    }
    return icon;
}

}  // namespace content
