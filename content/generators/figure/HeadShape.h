#pragma once

#include "content/generators/shape/Field.h"

namespace content {

/// Of bare skin everywhere; materials make it lighter or darker.
inline constexpr Colour SkinTone{0.820f, 0.620f, 0.515f, 1};

/// What makes one head differ from another; metres, in the head's own space: the origin lies between the
/// eyes' middles inside the skull, y up, z towards the nose.
struct HeadShape {
    Vector3 eye{0.0390f, 0, 0.0530f};  // middle of the ball on the side x > 0
    float eyeRadius = 0.0275f;
    // The opening between the lids as angles at the ball's middle, in radians.
    float eyeInner = 0.70f, eyeOuter = 0.90f;  // from the middle to the corners
    float eyeUp = 0.45f, eyeDown = 0.43f;
    float eyeSlant = 0.09f;  // how much higher the outer corner lies
    float jawWidth = 0.027f;
    float chin = 0.098f;  // how far below the origin
    float chinWidth = 0.008f;
    float cheek = 0.027f;
    float noseLength = 0.033f;
    float noseRadius = 0.0074f;
    float nose = 0;         // how far its ridge stands out
    float mouth = 0.0645f;  // how far below the origin
    float mouthWidth = 0.0215f;
    float lips = 0.0052f;
    float red = 1;      // how much their colour differs from the skin's
    float brow = 0.0f;  // how far the brow stands out
    float lashes = 1;
    float blush = 0.55f;
    float neck = 0.036f;
};

HeadShape FemaleHead();
HeadShape MaleHead();

/// A direction seen from the middle of an eyeball: round its upright axis towards the ear, and upwards.
struct EyeAngles {
    float aside, up, distance;
};
EyeAngles FromEye(const HeadShape& shape, Vector3 place);
Vector3 ToPlace(const HeadShape& shape, EyeAngles angles);
/// How high the edge of a lid lies at a place across the eye; both lids meet at the corners.
float UpperLid(const HeadShape& shape, float aside);
float LowerLid(const HeadShape& shape, float aside);
/// The height of the line between the lips.
float MouthLine(const HeadShape& shape, float x);
/// Where the rows of teeth meet.
inline float TeethLine(const HeadShape& shape, float x) { return MouthLine(shape, x * 0.8f) - 0.0027f; }

/// Skull, face, ears and neck as one soft solid, eyelids closed over the balls.
Field HeadField(const HeadShape& shape);

}  // namespace content
