#include "content/generators/shape/Field.h"

#include <algorithm>
#include <cmath>

#include "content/generators/shape/Sweep.h"

namespace content {

float SoftMinimum(float a, float b, float softness) {
    if (softness <= 0) return std::min(a, b);
    // 1 where both values are equal, 0 where they differ by `softness` or more.
    const float blend = std::max(softness - std::fabs(a - b), 0.0f) / softness;
    // The blend is cubic, so that highlights run across the seam without a kink.
    return std::min(a, b) - blend * blend * blend * softness * (1 / 6.0f);
}

float SmoothStep(float from, float to, float value) {
    return engine::EaseInOut(engine::Clamp01((value - from) / (to - from)));
}

Field Ball(Vector3 centre, float radius) {
    return [=](Vector3 p) { return Distance(p, centre) - radius; };
}

Field Ellipsoid(Vector3 centre, Vector3 radii, Quaternion turned) {
    const Quaternion back = turned.Inverse();
    const float smallest = std::min({radii.x, radii.y, radii.z});
    return [=](Vector3 p) {
        const Vector3 q = back * (p - centre);
        // The ellipsoid becomes a ball with the radius 1.
        const Vector3 scaled{q.x / radii.x, q.y / radii.y, q.z / radii.z};
        const float length = scaled.Length();
        // `slope` is 0 at the centre, so don't divide by it there.
        if (length < 1e-4f) return -smallest;

        // `length` - 1 is the distance to that ball. Its gradient, `slope` / `length`, converts it to metres.
        const float slope = Vector3{scaled.x / radii.x, scaled.y / radii.y, scaled.z / radii.z}.Length();
        return length * (length - 1) / slope;
    };
}

namespace {

/// Distance function of a rod with round ends, which may have different radii. The constructor precalculates
/// everything that doesn't depend on the point.
class Cone {
public:
    Cone(Vector3 from, Vector3 to, float fromRadius, float toRadius)
        : m_from(from),
          m_axis(to - from),
          m_fromRadius(fromRadius),
          m_toRadius(toRadius),
          m_length2(m_axis.SquaredLength()),
          m_difference(fromRadius - toRadius),
          m_slant2(m_length2 - m_difference * m_difference) {}

