#pragma once

namespace Telvo::VR {

/// Spring and easing functions. The functions with one argument take and return values from 0 to 1.
class Smoothing {
public:
    static constexpr float HALF_PI = 1.5707964f;

    /// Moves a value from `from` towards `to` like a critically damped spring. Returns the value after `dt`
    /// seconds, and updates `velocity`. The smaller `smoothTime`, the stiffer the spring.
    static float SpringSmooth(float from, float to, float& velocity, float smoothTime, float dt);
    /// Like SpringSmooth(), but for an angle in degrees, which turns in the shorter direction.
    static float SpringSmoothAngle(float from, float to, float& velocity, float smoothTime, float dt);

    /// The next two functions return the value after `dt` seconds, and update `velocity`. The first moves
    /// faster and faster towards `to`; the second slows down as it approaches `to`.
    static float QuadraticEaseIn(float from, float to, float& velocity, float acceleration, float dt);
    static float QuadraticEaseOut(float from, float to, float& velocity, float acceleration, float dt);

    static float QuadraticEaseIn(float normalizedTime);
    static float QuadraticEaseOut(float normalizedTime);
    static float QuadraticEaseInOut(float normalizedTime);
    static float CubicEaseIn(float normalizedTime);
    static float CubicEaseOut(float normalizedTime);
    static float CubicEaseInOut(float normalizedTime);
    static float QuarticEaseIn(float normalizedTime);
    static float QuarticEaseOut(float normalizedTime);
    static float QuarticEaseInOut(float normalizedTime);
    static float QuinticEaseIn(float normalizedTime);
    static float QuinticEaseOut(float normalizedTime);
    static float QuinticEaseInOut(float normalizedTime);
    static float SinusoidalEaseIn(float normalizedTime);
    static float SinusoidalEaseOut(float normalizedTime);
    static float SinusoidalEaseInOut(float normalizedTime);
    static float CircularEaseIn(float normalizedTime);
    static float CircularEaseOut(float normalizedTime);
    static float CircularEaseInOut(float normalizedTime);
    static float ExponentialEaseIn(float normalizedTime);
    static float ExponentialEaseOut(float normalizedTime);
    static float ExponentialEaseInOut(float normalizedTime);
};

}  // namespace Telvo::VR
