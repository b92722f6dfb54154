#pragma once

#include <cmath>

#include "content/generators/shape/Field.h"

namespace content {

/// Returns the position on the figure's right side (x > 0) that is symmetric to `p`. Heads, bodies and
/// clothes are symmetric, so most functions describe only the right side.
inline Vector3 MirrorToRight(Vector3 p) { return {std::fabs(p.x), p.y, p.z}; }

/// Vertex colour of bare skin on the whole body. Materials make it lighter or darker.
inline constexpr Colour SkinTone{0.820f, 0.620f, 0.515f, 1};

/// The measures of a head, in metres and in head space. The defaults are those of a woman. The origin of head
/// space is inside the skull at the height of the eyes; y points up and z to the nose.
struct HeadShape {
    Vector3 eye{0.0390f, 0, 0.0530f};  // centre of the right eyeball (x > 0)
    float eyeRadius = 0.0275f;
    // The opening between the eyelids, as angles from the centre of the eyeball, in radians.
    float eyeInner = 0.70f, eyeOuter = 0.90f;  // from the middle of the opening to its two corners
    float eyeUp = 0.45f, eyeDown = 0.43f;
    float eyeSlant = 0.09f;  // how steeply the opening rises towards its outer corner
    float jawWidth = 0.027f;
    float chin = 0.098f;  // distance from the origin down to the tip of the chin
    float chinWidth = 0.008f;
    float cheek = 0.027f;
    float noseLength = 0.033f;
    float noseRadius = 0.0074f;
    float noseBulge = 0;    // how far the ridge of the nose stands out
    float mouth = 0.0645f;  // distance from the origin down to the line between the lips
    float mouthWidth = 0.0215f;
    float lips = 0.0052f;
    float red = 1;      // how much the lips' colour differs from the skin's
    float brow = 0.0f;  // how far the brow stands out
    float lashes = 1;
    float blush = 0.55f;
    float neck = 0.036f;
};

HeadShape FemaleHead();
HeadShape MaleHead();

/// A position relative to the centre of an eyeball: angles towards the ear (`aside`) and upwards in radians,
/// and the distance in metres.
struct EyeAngles {
    float aside, up, distance;
};
EyeAngles ToEyeAngles(const HeadShape& shape, Vector3 position);
Vector3 FromEyeAngles(const HeadShape& shape, EyeAngles angles);
/// The next two functions return how high the edge of an eyelid is at the horizontal angle `aside`, as an
/// angle like EyeAngles::up. The lids meet at the corners of the eye.
float UpperLid(const HeadShape& shape, float aside);
float LowerLid(const HeadShape& shape, float aside);
/// Returns the height of the line between the lips.
float MouthLine(const HeadShape& shape, float x);
/// Returns the height of the line between the upper and the lower teeth.
inline float TeethLine(const HeadShape& shape, float x) { return MouthLine(shape, x * 0.8f) - 0.0027f; }

/// Returns the z at which face and skull meet, at the height of `p`. No expression moves the skin behind it.
inline float FaceEdge(Vector3 p) { return 0.006f - 0.16f * p.y; }

/// Returns skull, face, ears and neck as one solid. The eyelids are closed.
Field HeadField(const HeadShape& shape);

}  // namespace content
