#include <algorithm>
#include <iterator>

#include "engine/base/Matrix.h"

namespace engine {

float Angle(Vector3 a, Vector3 b) {
    const float lengths = std::sqrt(a.SquaredLength() * b.SquaredLength());
    const bool hasNoDirection = lengths < 1e-15f;
    if (hasNoDirection) return 0;
    // Rounding errors can take the cosine out of the range that std::acos() accepts.
    const float cosine = std::clamp(Dot(a, b) / lengths, -1.0f, 1.0f);
    return std::acos(cosine) * RadiansToDegrees;
}

Vector3 ProjectOnPlane(Vector3 v, Vector3 normal) {
    const float squaredLength = normal.SquaredLength();
    const bool hasNoDirection = squaredLength < 1e-15f;
    return hasNoDirection ? v : v - normal * (Dot(v, normal) / squaredLength);
}

Quaternion Quaternion::Euler(Vector3 degrees) {
    // A quaternion holds the sine and the cosine of half the angle.
    const Vector3 halfAngles = degrees * (DegreesToRadians * 0.5f);
    const Quaternion aboutX{std::sin(halfAngles.x), 0, 0, std::cos(halfAngles.x)};
    const Quaternion aboutY{0, std::sin(halfAngles.y), 0, std::cos(halfAngles.y)};
    const Quaternion aboutZ{0, 0, std::sin(halfAngles.z), std::cos(halfAngles.z)};
    // In a product, the last factor rotates first.
    return aboutY * aboutX * aboutZ;
}

Quaternion Quaternion::AngleAxis(float degrees, Vector3 axis) {
    const Vector3 direction = axis.Normalised();
    const bool hasDirection = direction.SquaredLength() != 0;
    if (!hasDirection) return {};  // no rotation

    const float halfAngle = degrees * DegreesToRadians * 0.5f;
    const Vector3 xyz = direction * std::sin(halfAngle);
    return {xyz.x, xyz.y, xyz.z, std::cos(halfAngle)};
}

namespace {

/// Returns the rotation whose matrix has these columns: three perpendicular axes of length 1.
Quaternion FromAxes(Vector3 right, Vector3 up, Vector3 forward) {
    // Each branch first computes one component of the quaternion, multiplied by 4: `w4` is 4 * w. Then it
    // divides by this number to get the other components. So choose one that isn't close to 0.
    const float trace = right.x + up.y + forward.z;
    Quaternion q;
    if (trace > 0) {
        const float w4 = std::sqrt(trace + 1) * 2;
        q = {(up.z - forward.y) / w4, (forward.x - right.z) / w4, (right.y - up.x) / w4, w4 / 4};
    } else if (right.x > up.y && right.x > forward.z) {
        const float x4 = std::sqrt(1 + right.x - up.y - forward.z) * 2;
        q = {x4 / 4, (up.x + right.y) / x4, (forward.x + right.z) / x4, (up.z - forward.y) / x4};
    } else if (up.y > forward.z) {
        const float y4 = std::sqrt(1 + up.y - right.x - forward.z) * 2;
        q = {(up.x + right.y) / y4, y4 / 4, (forward.y + up.z) / y4, (forward.x - right.z) / y4};
    } else {
        const float z4 = std::sqrt(1 + forward.z - right.x - up.y) * 2;
        q = {(forward.x + right.z) / z4, (forward.y + up.z) / z4, z4 / 4, (right.y - up.x) / z4};
    }
    return q.Normalised();
}

}  // namespace

Quaternion Quaternion::LookRotation(Vector3 forward, Vector3 up) {
    const Vector3 forwardAxis = forward.Normalised();
    if (forwardAxis.SquaredLength() == 0) return {};  // no rotation
    const Vector3 rightAxis = Cross(up, forwardAxis).Normalised();
    if (rightAxis.SquaredLength() == 0) {
        // `forward` is parallel to `up`, so `up` doesn't determine the rotation about `forward`. Take the
        // shortest rotation.
        return FromTo(Vector3::Forward(), forwardAxis);
    }
    const Vector3 upAxis = Cross(forwardAxis, rightAxis);
    return FromAxes(rightAxis, upAxis, forwardAxis);
}

Quaternion Quaternion::FromTo(Vector3 from, Vector3 to) {
    const Vector3 a = from.Normalised(), b = to.Normalised();
    const float cosine = Dot(a, b);
    const bool hasNoDirection = a.SquaredLength() == 0 || b.SquaredLength() == 0;
    const bool isSameDirection = cosine > 0.999999f;
    if (hasNoDirection || isSameDirection) return {};  // no rotation

    const bool isOpposite = cosine < -0.999999f;
    if (isOpposite) {
        // Turn by 180 degrees about any axis that is perpendicular to `a`. The cross product of `a` and any
        // vector that isn't parallel to `a` is such an axis.
        const Vector3 notParallel = std::abs(a.y) < 0.9f ? Vector3::Up() : Vector3::Right();
        return AngleAxis(180, Cross(a, notParallel));
    }

    // `axis` is as long as the angle's sine, and sine / (1 + cosine) is the tangent of half the angle. So
    // this quaternion describes the rotation, but its length isn't 1 yet.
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

    // The rotation turns the z axis to (m02, m12, m22). This is the length of its horizontal part.
    const float horizontal = std::hypot(m02, m22);
    Vector3 radians{std::atan2(-m12, horizontal), 0, 0};
    if (horizontal > 1e-4f) {
        radians.y = std::atan2(m02, m22);
        // Take the rotation about y out of the matrix, and read z from the rest. When looking almost straight
        // up or down, y is inexact. Computed this way, z compensates for the error.
        const float sine = std::sin(radians.y), cosine = std::cos(radians.y);
        radians.z = std::atan2(sine * m21 - cosine * m01, cosine * m00 - sine * m20);
    } else {
        // When looking straight up or down, y and z rotate about the same axis. Put the whole angle into y.
        radians.y = std::atan2(-m20, m00);
    }
    return WrapDegrees(radians * RadiansToDegrees);
}

namespace {

Quaternion WeightedSum(const Quaternion& a, float shareA, const Quaternion& b, float shareB) {
    return {a.x * shareA + b.x * shareB, a.y * shareA + b.y * shareB, a.z * shareA + b.z * shareB,
            a.w * shareA + b.w * shareB};
}

}  // namespace

Quaternion Lerp(const Quaternion& a, const Quaternion& b, float t) {
    // `b` and its negative are the same rotation. Use the one that is closer to `a`.
    const float sign = Dot(a, b) < 0 ? -1 : 1;
    const float shareA = 1 - Clamp01(t), shareB = Clamp01(t) * sign;
    return WeightedSum(a, shareA, b, shareB).Normalised();
}

Quaternion Slerp(const Quaternion& a, const Quaternion& b, float t) {
    const float cosine = Dot(a, b);
    // For almost equal rotations, the division by the sine below would be inexact, and Lerp() is as good.
    const bool isAlmostEqual = std::abs(cosine) > 0.9995f;
    if (isAlmostEqual) return Lerp(a, b, t);

    // `b` and its negative are the same rotation. Use the one that is closer to `a`.
    const float sign = cosine < 0 ? -1 : 1;
    const float angle = std::acos(std::abs(cosine)), sine = std::sin(angle);
    const float shareA = std::sin((1 - Clamp01(t)) * angle) / sine;
    const float shareB = std::sin(Clamp01(t) * angle) / sine * sign;
    // With these shares, the sum already has length 1.
    return WeightedSum(a, shareA, b, shareB);
}

float WrapDegrees(float degrees) {
    if (degrees >= 0 && degrees < 360) return degrees;
    const float remainder = std::fmod(degrees, 360.0f);
    const float positive = remainder < 0 ? remainder + 360 : remainder;
    // For a negative remainder close to 0, the sum is rounded to 360.
    return positive < 360 ? positive : 0;
}

Vector3 WrapDegrees(Vector3 degrees) {
    return {WrapDegrees(degrees.x), WrapDegrees(degrees.y), WrapDegrees(degrees.z)};
}

Vector3 ToSignedDegrees(Vector3 degrees) {
    const auto toSigned = [](float angle) { return angle > 180 ? angle - 360 : angle; };
    return {toSigned(degrees.x), toSigned(degrees.y), toSigned(degrees.z)};
}

Matrix Matrix::Compose(Vector3 position, const Quaternion& q, Vector3 scale) {
    const float xx = q.x * q.x, yy = q.y * q.y, zz = q.z * q.z, xy = q.x * q.y, xz = q.x * q.z,
                yz = q.y * q.z;
    const float wx = q.w * q.x, wy = q.w * q.y, wz = q.w * q.z;

    // The first three columns are the rotated axes, each scaled. The fourth is the position.
    Matrix r;
    r.m[0] = (1 - 2 * (yy + zz)) * scale.x;
    r.m[1] = 2 * (xy + wz) * scale.x;
    r.m[2] = 2 * (xz - wy) * scale.x;
    r.m[4] = 2 * (xy - wz) * scale.y;
    r.m[5] = (1 - 2 * (xx + zz)) * scale.y;
    r.m[6] = 2 * (yz + wx) * scale.y;
    r.m[8] = 2 * (xz + wy) * scale.z;
    r.m[9] = 2 * (yz - wx) * scale.z;
    r.m[10] = (1 - 2 * (xx + yy)) * scale.z;
    r.m[12] = position.x;
    r.m[13] = position.y;
    r.m[14] = position.z;
    return r;
}

Matrix Matrix::operator*(const Matrix& o) const {
    // `m` holds the entries column by column.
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
    // Compute the cofactors from 2 x 2 determinants: s0 to s5 from the upper two rows, c0 to c5 from the
    // lower two. `a` returns an entry of this matrix.
    const auto a = [&](int row, int column) { return m[column * 4 + row]; };
    const auto upper = [&](int i, int j) { return a(0, i) * a(1, j) - a(0, j) * a(1, i); };
    const auto lower = [&](int i, int j) { return a(2, i) * a(3, j) - a(2, j) * a(3, i); };
    const float s0 = upper(0, 1), s1 = upper(0, 2), s2 = upper(0, 3), s3 = upper(1, 2), s4 = upper(1, 3),
                s5 = upper(2, 3);
    const float c5 = lower(2, 3), c4 = lower(1, 3), c3 = lower(1, 2), c2 = lower(0, 3), c1 = lower(0, 2),
                c0 = lower(0, 1);
    const float determinant = s0 * c5 - s1 * c4 + s2 * c3 + s3 * c2 - s4 * c1 + s5 * c0;
    Matrix r;
    const bool hasInverse = determinant != 0;
    if (!hasInverse) {
        std::fill(std::begin(r.m), std::end(r.m), 0.0f);
        return r;
    }
    // Each entry is a cofactor divided by the determinant. The order is that of `m`: column by column.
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
