#pragma once

#include "engine/base/Vector.h"

namespace engine {

/// A rotation. `a * b` turns by b first, then by a.
struct Quaternion {
    float x = 0, y = 0, z = 0, w = 1;

    /// Degrees; turns about z, then x, then y.
    static Quaternion Euler(Vector3 degrees);
    static Quaternion AngleAxis(float degrees, Vector3 axis);
    /// Turns forward onto `forward` with `up` above; the identity for a direction of no length.
    static Quaternion LookRotation(Vector3 forward, Vector3 up = Vector3::Up());
    static Quaternion FromTo(Vector3 from, Vector3 to);

    Quaternion operator*(const Quaternion& o) const {
        return {w * o.x + x * o.w + y * o.z - z * o.y, w * o.y + y * o.w + z * o.x - x * o.z,
                w * o.z + z * o.w + x * o.y - y * o.x, w * o.w - x * o.x - y * o.y - z * o.z};
    }
    Vector3 operator*(Vector3 v) const {
        const Vector3 axis{x, y, z};
        const Vector3 t = Cross(axis, v) * 2.0f;
        return v + t * w + Cross(axis, t);
    }
    /// Member by member: two quaternions of opposite sign are the same rotation, yet differ here.
    bool operator==(const Quaternion&) const = default;

    /// Of a rotation (length 1).
    Quaternion Inverse() const { return {-x, -y, -z, w}; }
    /// The identity for next to no length.
    Quaternion Normalised() const;
    /// Degrees, each from 0 up to 360.
    Vector3 EulerAngles() const;
};

inline float Dot(const Quaternion& a, const Quaternion& b) {
    return a.x * b.x + a.y * b.y + a.z * b.z + a.w * b.w;
}
/// Both go the short way and hold `t` within 0 and 1.
Quaternion Slerp(const Quaternion& a, const Quaternion& b, float t);
Quaternion Lerp(const Quaternion& a, const Quaternion& b, float t);

/// The same angle from 0 up to 360.
float FoldDegrees(float degrees);
Vector3 FoldDegrees(Vector3 degrees);
/// Such angles as they lie around 0, from -180 to 180.
Vector3 CentreDegrees(Vector3 degrees);

}  // namespace engine
