#include "content/generators/figure/Expressions.h"

#include <algorithm>
#include <cmath>

namespace content {

namespace {

/// The face that an expression moves. Each expression has a function below, which returns the offset by which
/// a point moves. Functions for one side of the face are written for the right side (x > 0);
/// ApplyExpression() mirrors them for the left side.
struct Face {
    const HeadShape& head;
    FaceMatter matter;

    bool IsSkin() const { return matter == FaceMatter::Skin; }
    Vector3 MouthCorner() const { return {head.mouthWidth, MouthLine(head, head.mouthWidth), 0.069f}; }
};

/// Returns 1 at `middle`, falling to 0 at a distance of `reach` metres.
float Nearness(Vector3 position, Vector3 middle, float reach) {
    return Falloff(Distance(position, middle), reach);
}

/// Returns how much a point moves with the jaw: 0 above the mouth, 1 below it. Between the lips, the change
/// is sharp. Towards the corners of the mouth and in the cheeks, it is gradual.
float JawWeight(const Face& face, Vector3 p) {
    if (face.matter == FaceMatter::LowerTeeth) return 1;
    if (face.matter != FaceMatter::Skin) return 0;
    const float width = face.head.mouthWidth, across = std::fabs(p.x);
    const float below = MouthLine(face.head, std::clamp(p.x, -width, width)) - p.y;
    const float sharp = below > 0 ? 1.0f : 0.0f;
    const float gradual = SmoothStep(-0.020f, 0.020f, below);
    const float weight = Lerp(sharp, gradual, SmoothStep(width * 0.35f, width * 1.02f, across));

    // Keep the edge of the face still, where it meets the skull.
    const float inFrontOfEdge = p.z - FaceEdge(p);  // metres
    return weight * SmoothStep(0.002f, 0.045f, inFrontOfEdge);
}

/// Returns how close a point is to the lips: 1 in their middle, falling to 0 at a distance of about `reach`
/// metres.
float LipWeight(const Face& face, Vector3 p, float reach) {
    if (!face.IsSkin()) return 0;
    return Nearness({p.x * 0.65f, p.y, p.z}, {0, -face.head.mouth, 0.078f}, reach);
}
float UpperLipWeight(const Face& face, Vector3 p) {
    return LipWeight(face, p, 0.017f) * (1 - JawWeight(face, p));
}
float LowerLipWeight(const Face& face, Vector3 p) { return LipWeight(face, p, 0.017f) * JawWeight(face, p); }

// --- Jaw and mouth

/// Returns the offset of the point `p` when the lower jaw opens wide. It turns around its hinge.
Vector3 JawOpen(const Face& face, Vector3 p) {
    // Lower the upper teeth while the mouth opens. At rest, they are hidden behind the upper lip.
    if (face.matter == FaceMatter::UpperTeeth) return {0, -0.0062f, 0};
    const Vector3 hinge{0, -0.022f, 0.004f};
    const Vector3 turned = hinge + Quaternion::AngleAxis(/*degrees=*/17, {1, 0, 0}) * (p - hinge);
    return (turned - p) * JawWeight(face, p);
}
Vector3 JawForward(const Face& face, Vector3 p) { return Vector3{0, 0, 0.0055f} * JawWeight(face, p); }
Vector3 JawAside(const Face& face, Vector3 p) { return Vector3{0.0060f, 0, 0} * JawWeight(face, p); }

/// Returns the offset that brings the lips together again while the jaw is open.
Vector3 MouthClose(const Face& face, Vector3 p) {
    if (!face.IsSkin()) return {};
    // `gap`: how far the open jaw pulls down the edge of the lower lip, which is nowhere further back than
    // z = 0.06.
    const Vector3 lowerLip{p.x, MouthLine(face.head, p.x) - 0.001f, std::max(p.z, 0.06f)};
    const Vector3 gap = JawOpen(face, lowerLip) * LipWeight(face, p, 0.026f);
    // The lower lip comes up by a little more than half of the gap, the upper lip comes down by the rest.
    const bool isOnLowerLip = JawWeight(face, p) > 0.5f;
    return isOnLowerLip ? gap * -0.55f : gap * 0.45f;
}
Vector3 MouthAside(const Face& face, Vector3 p) {
    return Vector3{0.0070f, 0, -0.001f} * LipWeight(face, p, 0.034f);
}

/// Returns the offset `by` at the right corner of the mouth, falling to 0 at a distance of `reach` metres.
Vector3 MoveMouthCorner(const Face& face, Vector3 p, Vector3 by, float reach) {
    return face.IsSkin() ? by * Nearness(p, face.MouthCorner(), reach) : Vector3{};
}
/// Returns the offset of the point `p` when one side of the mouth smiles: it pulls up the corner of the mouth
/// and lifts the cheek.
Vector3 MouthSmile(const Face& face, Vector3 p) {
    const Vector3 cheekOffset =
        face.IsSkin() ? Vector3{0.001f, 0.0035f, 0.002f} * Nearness(p, {0.044f, -0.036f, 0.066f}, 0.030f)
                      : Vector3{};
    return MoveMouthCorner(face, p, {0.0060f, 0.0085f, -0.0050f}, /*reach=*/0.030f) + cheekOffset;
}
Vector3 MouthFrown(const Face& face, Vector3 p) {
    return MoveMouthCorner(face, p, {0.0015f, -0.0070f, -0.001f}, /*reach=*/0.026f);
}
Vector3 MouthDimple(const Face& face, Vector3 p) {
    return MoveMouthCorner(face, p, {0.0035f, 0.0010f, -0.0045f}, /*reach=*/0.020f);
}
Vector3 MouthStretch(const Face& face, Vector3 p) {
    return MoveMouthCorner(face, p, {0.0085f, -0.0015f, -0.0055f}, /*reach=*/0.030f);
}
Vector3 MouthPress(const Face& face, Vector3 p) {
    const float side = SmoothStep(-0.004f, 0.008f, p.x);
    return Vector3{0, -0.0014f, -0.0022f} * (UpperLipWeight(face, p) * side) +
           Vector3{0, 0.0014f, -0.0022f} * (LowerLipWeight(face, p) * side);
}
Vector3 MouthPucker(const Face& face, Vector3 p) {
    return Vector3{-p.x * 0.42f, 0, 0.0062f} * LipWeight(face, p, 0.030f);
}
Vector3 MouthFunnel(const Face& face, Vector3 p) {
    const float open = 0.0048f * std::sqrt(std::max(1 - std::pow(p.x / face.head.mouthWidth, 2.0f), 0.0f));
    return Vector3{-p.x * 0.28f, 0, 0.0050f} * LipWeight(face, p, 0.030f) +
           Vector3{0, open, 0} * UpperLipWeight(face, p) + Vector3{0, -open, 0} * LowerLipWeight(face, p);
}
Vector3 MouthRollLower(const Face& face, Vector3 p) {
    return Vector3{0, 0.0022f, -0.0050f} * LowerLipWeight(face, p);
}
Vector3 MouthRollUpper(const Face& face, Vector3 p) {
    return Vector3{0, -0.0022f, -0.0050f} * UpperLipWeight(face, p);
}
/// Returns the offset of the point `p` when the chin pushes up the lower lip.
Vector3 MouthShrugLower(const Face& face, Vector3 p) {
    const Vector3 chin{0, -face.head.chin + 0.012f, 0.070f};
    return face.IsSkin()
               ? Vector3{0, 0.0034f, 0.0020f} * std::max(LowerLipWeight(face, p), Nearness(p, chin, 0.028f))
               : Vector3{};
}
Vector3 MouthShrugUpper(const Face& face, Vector3 p) {
    return Vector3{0, 0.0036f, 0.0016f} * UpperLipWeight(face, p);
}
Vector3 MouthLowerDown(const Face& face, Vector3 p) {
    return Vector3{0, -0.0052f, 0} * (LowerLipWeight(face, p) * SmoothStep(-0.005f, 0.009f, p.x));
}
Vector3 MouthUpperUp(const Face& face, Vector3 p) {
    return Vector3{0, 0.0052f, 0} * (UpperLipWeight(face, p) * SmoothStep(-0.005f, 0.009f, p.x));
}

// --- Cheeks, nose and brows

Vector3 CheekPuff(const Face& face, Vector3 p) {
    if (!face.IsSkin()) return {};
    const float strength = Nearness(MirrorToRight(p), {0.045f, -0.058f, 0.050f}, 0.034f);
    return Vector3{std::copysign(0.008f, p.x), 0, 0.005f} * (strength * SmoothStep(0, 0.02f, std::fabs(p.x)));
}
Vector3 CheekSquint(const Face& face, Vector3 p) {
    return face.IsSkin() ? Vector3{0, 0.0045f, 0.0012f} * Nearness(p, {0.044f, -0.032f, 0.066f}, 0.022f)
                         : Vector3{};
}
Vector3 NoseSneer(const Face& face, Vector3 p) {
    return face.IsSkin() ? Vector3{0.0006f, 0.0036f, -0.0006f} *
                               Nearness(p, {0.011f, -face.head.noseLength, 0.085f}, 0.016f)
                         : Vector3{};
}
/// Returns the offset `by` in the middle of a part of the brow, and less around it. `x`: where this part is.
Vector3 MoveBrow(const Face& face, Vector3 p, float x, Vector3 by, float reach) {
    return face.IsSkin() ? by * Nearness({p.x, p.y, 0}, {x, 0.037f, 0}, reach) : Vector3{};
}
Vector3 BrowDown(const Face& face, Vector3 p) {
    return MoveBrow(face, p, 0.032f, {-0.0015f, -0.0060f, 0.0010f}, 0.030f);
}
Vector3 BrowInnerUp(const Face& face, Vector3 p) {
    return MoveBrow(face, MirrorToRight(p), 0.016f, {0, 0.0075f, -0.0008f}, 0.024f);
}
Vector3 BrowOuterUp(const Face& face, Vector3 p) {
    return MoveBrow(face, p, 0.050f, {0, 0.0070f, -0.0015f}, 0.026f);
}

// --- Eyes

/// Returns the offset of the point `p` when the eyelids slide over the eyeball. `upper` and `lower`: how far
/// each lid moves. 1 takes it to the other lid's edge; negative values open the eye further.
Vector3 MoveLids(const Face& face, Vector3 p, float upper, float lower) {
    // Move only the skin in front of the right eyeball. For the left one, ApplyExpression() mirrors `p`.
    if (!face.IsSkin() || p.x <= 0 || p.z < face.head.eye.z) return {};
    const EyeAngles at = ToEyeAngles(face.head, p);

    // Skin that is further away from the eyeball, or close to the brow, moves less.
    const float strength = (1 - SmoothStep(0.012f, 0.030f, at.distance - face.head.eyeRadius)) *
                           (1 - SmoothStep(0.020f, 0.030f, p.y));

    const float top = UpperLid(face.head, at.aside), bottom = LowerLid(face.head, at.aside);
    const bool isOnUpperLid = at.up > (top + bottom) * 0.5f;
    const float edge = isOnUpperLid ? top : bottom;
    const float slide = isOnUpperLid ? (bottom - top) * upper : (top - bottom) * lower;

    constexpr float Reach = 0.60f;  // radians from the lid's edge; skin beyond stays still
    const float share = std::max(1 - std::fabs(at.up - edge) / Reach, 0.0f);

    // Lift the lid off the eyeball a little, or the long triangles of the lid would cut into the eyeball.
    const float raised = 0.0012f * std::fabs(slide) * share;
    const Vector3 moved = FromEyeAngles(face.head, {at.aside, at.up + slide * share, at.distance + raised});
    return (moved - p) * strength;
}
Vector3 EyeBlink(const Face& face, Vector3 p) { return MoveLids(face, p, 0.92f, 0.20f); }
Vector3 EyeSquint(const Face& face, Vector3 p) {
    return MoveLids(face, p, 0.16f, 0.26f) + CheekSquint(face, p) * 0.4f;
}
Vector3 EyeWide(const Face& face, Vector3 p) { return MoveLids(face, p, -0.17f, -0.06f); }

/// Returns the offset of the point `p` when the right eyeball turns by `up` and `outwards` degrees.
Vector3 TurnEyeball(const Face& face, Vector3 p, float up, float outwards) {
    if (face.matter != FaceMatter::Eyeball || p.x <= 0) return {};
    const Quaternion rotation = Quaternion::Euler({-up, outwards, 0});
    return face.head.eye + rotation * (p - face.head.eye) - p;
}
Vector3 EyeLookDown(const Face& face, Vector3 p) {
    return TurnEyeball(face, p, -20, 0) + MoveLids(face, p, 0.32f, -0.08f);
}
Vector3 EyeLookUp(const Face& face, Vector3 p) {
    return TurnEyeball(face, p, 18, 0) + MoveLids(face, p, -0.12f, 0.05f);
}
Vector3 EyeLookIn(const Face& face, Vector3 p) { return TurnEyeball(face, p, 0, -22); }
Vector3 EyeLookOut(const Face& face, Vector3 p) { return TurnEyeball(face, p, 0, 24); }

enum Side { Both, Left, Right };

struct Entry {
    const char* name;
    Side side;
    Vector3 (*move)(const Face&, Vector3);  // returns the offset by which a point moves
};

constexpr Entry Table[ExpressionCount] = {
    {"browDownLeft", Left, BrowDown},
    {"browDownRight", Right, BrowDown},
    {"browInnerUp", Both, BrowInnerUp},
    {"browOuterUpLeft", Left, BrowOuterUp},
    {"browOuterUpRight", Right, BrowOuterUp},
    {"cheekPuff", Both, CheekPuff},
    {"cheekSquintLeft", Left, CheekSquint},
    {"cheekSquintRight", Right, CheekSquint},
    {"eyeBlinkLeft", Left, EyeBlink},
    {"eyeBlinkRight", Right, EyeBlink},
    {"eyeLookDownLeft", Left, EyeLookDown},
    {"eyeLookDownRight", Right, EyeLookDown},
    {"eyeLookInLeft", Left, EyeLookIn},
    {"eyeLookInRight", Right, EyeLookIn},
    {"eyeLookOutLeft", Left, EyeLookOut},
    {"eyeLookOutRight", Right, EyeLookOut},
    {"eyeLookUpLeft", Left, EyeLookUp},
    {"eyeLookUpRight", Right, EyeLookUp},
    {"eyeSquintLeft", Left, EyeSquint},
    {"eyeSquintRight", Right, EyeSquint},
    {"eyeWideLeft", Left, EyeWide},
    {"eyeWideRight", Right, EyeWide},
    {"jawForward", Both, JawForward},
    {"jawLeft", Left, JawAside},
    {"jawOpen", Both, JawOpen},
    {"jawRight", Right, JawAside},
    {"mouthClose", Both, MouthClose},
    {"mouthDimpleLeft", Left, MouthDimple},
    {"mouthDimpleRight", Right, MouthDimple},
    {"mouthFrownLeft", Left, MouthFrown},
    {"mouthFrownRight", Right, MouthFrown},
    {"mouthFunnel", Both, MouthFunnel},
    {"mouthLeft", Left, MouthAside},
    {"mouthLowerDownLeft", Left, MouthLowerDown},
    {"mouthLowerDownRight", Right, MouthLowerDown},
    {"mouthPressLeft", Left, MouthPress},
    {"mouthPressRight", Right, MouthPress},
    {"mouthPucker", Both, MouthPucker},
    {"mouthRight", Right, MouthAside},
    {"mouthRollLower", Both, MouthRollLower},
    {"mouthRollUpper", Both, MouthRollUpper},
    {"mouthShrugLower", Both, MouthShrugLower},
    {"mouthShrugUpper", Both, MouthShrugUpper},
    {"mouthSmileLeft", Left, MouthSmile},
    {"mouthSmileRight", Right, MouthSmile},
    {"mouthStretchLeft", Left, MouthStretch},
    {"mouthStretchRight", Right, MouthStretch},
    {"mouthUpperUpLeft", Left, MouthUpperUp},
    {"mouthUpperUpRight", Right, MouthUpperUp},
    {"noseSneerLeft", Left, NoseSneer},
    {"noseSneerRight", Right, NoseSneer},
};

Vector3 Mirror(Vector3 v) { return {-v.x, v.y, v.z}; }

}  // namespace

const char* ExpressionName(int expression) { return Table[expression].name; }

/// Returns the position of a point of the face while the expression is shown at full strength. `rest`: its
/// position on the neutral face.
Vector3 ApplyExpression(const HeadShape& head, int expression, FaceMatter matter, Vector3 rest) {
    const Entry& entry = Table[expression];
    const Face face{head, matter};

    // Functions for one side of the face are written for its right side. For the left side, where x < 0,
    // mirror the position before the call and the result after it.
    if (entry.side == Left) return rest + Mirror(entry.move(face, Mirror(rest)));
    return rest + entry.move(face, rest);
}

}  // namespace content
