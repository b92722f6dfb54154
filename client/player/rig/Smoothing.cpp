#include "client/player/rig/Smoothing.h"

#include <cmath>

namespace Telvo::VR {

namespace {

/// Moves the spring for `dt` seconds, and returns its new distance from the goal.
float SpringStep(float distance, float& velocity, float smoothTime, float dt) {
    // Without a smoothing time, the spring is at its goal at once.
    if (smoothTime <= 0) {
        velocity = 0;
        return 0;
    }

    // The exact motion of a critically damped spring, which approaches its goal without swinging past it.
    // `frequency`: the spring's angular frequency.
    const float frequency = 2 / smoothTime;
    const float decay = std::exp(-frequency * dt);
    const float push = (velocity + frequency * distance) * dt;
    velocity = (velocity - frequency * push) * decay;
    return (distance + push) * decay;
}

/// Returns the same angle in the range from 0 to 360 degrees.
float Wrap(float degrees) { return std::fmod(std::fmod(degrees, 360.0f) + 360, 360.0f); }

// A Curve is an ease-in function from 0 to 1. Ease-out is the same curve, mirrored. Ease-in-out joins the
// two, each at half size.
using Curve = float (*)(float);

float In(Curve curve, float t) {
    if (t <= 0) return 0;
    if (t >= 1) return 1;
    return curve(t);
}

float Out(Curve curve, float t) {
    if (t <= 0) return 0;
    if (t >= 1) return 1;
    return 1 - curve(1 - t);
}

/// Follows the curve in the first half, and its mirror image in the second half.
float InOut(Curve curve, float t) {
    if (t <= 0) return 0;
    if (t >= 1) return 1;
    const bool isFirstHalf = t < 0.5f;
    return isFirstHalf ? curve(2 * t) / 2 : 1 - curve(2 * (1 - t)) / 2;
}

float Quadratic(float t) { return t * t; }
float Cubic(float t) { return t * t * t; }
float Quartic(float t) { return t * t * t * t; }
float Quintic(float t) { return t * t * t * t * t; }
float Sinusoidal(float t) { return 1 - std::cos(t * Smoothing::HALF_PI); }
float Circular(float t) { return 1 - std::sqrt(1 - t * t); }
float Exponential(float t) { return std::exp(10 * (t - 1)); }

}  // namespace

float Smoothing::SpringSmooth(float from, float to, float& velocity, float smoothTime, float dt) {
    return to + SpringStep(from - to, velocity, smoothTime, dt);
}

float Smoothing::SpringSmoothAngle(float from, float to, float& velocity, float smoothTime, float dt) {
    const float goal = Wrap(to);
    float distance = Wrap(from) - goal;
    if (distance > 180) distance -= 360;
    if (distance < -180) distance += 360;
    return goal + SpringStep(distance, velocity, smoothTime, dt);
}

float Smoothing::QuadraticEaseIn(float from, float to, float& velocity, float acceleration, float dt) {
    const float direction = to - from >= 0 ? 1.0f : -1.0f;
    velocity += direction * acceleration * 2 * dt;
    return from + velocity * dt;
}

float Smoothing::QuadraticEaseOut(float from, float to, float& velocity, float acceleration, float dt) {
    velocity = (to - from) * 2 * acceleration;
    return from + velocity * dt;
}

float Smoothing::QuadraticEaseIn(float t) { return In(Quadratic, t); }
float Smoothing::QuadraticEaseOut(float t) { return Out(Quadratic, t); }
float Smoothing::QuadraticEaseInOut(float t) { return InOut(Quadratic, t); }
float Smoothing::CubicEaseIn(float t) { return In(Cubic, t); }
float Smoothing::CubicEaseOut(float t) { return Out(Cubic, t); }
float Smoothing::CubicEaseInOut(float t) { return InOut(Cubic, t); }
float Smoothing::QuarticEaseIn(float t) { return In(Quartic, t); }
float Smoothing::QuarticEaseOut(float t) { return Out(Quartic, t); }
float Smoothing::QuarticEaseInOut(float t) { return InOut(Quartic, t); }
float Smoothing::QuinticEaseIn(float t) { return In(Quintic, t); }
float Smoothing::QuinticEaseOut(float t) { return Out(Quintic, t); }
float Smoothing::QuinticEaseInOut(float t) { return InOut(Quintic, t); }
float Smoothing::SinusoidalEaseIn(float t) { return In(Sinusoidal, t); }
float Smoothing::SinusoidalEaseOut(float t) { return Out(Sinusoidal, t); }
float Smoothing::SinusoidalEaseInOut(float t) { return InOut(Sinusoidal, t); }
float Smoothing::CircularEaseIn(float t) { return In(Circular, t); }
float Smoothing::CircularEaseOut(float t) { return Out(Circular, t); }
float Smoothing::CircularEaseInOut(float t) { return InOut(Circular, t); }
float Smoothing::ExponentialEaseIn(float t) { return In(Exponential, t); }
float Smoothing::ExponentialEaseOut(float t) { return Out(Exponential, t); }
float Smoothing::ExponentialEaseInOut(float t) { return InOut(Exponential, t); }

}  // namespace Telvo::VR
