#include <algorithm>
#include <iterator>

#include "engine/base/Matrix.h"

namespace engine {

float Angle(Vector3 a, Vector3 b) {
    const float lengths = std::sqrt(a.SquaredLength() * b.SquaredLength());
    if (lengths < 1e-15f) return 0;
    return std::acos(std::clamp(Dot(a, b) / lengths, -1.0f, 1.0f)) * RadiansToDegrees;
}

Vector3 ProjectOnPlane(Vector3 v, Vector3 normal) {
    const float squared = normal.SquaredLength();
    return squared < 1e-15f ? v : v - normal * (Dot(v, normal) / squared);
}

Quaternion Quaternion::Euler(Vector3 degrees) {
    const Vector3 half = degrees * (DegreesToRadians * 0.5f);
    const Quaternion aboutX{std::sin(half.x), 0, 0, std::cos(half.x)};
    const Quaternion aboutY{0, std::sin(half.y), 0, std::cos(half.y)};
    const Quaternion aboutZ{0, 0, std::sin(half.z), std::cos(half.z)};
    return aboutY * aboutX * aboutZ;
}

Quaternion Quaternion::AngleAxis(float degrees, Vector3 axis) {
    const float half = degrees * DegreesToRadians * 0.5f;
    const Vector3 v = axis.Normalised() * std::sin(half);
    return axis.Normalised().SquaredLength() == 0 ? Quaternion{} : Quaternion{v.x, v.y, v.z, std::cos(half)};
}

namespace {

/// Returns the rotation whose matrix has these columns: three perpendicular axes of length 1.
Quaternion FromAxes(Vector3 right, Vector3 up, Vector3 forward) {
    const float trace = right.x + up.y + forward.z;
    Quaternion q;
    if (trace > 0) {
        const float s = std::sqrt(trace + 1) * 2;
        q = {(up.z - forward.y) / s, (forward.x - right.z) / s, (right.y - up.x) / s, s / 4};
    } else if (right.x > up.y && right.x > forward.z) {
        const float s = std::sqrt(1 + right.x - up.y - forward.z) * 2;
        q = {s / 4, (up.x + right.y) / s, (forward.x + right.z) / s, (up.z - forward.y) / s};
    } else if (up.y > forward.z) {
        const float s = std::sqrt(1 + up.y - right.x - forward.z) * 2;
        q = {(up.x + right.y) / s, s / 4, (forward.y + up.z) / s, (forward.x - right.z) / s};
    } else {
        const float s = std::sqrt(1 + forward.z - right.x - up.y) * 2;
        q = {(forward.x + right.z) / s, (forward.y + up.z) / s, s / 4, (right.y - up.x) / s};
    }
    return q.Normalised();
}

}  // namespace

Quaternion Quaternion::LookRotation(Vector3 forward, Vector3 up) {
    const Vector3 z = forward.Normalised();
    if (z.SquaredLength() == 0) return {};
    Vector3 x = Cross(up, z).Normalised();
    if (x.SquaredLength() == 0) {
        // `forward` is parallel to `up`, so `up` doesn't determine the rotation about `forward`. Take the
        // shortest rotation.
        return FromTo(Vector3::Forward(), z);
    }
    return FromAxes(x, Cross(z, x), z);
}

Quaternion Quaternion::FromTo(Vector3 from, Vector3 to) {
    const Vector3 a = from.Normalised(), b = to.Normalised();
    const float cosine = Dot(a, b);
    if (a.SquaredLength() == 0 || b.SquaredLength() == 0 || cosine > 0.999999f) return {};
    if (cosine < -0.999999f) {
        const Vector3 side = std::abs(a.y) < 0.9f ? Cross(a, Vector3::Up()) : Cross(a, Vector3::Right());
        return AngleAxis(180, side);
    }
    const Vector3 axis = Cross(a, b);
    return Quaternion{axis.x, axis.y, axis.z, 1 + cosine}.Normalised();
}

Quaternion Quaternion::Normalised() const {
    const float length = std::sqrt(Dot(*this, *this));
    return length > 1e-5f ? Quaternion{x / length, y / length, z / length, w / length} : Quaternion{};
}

Vector3 Quaternion::EulerAngles() const {
    // Entries of the rotation's matrix, named by row and column.
    const float m00 = 1 - 2 * (y * y + z * z), m01 = 2 * (x * y - w * z), m02 = 2 * (x * z + w * y);
    const float m12 = 2 * (y * z - w * x);
    const float m20 = 2 * (x * z - w * y), m21 = 2 * (y * z + w * x), m22 = 1 - 2 * (x * x + y * y);
    const float level = std::hypot(m02, m22);
    Vector3 radians{std::atan2(-m12, level), 0, 0};
    if (level > 1e-4f) {
        radians.y = std::atan2(m02, m22);
        // Undo the rotation about y, and compute z from the rest. When looking almost straight up or down,
        // the angle y is inexact. Computed this way, z compensates for the error.
        const float sine = std::sin(radians.y), cosine = std::cos(radians.y);
        radians.z = std::atan2(sine * m21 - cosine * m01, cosine * m00 - sine * m20);
    } else {
        // When looking straight up or down, y and z rotate about the same axis. Put the whole angle into y.
        radians.y = std::atan2(-m20, m00);
    }
    return WrapDegrees(radians * RadiansToDegrees);
}

Quaternion Lerp(const Quaternion& a, const Quaternion& b, float t) {
    const float to = Clamp01(t) * (Dot(a, b) < 0 ? -1 : 1), from = 1 - Clamp01(t);
    return Quaternion{a.x * from + b.x * to, a.y * from + b.y * to, a.z * from + b.z * to,
                      a.w * from + b.w * to}
        .Normalised();
}

Quaternion Slerp(const Quaternion& a, const Quaternion& b, float t) {
    const float cosine = Dot(a, b);
    if (std::abs(cosine) > 0.9995f) return Lerp(a, b, t);
    const float angle = std::acos(std::abs(cosine)), sine = std::sin(angle);
    const float from = std::sin((1 - Clamp01(t)) * angle) / sine;
    const float to = std::sin(Clamp01(t) * angle) / sine * (cosine < 0 ? -1 : 1);
    return {a.x * from + b.x * to, a.y * from + b.y * to, a.z * from + b.z * to, a.w * from + b.w * to};
}

float WrapDegrees(float degrees) {
    if (degrees >= 0 && degrees < 360) return degrees;
    const float folded = std::fmod(degrees, 360.0f);
    const float positive = folded < 0 ? folded + 360 : folded;
    return positive < 360 ? positive : 0;
}

Vector3 WrapDegrees(Vector3 degrees) {
    return {WrapDegrees(degrees.x), WrapDegrees(degrees.y), WrapDegrees(degrees.z)};
}

Vector3 ToSignedDegrees(Vector3 degrees) {
    const auto centre = [](float angle) { return angle > 180 ? angle - 360 : angle; };
    return {centre(degrees.x), centre(degrees.y), centre(degrees.z)};
}

Matrix Matrix::Compose(Vector3 p, const Quaternion& q, Vector3 s) {
    const float xx = q.x * q.x, yy = q.y * q.y, zz = q.z * q.z, xy = q.x * q.y, xz = q.x * q.z,
                yz = q.y * q.z;
    const float wx = q.w * q.x, wy = q.w * q.y, wz = q.w * q.z;
    Matrix r;
    r.m[0] = (1 - 2 * (yy + zz)) * s.x;
    r.m[1] = 2 * (xy + wz) * s.x;
    r.m[2] = 2 * (xz - wy) * s.x;
    r.m[4] = 2 * (xy - wz) * s.y;
    r.m[5] = (1 - 2 * (xx + zz)) * s.y;
    r.m[6] = 2 * (yz + wx) * s.y;
    r.m[8] = 2 * (xz + wy) * s.z;
    r.m[9] = 2 * (yz - wx) * s.z;
    r.m[10] = (1 - 2 * (xx + yy)) * s.z;
    r.m[12] = p.x;
    r.m[13] = p.y;
    r.m[14] = p.z;
    return r;
}

Matrix Matrix::operator*(const Matrix& o) const {
    Matrix r;
    for (int column = 0; column < 4; ++column) {
        for (int row = 0; row < 4; ++row) {
            float sum = 0;
            for (int k = 0; k < 4; ++k) sum += m[k * 4 + row] * o.m[column * 4 + k];
            r.m[column * 4 + row] = sum;
        }
    }
    return r;
}

Vector4 Matrix::operator*(Vector4 v) const {
    const auto row = [&](int i) { return m[i] * v.x + m[4 + i] * v.y + m[8 + i] * v.z + m[12 + i] * v.w; };
    return {row(0), row(1), row(2), row(3)};
}

Matrix Matrix::Inverse() const {
    // Compute the cofactors from the 2 x 2 determinants of the upper two and the lower two rows.
    const auto a = [&](int row, int column) { return m[column * 4 + row]; };
    const auto upper = [&](int i, int j) { return a(0, i) * a(1, j) - a(0, j) * a(1, i); };
    const auto lower = [&](int i, int j) { return a(2, i) * a(3, j) - a(2, j) * a(3, i); };
    const float s0 = upper(0, 1), s1 = upper(0, 2), s2 = upper(0, 3), s3 = upper(1, 2), s4 = upper(1, 3),
                s5 = upper(2, 3);
    const float c5 = lower(2, 3), c4 = lower(1, 3), c3 = lower(1, 2), c2 = lower(0, 3), c1 = lower(0, 2),
                c0 = lower(0, 1);
    const float determinant = s0 * c5 - s1 * c4 + s2 * c3 + s3 * c2 - s4 * c1 + s5 * c0;
    Matrix r;
    if (determinant == 0) {
        std::fill(std::begin(r.m), std::end(r.m), 0.0f);
        return r;
    }
    const float f = 1 / determinant;
    const float inverse[16] = {
        (a(1, 1) * c5 - a(1, 2) * c4 + a(1, 3) * c3) * f,  (-a(1, 0) * c5 + a(1, 2) * c2 - a(1, 3) * c1) * f,
        (a(1, 0) * c4 - a(1, 1) * c2 + a(1, 3) * c0) * f,  (-a(1, 0) * c3 + a(1, 1) * c1 - a(1, 2) * c0) * f,
        (-a(0, 1) * c5 + a(0, 2) * c4 - a(0, 3) * c3) * f, (a(0, 0) * c5 - a(0, 2) * c2 + a(0, 3) * c1) * f,
        (-a(0, 0) * c4 + a(0, 1) * c2 - a(0, 3) * c0) * f, (a(0, 0) * c3 - a(0, 1) * c1 + a(0, 2) * c0) * f,
        (a(3, 1) * s5 - a(3, 2) * s4 + a(3, 3) * s3) * f,  (-a(3, 0) * s5 + a(3, 2) * s2 - a(3, 3) * s1) * f,
        (a(3, 0) * s4 - a(3, 1) * s2 + a(3, 3) * s0) * f,  (-a(3, 0) * s3 + a(3, 1) * s1 - a(3, 2) * s0) * f,
        (-a(2, 1) * s5 + a(2, 2) * s4 - a(2, 3) * s3) * f, (a(2, 0) * s5 - a(2, 2) * s2 + a(2, 3) * s1) * f,
        (-a(2, 0) * s4 + a(2, 1) * s2 - a(2, 3) * s0) * f, (a(2, 0) * s3 - a(2, 1) * s1 + a(2, 2) * s0) * f};
    std::copy(std::begin(inverse), std::end(inverse), r.m);
    return r;
}

}  // namespace engine
