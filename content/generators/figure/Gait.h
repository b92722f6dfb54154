#pragma once

#include "content/generators/figure/Rig.h"

namespace content {

/// A way of getting along on two feet.
struct Gait {
    float speed;     // metres a second
    float seconds;   // for two steps
    float standing;  // share of the time that a foot is on the ground
    float front;     // where it comes down, before the hips
    float lift;      // how high it swings
    float heelUp;    // degrees by which it rolls over its ball
    float lean;      // degrees
    float armSwing, armBend;
    float twist;   // of the hips, degrees
    float crouch;  // how far the hips stay below their height at rest
};

constexpr Gait Walking{.speed = 2,
                       .seconds = 0.78f,
                       .standing = 0.54f,
                       .front = 0.36f,
                       .lift = 0.045f,
                       .heelUp = 58,
                       .lean = 4,
                       .armSwing = 27,
                       .armBend = 18,
                       .twist = 8,
                       .crouch = 0.012f};
constexpr Gait Running{.speed = 5,
                       .seconds = 0.64f,
                       .standing = 0.27f,
                       .front = 0.32f,
                       .lift = 0.19f,
                       .heelUp = 62,
                       .lean = 11,
                       .armSwing = 42,
                       .armBend = 82,
                       .twist = 10,
                       .crouch = 0.030f};

/// The pose at a moment of the cycle, 0 to 1. Whoever moves with the gait's speed sees the feet stand still.
void PoseGait(Rig& rig, const Build& build, const Gait& gait, float phase);

/// Down from the shoulder, `swing` degrees forward, `bend` degrees more at the elbow, `out` to the side.
void SwingArm(Rig& rig, float side, float swing, float bend, float out, float curl);

}  // namespace content
