#pragma once

#include "engine/base/Quaternion.h"
#include "engine/base/Vector.h"

namespace engine {

/// A 4 x 4 transformation matrix, stored column by column as shaders expect it.
struct Matrix {
    float m[16] = {1, 0, 0, 0, 0, 1, 0, 0, 0, 0, 1, 0, 0, 0, 0, 1};

    /// Returns the matrix that scales first, then rotates, then translates.
    static Matrix Compose(Vector3 position, const Quaternion& rotation, Vector3 scale);

    Matrix operator*(const Matrix& o) const;
    Vector4 operator*(Vector4 v) const;
    /// Transforms a point: scales, rotates and translates it. Only for matrices without perspective.
    Vector3 TransformPoint(Vector3 p) const {
        return {m[0] * p.x + m[4] * p.y + m[8] * p.z + m[12], m[1] * p.x + m[5] * p.y + m[9] * p.z + m[13],
                m[2] * p.x + m[6] * p.y + m[10] * p.z + m[14]};
    }
    /// Transforms a direction: scales and rotates it, but doesn't translate it.
    Vector3 TransformDirection(Vector3 d) const {
        return {m[0] * d.x + m[4] * d.y + m[8] * d.z, m[1] * d.x + m[5] * d.y + m[9] * d.z,
                m[2] * d.x + m[6] * d.y + m[10] * d.z};
    }
    Vector3 Position() const { return {m[12], m[13], m[14]}; }
    /// Returns the inverse matrix, or all zeros if there is none.
    Matrix Inverse() const;
};

/// Sets `out` to `parent * child`. Faster than operator*, but only for matrices whose last row is 0 0 0 1.
inline void Combine(const Matrix& parent, const Matrix& child, Matrix& out) {
    for (int column = 0; column < 4; ++column) {
        const float* c = child.m + column * 4;
        float* o = out.m + column * 4;
        for (int row = 0; row < 3; ++row) {
            o[row] = parent.m[row] * c[0] + parent.m[4 + row] * c[1] + parent.m[8 + row] * c[2];
        }
        o[3] = 0;
    }
    // The fourth column holds the position, to which the parent's position has to be added.
    out.m[12] += parent.m[12];
    out.m[13] += parent.m[13];
    out.m[14] += parent.m[14];
    out.m[15] = 1;
}

}  // namespace engine
