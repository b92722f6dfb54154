#include "content/generators/shape/Field.h"

#include <algorithm>
#include <cmath>

namespace content {

float SoftMinimum(float a, float b, float softness) {
    if (softness <= 0) return std::min(a, b);
    const float h = std::max(softness - std::fabs(a - b), 0.0f) / softness;
    // Cubic, so that highlights run over the seam without a kink.
    return std::min(a, b) - h * h * h * softness * (1 / 6.0f);
}

float Step(float from, float to, float value) {
    const float t = engine::Clamp01((value - from) / (to - from));
    return t * t * (3 - 2 * t);
}

Field Ball(Vector3 centre, float radius) {
    return [=](Vector3 p) { return Distance(p, centre) - radius; };
}

Field Egg(Vector3 centre, Vector3 radii, Quaternion turned) {
    const Quaternion back = turned.Inverse();
    const float smallest = std::min({radii.x, radii.y, radii.z});
    return [=](Vector3 p) {
        const Vector3 q = back * (p - centre);
        const Vector3 scaled{q.x / radii.x, q.y / radii.y, q.z / radii.z};
        const float k = scaled.Length();
        if (k < 1e-4f) return -smallest;
        const float slope = Vector3{scaled.x / radii.x, scaled.y / radii.y, scaled.z / radii.z}.Length();
        return k * (k - 1) / slope;
    };
}

Field Block(Vector3 centre, Vector3 half, float rounding, Quaternion turned) {
    const Quaternion back = turned.Inverse();
    const Vector3 inner = half - Vector3{rounding, rounding, rounding};
    return [=](Vector3 p) {
        const Vector3 q = back * (p - centre);
        const Vector3 d{std::fabs(q.x) - inner.x, std::fabs(q.y) - inner.y, std::fabs(q.z) - inner.z};
        const Vector3 outside{std::max(d.x, 0.0f), std::max(d.y, 0.0f), std::max(d.z, 0.0f)};
        return outside.Length() + std::min(std::max({d.x, d.y, d.z}), 0.0f) - rounding;
    };
}

Field Limb(Vector3 from, Vector3 to, float fromRadius, float toRadius) {
    const Vector3 axis = to - from;
    const float length2 = axis.SquaredLength();
    const float difference = fromRadius - toRadius;
    const float a2 = length2 - difference * difference;
    if (a2 <= 0) return fromRadius > toRadius ? Ball(from, fromRadius) : Ball(to, toRadius);
    const float inverse = 1 / length2;
    return [=](Vector3 p) {
        const Vector3 pa = p - from;
        const float y = Dot(pa, axis);
        const float z = y - length2;
        const float x2 = (pa * length2 - axis * y).SquaredLength();
        const float y2 = y * y * length2, z2 = z * z * length2;
        const float k = (difference > 0   ? 1.0f
                         : difference < 0 ? -1.0f
                                          : 0.0f) *
                        difference * difference * x2;
        if ((z > 0 ? 1 : -1) * a2 * z2 > k) return std::sqrt(x2 + z2) * inverse - toRadius;
        if ((y > 0 ? 1 : -1) * a2 * y2 < k) return std::sqrt(x2 + y2) * inverse - fromRadius;
        return (std::sqrt(x2 * a2 * inverse) + y * difference) * inverse - fromRadius;
    };
}

Field Drum(Vector3 centre, float radius, float halfHeight, float rounding) {
    return [=](Vector3 p) {
        const Vector3 q = p - centre;
        const float side = std::sqrt(q.x * q.x + q.z * q.z) - radius + rounding;
        const float cap = std::fabs(q.y) - halfHeight + rounding;
        return std::min(std::max(side, cap), 0.0f) + std::hypot(std::max(side, 0.0f), std::max(cap, 0.0f)) -
               rounding;
    };
}

Field Below(Vector3 point, Vector3 normal) {
    const Vector3 unit = normal.Normalised();
    return [=](Vector3 p) { return Dot(p - point, unit); };
}

Field Chain(const std::vector<Bead>& beads, float softness) {
    std::vector<Field> limbs;
    for (size_t i = 1; i < beads.size(); ++i) {
        limbs.push_back(Limb(beads[i - 1].place, beads[i].place, beads[i - 1].radius, beads[i].radius));
    }
    return Join(softness, std::move(limbs));
}

Field Join(float softness, std::vector<Field> fields) {
    return [softness, fields = std::move(fields)](Vector3 p) {
        float distance = fields[0](p);
        for (size_t i = 1; i < fields.size(); ++i) distance = SoftMinimum(distance, fields[i](p), softness);
        return distance;
    };
}

Field Carve(float softness, Field from, Field what) {
    return [=, from = std::move(from), what = std::move(what)](Vector3 p) {
        return -SoftMinimum(-from(p), what(p), softness);
    };
}

Field Overlap(float softness, Field a, Field b) {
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
        // Far from the skin the relief changes nothing that anyone sees.
        return std::fabs(distance) > 0.05f ? distance - std::copysign(0.02f, distance) : distance - height(p);
    };
}

Vector3 Slope(const Field& field, Vector3 at, float width) {
    // Four samples at the corners of a tetrahedron give the whole gradient.
    const Vector3 a{1, -1, -1}, b{-1, -1, 1}, c{-1, 1, -1}, d{1, 1, 1};
    return (a * field(at + a * width) + b * field(at + b * width) + c * field(at + c * width) +
            d * field(at + d * width))
        .Normalised();
}

}  // namespace content
