#pragma once

#include "engine/base/Vector.h"

namespace engine {

/// A rotation. `a * b` rotates by b first, then by a.
struct Quaternion {
    float x = 0, y = 0, z = 0, w = 1;

    /// Returns the rotation that turns about the z axis first, then about x, then about y.
    static Quaternion Euler(Vector3 degrees);
    static Quaternion AngleAxis(float degrees, Vector3 axis);
    /// Returns the rotation that turns the z axis towards `forward` and keeps the y axis as close to `up` as
    /// possible. Returns the identity if `forward` has no length.
    static Quaternion LookRotation(Vector3 forward, Vector3 up = Vector3::Up());
    static Quaternion FromTo(Vector3 from, Vector3 to);

    Quaternion operator*(const Quaternion& o) const {
        return {w * o.x + x * o.w + y * o.z - z * o.y, w * o.y + y * o.w + z * o.x - x * o.z,
                w * o.z + z * o.w + x * o.y - y * o.x, w * o.w - x * o.x - y * o.y - z * o.z};
    }
    /// Returns `v` rotated by this rotation.
    Vector3 operator*(Vector3 v) const {
        const Vector3 axis{x, y, z};
        const Vector3 t = Cross(axis, v) * 2.0f;
        return v + t * w + Cross(axis, t);
    }
    /// Compares the members. A quaternion and its negative are the same rotation, but aren't equal here.
    bool operator==(const Quaternion&) const = default;

    /// Returns the inverse rotation. The quaternion must have length 1.
    Quaternion Inverse() const { return {-x, -y, -z, w}; }
    /// Returns the quaternion scaled to length 1, or the identity if its length is almost 0.
    Quaternion Normalised() const;
    /// Returns the angles from which Euler() makes this rotation, each at least 0 and below 360 degrees.
    Vector3 EulerAngles() const;
};

inline float Dot(const Quaternion& a, const Quaternion& b) {
    return a.x * b.x + a.y * b.y + a.z * b.z + a.w * b.w;
}
/// The next two functions interpolate along the shorter of the two possible arcs. They clamp `t` to the range
/// from 0 to 1.
Quaternion Slerp(const Quaternion& a, const Quaternion& b, float t);
Quaternion Lerp(const Quaternion& a, const Quaternion& b, float t);

/// The next two functions return equivalent angles that are at least 0 and below 360.
float WrapDegrees(float degrees);
Vector3 WrapDegrees(Vector3 degrees);
/// Converts angles between 0 and 360 to equivalent ones between -180 and 180.
Vector3 ToSignedDegrees(Vector3 degrees);

}  // namespace engine
