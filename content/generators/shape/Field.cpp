#include "content/generators/shape/Field.h"

#include <algorithm>
#include <cmath>

#include "content/generators/shape/Sweep.h"

namespace content {

// Returns the smaller value, with a smooth transition where the two differ by less than `softness`.
float SoftMinimum(float a, float b, float softness) {
    if (softness <= 0) return std::min(a, b);
    // 1 where both values are equal, 0 where they differ by `softness` or more.
    const float blend = std::max(softness - std::fabs(a - b), 0.0f) / softness;
    // With the third power and the factor 1/6, highlights run across the seam without a kink.
    return std::min(a, b) - blend * blend * blend * softness * (1 / 6.0f);
}

float SmoothStep(float from, float to, float value) {
    return engine::EaseInOut(engine::Clamp01((value - from) / (to - from)));
}

Field Ball(Vector3 centre, float radius) {
    return [=](Vector3 p) { return Distance(p, centre) - radius; };
}

Field Ellipsoid(Vector3 centre, Vector3 radii, Quaternion rotation) {
    const Quaternion inverseRotation = rotation.Inverse();
    const float smallestRadius = std::min({radii.x, radii.y, radii.z});
    return [=](Vector3 p) {
        // Turn and scale the point, so that the ellipsoid becomes a ball with the radius 1.
        const Vector3 turned = inverseRotation * (p - centre);
        const Vector3 scaled{turned.x / radii.x, turned.y / radii.y, turned.z / radii.z};
        const float length = scaled.Length();
        // `slope` is 0 at the centre, so don't divide by it there.
        if (length < 1e-4f) return -smallestRadius;

        // `length` - 1 is the distance to that ball. Divide it by its gradient, `slope` / `length`, to get
        // metres.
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
          m_squaredLength(m_axis.SquaredLength()),
          m_radiusDifference(fromRadius - toRadius),
          m_squaredSlant(m_squaredLength - m_radiusDifference * m_radiusDifference) {}

    float operator()(Vector3 p) const {
        const Vector3 offset = p - m_from;
        const bool isBall = m_squaredSlant <= 0;  // one ball contains the other
        if (isBall) {
            return m_radiusDifference > 0 ? offset.Length() - m_fromRadius
                                          : (offset - m_axis).Length() - m_toRadius;
        }

        // Distances of the point along the axis, from its start and from its end, and the squared distance
        // from the axis. They are scaled by powers of the axis's length, which saves square roots.
        const float alongStart = Dot(offset, m_axis), alongEnd = alongStart - m_squaredLength;
        const float inverse = 1 / m_squaredLength;
        const float squaredAside = (offset * m_squaredLength - m_axis * alongStart).SquaredLength();
        const float squaredStart = alongStart * alongStart * m_squaredLength;
        const float squaredEnd = alongEnd * alongEnd * m_squaredLength;

        // The nearest point is on the ball at the end, on the ball at the start, or on the slanted side
        // between them. Comparisons with `limit` tell which.
        const float limit =
            std::copysign(m_radiusDifference * m_radiusDifference, m_radiusDifference) * squaredAside;
        const bool isNearestToEnd = std::copysign(m_squaredSlant, alongEnd) * squaredEnd > limit;
        if (isNearestToEnd) return std::sqrt(squaredAside + squaredEnd) * inverse - m_toRadius;
        const bool isNearestToStart = std::copysign(m_squaredSlant, alongStart) * squaredStart < limit;
        if (isNearestToStart) return std::sqrt(squaredAside + squaredStart) * inverse - m_fromRadius;
        return (std::sqrt(squaredAside * m_squaredSlant * inverse) + alongStart * m_radiusDifference) *
                   inverse -
               m_fromRadius;
    }

private:
    Vector3 m_from, m_axis;
    float m_fromRadius, m_toRadius;
    /// `m_squaredLength`: of the axis. `m_radiusDifference`: `m_fromRadius` - `m_toRadius`. `m_squaredSlant`:
    /// squared length of the slanted side between the balls.
    float m_squaredLength, m_radiusDifference, m_squaredSlant;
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
    Vector3 centre;
    for (const Bead& bead : beads) centre += bead.position / static_cast<float>(beads.size());
    float radius = 0;
    for (const Bead& bead : beads) radius = std::max(radius, Distance(bead.position, centre) + bead.radius);
    return [softness, centre, radius, pieces = std::move(pieces)](Vector3 p) {
        // To save time, don't check the pieces from afar: more than 9 cm outside the ball around them, the
        // distance to this ball is good enough.
        const float fromBall = Distance(p, centre) - radius;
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
    return Tube(finer, /*softness=*/0);  // blended pieces would bulge where they meet
}

Field SmoothUnion(float softness, std::vector<Field> fields) {
    return [softness, fields = std::move(fields)](Vector3 p) {
        float distance = fields[0](p);
        for (size_t i = 1; i < fields.size(); ++i) distance = SoftMinimum(distance, fields[i](p), softness);
        return distance;
    };
}

Field SmoothDifference(float softness, Field solid, Field removed) {
    return [=, solid = std::move(solid), removed = std::move(removed)](Vector3 p) {
        // What is left is inside `solid` and outside `removed`: the larger of solid(p) and -removed(p).
        return -SoftMinimum(-solid(p), removed(p), softness);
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
        // Mirror the point to x > 0. Unlike |x|, this has no kink at x = 0, which blends the halves.
        return field({std::sqrt(p.x * p.x + softness * softness), p.y, p.z});
    };
}

Field Emboss(Field field, std::function<float(Vector3)> height) {
    return [field = std::move(field), height = std::move(height)](Vector3 p) {
        const float distance = field(p);
        // To save time, don't call `height` far from the surface. Shorten the distance by 2 cm instead, which
        // is more than any height: a distance may be too small, but not too large.
        const bool isFar = std::fabs(distance) > 0.05f;
        if (isFar) return distance - std::copysign(0.02f, distance);
        return distance - height(p);
    };
}

// Returns the direction in which the value of `field` grows fastest: on the solid's surface, its normal.
Vector3 NormalAt(const Field& field, Vector3 at, float width) {
    // Four samples around the point, at the corners of a tetrahedron, give the whole gradient.
    const Vector3 a{1, -1, -1}, b{-1, -1, 1}, c{-1, 1, -1}, d{1, 1, 1};
    return (a * field(at + a * width) + b * field(at + b * width) + c * field(at + c * width) +
            d * field(at + d * width))
        .Normalised();
}

}  // namespace content
