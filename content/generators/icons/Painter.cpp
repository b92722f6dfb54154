#include "content/generators/icons/Painter.h"

#include <algorithm>
#include <cmath>
#include <limits>

namespace content {

namespace {

float Dot(Vector2 a, Vector2 b) { return a.x * b.x + a.y * b.y; }

Vector2 Rotate(Vector2 at, float degrees) {
    const float angle = degrees * 3.14159265f / 180, c = std::cos(angle), s = std::sin(angle);
    return {at.x * c - at.y * s, at.x * s + at.y * c};
}

float DistanceToSegment(Vector2 at, Vector2 from, Vector2 to) {
    const Vector2 way = to - from, there = at - from;
    const float length = std::max(way.SquaredLength(), 1e-9f);
    return (there - way * std::clamp(Dot(there, way) / length, 0.0f, 1.0f)).Length();
}

/// Returns the points of a smooth curve through the given points.
std::vector<Vector2> CurveThrough(const std::vector<Vector2>& points, bool closed) {
    constexpr int Steps = 7;
    const int count = static_cast<int>(points.size());
    const auto point = [&](int i) {
        return points[static_cast<size_t>(closed ? (i + count) % count : std::clamp(i, 0, count - 1))];
    };
    std::vector<Vector2> soft;
    for (int i = 0; i < (closed ? count : count - 1); ++i) {
        const Vector2 a = point(i - 1), b = point(i), c = point(i + 1), d = point(i + 2);
        for (int step = 0; step < Steps; ++step) {
            const float t = static_cast<float>(step) / Steps;
            soft.push_back((b * 2 + (c - a) * t + (a * 2 - b * 5 + c * 4 - d) * (t * t) +
                            (b * 3 - a - c * 3 + d) * (t * t * t)) *
                           0.5f);
        }
    }
    if (!closed) soft.push_back(points.back());
    return soft;
}

/// Distance function of a line or, if `area` is true, of the area that the line encloses. Far away, where the
/// exact value doesn't matter, it returns a quick estimate.
class Outline {
public:
    Outline(std::vector<Vector2> points, bool area) : m_points(std::move(points)), m_area(area) {
        for (const Vector2 point : m_points) {
            m_low = {std::min(m_low.x, point.x), std::min(m_low.y, point.y)};
            m_high = {std::max(m_high.x, point.x), std::max(m_high.y, point.y)};
        }
    }

