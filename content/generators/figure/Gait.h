#pragma once

#include "content/generators/figure/Rig.h"

namespace content {

/// The style of walking or running.
struct Gait {
    float speed;     // metres per second
    float seconds;   // duration of a cycle, which is two steps
    float standing;  // share of the cycle during which a foot is on the ground
    float front;     // metres from the hips forward to the place where a foot touches down
    float lift;      // metres by which a foot is raised while it is in the air
    float heelUp;    // degrees by which a foot is tilted when it leaves the ground
    float lean;      // degrees by which the body leans forward
    float armSwing, armBend;
    float twist;   // degrees by which the hips turn to each side
    float crouch;  // metres by which the hips stay below their height at rest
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

/// Poses the rig for a moment of the cycle: `phase` runs from 0 to 1. The feet don't slide on the ground if
/// the figure moves forward at the gait's speed.
void PoseGait(Rig& rig, const BodyMeasures& measures, const Gait& gait, float phase);

/// The pose of an arm that hangs from the shoulder.
struct ArmPose {
    float swing;  // degrees by which it is turned forward
    float bend;   // degrees by which the elbow is bent
    float out;    // how far it is held away from the body: the sideways part of its direction
    float curl;   // degrees by which the fingers are bent, as in Rig::CurlFingers()
};
/// Poses an arm. `side` is 1 for the right arm and -1 for the left one.
void PoseArm(Rig& rig, float side, const ArmPose& pose);

}  // namespace content
