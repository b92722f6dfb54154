#pragma once

#include <cmath>

namespace engine {

constexpr float DegreesToRadians = 0.017453292f;
constexpr float RadiansToDegrees = 57.29578f;

struct Vector2 {
    float x = 0, y = 0;

    Vector2 operator+(Vector2 o) const { return {x + o.x, y + o.y}; }
    Vector2 operator-(Vector2 o) const { return {x - o.x, y - o.y}; }
    Vector2 operator*(float s) const { return {x * s, y * s}; }
    Vector2 operator*(Vector2 o) const { return {x * o.x, y * o.y}; }
    Vector2 operator/(float s) const { return {x / s, y / s}; }
    Vector2 operator-() const { return {-x, -y}; }
    Vector2& operator+=(Vector2 o) { return *this = *this + o; }
    Vector2& operator-=(Vector2 o) { return *this = *this - o; }
    /// Vectors less than 1e-5 apart count as equal.
    bool operator==(Vector2 o) const { return (*this - o).SquaredLength() < 1e-10f; }

    float SquaredLength() const { return x * x + y * y; }
    float Length() const { return std::sqrt(SquaredLength()); }
};

/// A point, direction or triple of angles: x right, y up, z forward.
struct Vector3 {
    float x = 0, y = 0, z = 0;

    static constexpr Vector3 Zero() { return {0, 0, 0}; }
    static constexpr Vector3 One() { return {1, 1, 1}; }
    static constexpr Vector3 Right() { return {1, 0, 0}; }
    static constexpr Vector3 Up() { return {0, 1, 0}; }
    static constexpr Vector3 Forward() { return {0, 0, 1}; }

    Vector3 operator+(Vector3 o) const { return {x + o.x, y + o.y, z + o.z}; }
    Vector3 operator-(Vector3 o) const { return {x - o.x, y - o.y, z - o.z}; }
    Vector3 operator*(float s) const { return {x * s, y * s, z * s}; }
    Vector3 operator*(Vector3 o) const { return {x * o.x, y * o.y, z * o.z}; }
    Vector3 operator/(float s) const { return {x / s, y / s, z / s}; }
    Vector3 operator-() const { return {-x, -y, -z}; }
    Vector3& operator+=(Vector3 o) { return *this = *this + o; }
    Vector3& operator-=(Vector3 o) { return *this = *this - o; }
    Vector3& operator*=(float s) { return *this = *this * s; }
    /// Vectors less than 1e-5 apart count as equal. Compare the members if exact equality matters.
    bool operator==(Vector3 o) const { return (*this - o).SquaredLength() < 1e-10f; }

    float SquaredLength() const { return x * x + y * y + z * z; }
    float Length() const { return std::sqrt(SquaredLength()); }
    /// Returns the vector scaled to length 1, or a zero vector if its length is at most 1e-5.
    Vector3 Normalised() const {
        const float length = Length();
        return length > 1e-5f ? *this / length : Vector3{};
    }
    /// Returns the horizontal part of the vector: y is 0.
    Vector3 Horizontal() const { return {x, 0, z}; }
};

inline Vector3 operator*(float s, Vector3 v) { return v * s; }
inline float Dot(Vector3 a, Vector3 b) { return a.x * b.x + a.y * b.y + a.z * b.z; }
inline Vector3 Cross(Vector3 a, Vector3 b) {
    return {a.y * b.z - a.z * b.y, a.z * b.x - a.x * b.z, a.x * b.y - a.y * b.x};
}
inline float Distance(Vector3 a, Vector3 b) { return (a - b).Length(); }
inline float Clamp01(float t) { return t < 0 ? 0 : t > 1 ? 1 : t; }
/// Smoothstep: maps `t`, from 0 to 1, to a value from 0 to 1 that changes slowly at both ends.
inline float EaseInOut(float t) { return t * t * (3 - 2 * t); }
/// The Lerp() functions clamp `t` to the range from 0 to 1.
inline float Lerp(float a, float b, float t) { return a + (b - a) * Clamp01(t); }
inline Vector3 Lerp(Vector3 a, Vector3 b, float t) { return a + (b - a) * Clamp01(t); }
/// Returns the angle between two directions in degrees, or 0 if one of them has almost no length.
float Angle(Vector3 a, Vector3 b);
/// Returns `v` without its component along `normal`, or `v` itself if `normal` has almost no length.
Vector3 ProjectOnPlane(Vector3 v, Vector3 normal);

struct Vector4 {
    float x = 0, y = 0, z = 0, w = 0;

    Vector4 operator+(Vector4 o) const { return {x + o.x, y + o.y, z + o.z, w + o.w}; }
    Vector4 operator-(Vector4 o) const { return {x - o.x, y - o.y, z - o.z, w - o.w}; }
    Vector4 operator*(float s) const { return {x * s, y * s, z * s, w * s}; }
    bool operator==(const Vector4&) const = default;
};

inline float Dot(const Vector4& a, const Vector4& b) { return a.x * b.x + a.y * b.y + a.z * b.z + a.w * b.w; }

/// Red, green, blue and opacity from 0 to 1. Colours of light can exceed 1.
struct Colour {
    float r = 0, g = 0, b = 0, a = 1;

    static constexpr Colour White() { return {1, 1, 1, 1}; }
    static constexpr Colour Black() { return {0, 0, 0, 1}; }
    static constexpr Colour Clear() { return {0, 0, 0, 0}; }

    Colour operator*(Colour o) const { return {r * o.r, g * o.g, b * o.b, a * o.a}; }
    Colour operator*(float s) const { return {r * s, g * s, b * s, a * s}; }
    bool operator==(const Colour&) const = default;
};

inline Colour Lerp(Colour a, Colour b, float t) {
    return {Lerp(a.r, b.r, t), Lerp(a.g, b.g, t), Lerp(a.b, b.b, t), Lerp(a.a, b.a, t)};
}

/// An axis-aligned rectangle. Its lower left corner is at (x, y), because y grows upwards.
struct Rectangle {
    float x = 0, y = 0, width = 0, height = 0;

    float Right() const { return x + width; }
    float Top() const { return y + height; }
    Vector2 Centre() const { return {x + width / 2, y + height / 2}; }
    bool Contains(Vector2 p) const { return p.x >= x && p.x < Right() && p.y >= y && p.y < Top(); }
    bool operator==(const Rectangle&) const = default;
};

}  // namespace engine