    float operator()(Vector2 at) const {
        constexpr float Far = 0.3f;
        const float apart = std::max({m_low.x - at.x, at.x - m_high.x, m_low.y - at.y, at.y - m_high.y});
        if (apart > Far) return apart;
        float distance = std::numeric_limits<float>::max();
        bool inside = false;
        for (size_t i = m_area ? 0 : 1; i < m_points.size(); ++i) {
            const Vector2 to = m_points[i], from = m_points[i ? i - 1 : m_points.size() - 1];
            distance = std::min(distance, DistanceToSegment(at, from, to));
            if ((from.y > at.y) != (to.y > at.y) &&
                at.x < (to.x - from.x) * (at.y - from.y) / (to.y - from.y) + from.x)
                inside = !inside;
        }
        return m_area && inside ? -distance : distance;
    }

private:
    std::vector<Vector2> m_points;
    bool m_area;
    Vector2 m_low{9, 9}, m_high{-9, -9};
};

/// Returns how much of a pixel a shape covers, from 0 to 1. `distance`: from the pixel to the shape's edge,
/// negative inside the shape; `soft`: half of the width over which the edge fades out.
float Coverage(float distance, float soft) {
    return engine::EaseInOut(engine::Clamp01(0.5f - distance / (2 * soft)));
}

void BlendOver(Colour& on, Colour colour, float cover) {
    cover *= colour.a;
    const float whole = cover + on.a * (1 - cover), share = whole > 0 ? cover / whole : 0;
    on = {engine::Lerp(on.r, colour.r, share), engine::Lerp(on.g, colour.g, share),
          engine::Lerp(on.b, colour.b, share), whole};
}

Colour LitColour(const Layer& layer, Vector2 at, float distance) {
    constexpr Vector2 Light{0.028f, 0.050f};
    float light = 0.97f + 0.07f * at.y;
    if (layer.bevel > 0 && distance > -layer.bevel) {
        const float slope = (layer.shape(at + Light) - distance) / Light.Length();
        const float near = std::clamp(1 + distance / layer.bevel, 0.0f, 1.0f);
        light += 0.20f * std::clamp(slope, -1.0f, 1.0f) * near * near;
    }
    const auto part = [light](float value) { return std::clamp(value * light, 0.0f, 1.0f); };
    return {part(layer.colour.r), part(layer.colour.g), part(layer.colour.b), layer.colour.a};
}

Colour ColourAt(const Drawing& drawing, Vector2 at) {
    constexpr float Pixel = 1.2f / Icon::Side;
    constexpr Vector2 Below{0, 0.06f};
    constexpr Colour Shade{0.30f, 0.20f, 0.18f, 0.30f};
    float under = std::numeric_limits<float>::max();
    for (const Layer& layer : drawing) {
        if (layer.colour.a == 1) under = std::min(under, layer.shape(at + Below));
    }
    Colour colour{Shade.r, Shade.g, Shade.b, 0};
    BlendOver(colour, Shade, Coverage(under, 0.07f));
    for (const Layer& layer : drawing) {
        const float distance = layer.shape(at);
        if (distance < Pixel) BlendOver(colour, LitColour(layer, at, distance), Coverage(distance, Pixel));
    }
    return colour;
}

}  // namespace

Shape Disc(Vector2 middle, float radius) {
    return [=](Vector2 at) { return (at - middle).Length() - radius; };
}

Shape Oval(Vector2 middle, Vector2 half) {
    return [=](Vector2 at) {
        const Vector2 in = at - middle, scaled{in.x / half.x, in.y / half.y};
        const float length = scaled.Length();
        const Vector2 steep{scaled.x / half.x, scaled.y / half.y};
        return length < 0.01f ? -std::min(half.x, half.y) : length * (length - 1) / steep.Length();
    };
}

Shape RoundedRectangle(Vector2 middle, Vector2 half, float radius, float turn) {
    return [=](Vector2 at) {
        const Vector2 in = Rotate(at - middle, -turn);
        const float x = std::fabs(in.x) - half.x + radius, y = std::fabs(in.y) - half.y + radius;
        return std::hypot(std::max(x, 0.0f), std::max(y, 0.0f)) + std::min(std::max(x, y), 0.0f) - radius;
    };
}

Shape Stroke(std::vector<Vector2> path, float width) {
    return [outline = Outline(std::move(path), false), width](Vector2 at) { return outline(at) - width / 2; };
}

Shape Curve(const std::vector<Vector2>& path, float width) {
    return Stroke(CurveThrough(path, false), width);
}

Shape Polygon(std::vector<Vector2> corners, float radius) {
    return [outline = Outline(std::move(corners), true), radius](Vector2 at) { return outline(at) - radius; };
}

Shape Blob(const std::vector<Vector2>& points) { return Polygon(CurveThrough(points, true), 0); }

Shape Union(std::vector<Shape> shapes) {
    return [shapes = std::move(shapes)](Vector2 at) {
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

std::vector<Vector2> SymmetricOutline(std::vector<Vector2> right) {
    for (size_t i = right.size(); i-- > 0;) {
        if (right[i].x != 0) right.push_back({-right[i].x, right[i].y});
    }
    return right;
}

Icon Paint(const std::string& name, const Drawing& drawing) {
    // Show a little more than the area from -1 to 1, to leave room for the shadow.
    constexpr float Size = 1.08f;
    Icon icon{name, {}};
    for (int y = 0; y < Icon::Side; ++y) {
        for (int x = 0; x < Icon::Side; ++x) {
            const Vector2 place{static_cast<float>(x) + 0.5f, static_cast<float>(y) + 0.5f};
            icon.pixels.push_back(ColourAt(drawing, (place * (2.0f / Icon::Side) - Vector2{1, 1}) * Size));
        }
    }
    return icon;
}

}  // namespace content