    float operator()(Vector3 p) const {
        const Vector3 way = p - m_from;
        const bool isBall = m_slant2 <= 0;  // one ball contains the other
        if (isBall) {
            return m_difference > 0 ? way.Length() - m_fromRadius : (way - m_axis).Length() - m_toRadius;
        }

        // `y` and `z`: distance of the point from the start and from the end, along the axis. `x2`: its
        // squared distance from the axis. They are scaled by powers of the axis's length, which saves square
        // roots.
        const float y = Dot(way, m_axis), z = y - m_length2, inverse = 1 / m_length2;
        const float x2 = (way * m_length2 - m_axis * y).SquaredLength();
        const float y2 = y * y * m_length2, z2 = z * z * m_length2;
        const float k = std::copysign(m_difference * m_difference, m_difference) * x2;

        // The nearest point is on the ball at the end, on the ball at the start, or on the slanted side
        // between them.
        if (std::copysign(m_slant2, z) * z2 > k) return std::sqrt(x2 + z2) * inverse - m_toRadius;
        if (std::copysign(m_slant2, y) * y2 < k) return std::sqrt(x2 + y2) * inverse - m_fromRadius;
        return (std::sqrt(x2 * m_slant2 * inverse) + y * m_difference) * inverse - m_fromRadius;
    }

private:
    Vector3 m_from, m_axis;
    /// `m_length2`: squared length of the axis. `m_difference`: `m_fromRadius` - `m_toRadius`. `m_slant2`:
    /// squared length of the slanted side between the balls.
    float m_fromRadius, m_toRadius, m_length2, m_difference, m_slant2;
};

}  // namespace

Field Capsule(Vector3 from, Vector3 to, float fromRadius, float toRadius) {
    return Cone(from, to, fromRadius, toRadius);
}

Field HalfSpace(Vector3 point, Vector3 normal) {
    const Vector3 unit = normal.Normalised();
    return [=](Vector3 p) { return Dot(p - point, unit); };
}

Field Tube(const std::vector<Bead>& beads, float softness) {
    std::vector<Cone> pieces;
    for (size_t i = 1; i < beads.size(); ++i) {
        pieces.emplace_back(beads[i - 1].position, beads[i].position, beads[i - 1].radius, beads[i].radius);
    }

    // A ball around all pieces.
    Vector3 middle;
    for (const Bead& bead : beads) middle += bead.position / static_cast<float>(beads.size());
    float reach = 0;
    for (const Bead& bead : beads) reach = std::max(reach, Distance(bead.position, middle) + bead.radius);
    return [softness, middle, reach, pieces = std::move(pieces)](Vector3 p) {
        // More than 9 cm outside the ball, the distance to the ball is good enough.
        const float fromBall = Distance(p, middle) - reach;
        if (fromBall > 0.09f) return fromBall;

        float distance = pieces[0](p);
        for (size_t i = 1; i < pieces.size(); ++i) distance = SoftMinimum(distance, pieces[i](p), softness);
        return distance;
    };
}

Field SmoothTube(const std::vector<Bead>& beads) {
    // CurveThrough() interpolates points, so each radius becomes the x of a point.
    std::vector<Vector3> positions, radii;
    for (const Bead& bead : beads) {
        positions.push_back(bead.position);
        radii.push_back({bead.radius, 0, 0});
    }
    constexpr int NewBeadsInGap = 2;
    positions = CurveThrough(positions, NewBeadsInGap);
    radii = CurveThrough(radii, NewBeadsInGap);

    std::vector<Bead> finer;
    for (size_t i = 0; i < positions.size(); ++i) finer.push_back({positions[i], radii[i].x});
    return Tube(finer, 0);
}

Field SmoothUnion(float softness, std::vector<Field> fields) {
    return [softness, fields = std::move(fields)](Vector3 p) {
        float distance = fields[0](p);
        for (size_t i = 1; i < fields.size(); ++i) distance = SoftMinimum(distance, fields[i](p), softness);
        return distance;
    };
}

Field SmoothDifference(float softness, Field from, Field what) {
    return [=, from = std::move(from), what = std::move(what)](Vector3 p) {
        return -SoftMinimum(-from(p), what(p), softness);
    };
}

Field SmoothIntersection(float softness, Field a, Field b) {
    return
        [=, a = std::move(a), b = std::move(b)](Vector3 p) { return -SoftMinimum(-a(p), -b(p), softness); };
}

Field Grow(Field field, float by) {
    return [field = std::move(field), by](Vector3 p) { return field(p) - by; };
}

Field Symmetric(Field field, float softness) {
    return [field = std::move(field), softness](Vector3 p) {
        return field({std::sqrt(p.x * p.x + softness * softness), p.y, p.z});
    };
}

Field Emboss(Field field, std::function<float(Vector3)> height) {
    return [field = std::move(field), height = std::move(height)](Vector3 p) {
        const float distance = field(p);
        // To save time, don't call `height` far from the surface. A distance that is 2 cm too short is good
        // enough there.
        const bool isFar = std::fabs(distance) > 0.05f;
        if (isFar) return distance - std::copysign(0.02f, distance);
        return distance - height(p);
    };
}

Vector3 NormalAt(const Field& field, Vector3 at, float width) {
    // Four samples at the corners of a tetrahedron give the whole gradient.
    const Vector3 a{1, -1, -1}, b{-1, -1, 1}, c{-1, 1, -1}, d{1, 1, 1};
    return (a * field(at + a * width) + b * field(at + b * width) + c * field(at + c * width) +
            d * field(at + d * width))
        .Normalised();
}

}  // namespace content
