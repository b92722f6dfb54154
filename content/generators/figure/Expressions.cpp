#include "content/generators/figure/Expressions.h"

#include <algorithm>
#include <cmath>

namespace content {

namespace {

/// Every movement is told for the side x > 0, or for both at once, and gives how far a place moves.
struct Face {
    const HeadShape& head;
    FaceMatter matter;

    bool IsSkin() const { return matter == FaceMatter::Skin; }
    Vector3 Corner() const { return {head.mouthWidth, MouthLine(head, head.mouthWidth), 0.069f}; }
};

float Near(Vector3 place, Vector3 middle, float reach) { return Bump(Distance(place, middle), reach); }

/// 1 for what hangs on the jaw, 0 above the mouth. The lips part sharply in the middle; towards the corners
/// and beyond, lips and cheeks lie between.
float OnJaw(const Face& face, Vector3 p) {
    if (face.matter == FaceMatter::LowerTeeth) return 1;
    if (face.matter != FaceMatter::Skin) return 0;
    const float width = face.head.mouthWidth, across = std::fabs(p.x);
    const float below = MouthLine(face.head, std::clamp(p.x, -width, width)) - p.y;
    const float parted = below > 0 ? 1.0f : 0.0f;
    const float between = Step(-0.020f, 0.020f, below);
    // Nothing moves where the face meets the skull.
    return Lerp(parted, between, Step(width * 0.35f, width * 1.02f, across)) *
           Step(0.002f, 0.045f, p.z - (0.006f - 0.16f * p.y));
}

/// The lips and what is right around them.
float OnLips(const Face& face, Vector3 p, float reach) {
    if (!face.IsSkin()) return 0;
    return Near({p.x * 0.65f, p.y, p.z}, {0, -face.head.mouth, 0.078f}, reach);
}
float OnUpperLip(const Face& face, Vector3 p) { return OnLips(face, p, 0.017f) * (1 - OnJaw(face, p)); }
float OnLowerLip(const Face& face, Vector3 p) { return OnLips(face, p, 0.017f) * OnJaw(face, p); }

// --- Jaw and mouth

Vector3 JawOpen(const Face& face, Vector3 p) {
    // They hide behind the upper lip, where nothing of them shows between closed lips.
    if (face.matter == FaceMatter::UpperTeeth) return {0, -0.0062f, 0};
    const Vector3 hinge{0, -0.022f, 0.004f};
    const Vector3 turned = hinge + Quaternion::AngleAxis(17, {1, 0, 0}) * (p - hinge);
    return (turned - p) * OnJaw(face, p);
}
Vector3 JawForward(const Face& face, Vector3 p) { return Vector3{0, 0, 0.0055f} * OnJaw(face, p); }
Vector3 JawAside(const Face& face, Vector3 p) { return Vector3{0.0060f, 0, 0} * OnJaw(face, p); }

/// Brings the lips of an open jaw together again.
Vector3 MouthClose(const Face& face, Vector3 p) {
    if (!face.IsSkin()) return {};
    const Vector3 lower{p.x, MouthLine(face.head, p.x) - 0.001f, std::max(p.z, 0.06f)};
    const Vector3 opened = JawOpen(face, lower) * OnLips(face, p, 0.026f);
    return OnJaw(face, p) > 0.5f ? opened * -0.55f : opened * 0.45f;
}
Vector3 MouthAside(const Face& face, Vector3 p) {
    return Vector3{0.0070f, 0, -0.001f} * OnLips(face, p, 0.034f);
}

Vector3 MoveCorner(const Face& face, Vector3 p, Vector3 by, float reach) {
    return face.IsSkin() ? by * Near(p, face.Corner(), reach) : Vector3{};
}
Vector3 Smile(const Face& face, Vector3 p) {
    const Vector3 cheek = face.IsSkin()
                              ? Vector3{0.001f, 0.0035f, 0.002f} * Near(p, {0.044f, -0.036f, 0.066f}, 0.030f)
                              : Vector3{};
    return MoveCorner(face, p, {0.0060f, 0.0085f, -0.0050f}, 0.030f) + cheek;
}
Vector3 Frown(const Face& face, Vector3 p) {
    return MoveCorner(face, p, {0.0015f, -0.0070f, -0.001f}, 0.026f);
}
Vector3 Dimple(const Face& face, Vector3 p) {
    return MoveCorner(face, p, {0.0035f, 0.0010f, -0.0045f}, 0.020f);
}
Vector3 Stretch(const Face& face, Vector3 p) {
    return MoveCorner(face, p, {0.0085f, -0.0015f, -0.0055f}, 0.030f);
}
Vector3 Press(const Face& face, Vector3 p) {
    const float side = Step(-0.004f, 0.008f, p.x);
    return Vector3{0, -0.0014f, -0.0022f} * (OnUpperLip(face, p) * side) +
           Vector3{0, 0.0014f, -0.0022f} * (OnLowerLip(face, p) * side);
}
Vector3 Pucker(const Face& face, Vector3 p) {
    return Vector3{-p.x * 0.42f, 0, 0.0062f} * OnLips(face, p, 0.030f);
}
Vector3 Funnel(const Face& face, Vector3 p) {
    const float open = 0.0048f * std::sqrt(std::max(1 - std::pow(p.x / face.head.mouthWidth, 2.0f), 0.0f));
    return Vector3{-p.x * 0.28f, 0, 0.0050f} * OnLips(face, p, 0.030f) +
           Vector3{0, open, 0} * OnUpperLip(face, p) + Vector3{0, -open, 0} * OnLowerLip(face, p);
}
Vector3 RollLower(const Face& face, Vector3 p) { return Vector3{0, 0.0022f, -0.0050f} * OnLowerLip(face, p); }
Vector3 RollUpper(const Face& face, Vector3 p) {
    return Vector3{0, -0.0022f, -0.0050f} * OnUpperLip(face, p);
}
Vector3 ShrugLower(const Face& face, Vector3 p) {
    const Vector3 chin{0, -face.head.chin + 0.012f, 0.070f};
    return face.IsSkin() ? Vector3{0, 0.0034f, 0.0020f} * std::max(OnLowerLip(face, p), Near(p, chin, 0.028f))
                         : Vector3{};
}
Vector3 ShrugUpper(const Face& face, Vector3 p) { return Vector3{0, 0.0036f, 0.0016f} * OnUpperLip(face, p); }
Vector3 LowerDown(const Face& face, Vector3 p) {
    return Vector3{0, -0.0052f, 0} * (OnLowerLip(face, p) * Step(-0.005f, 0.009f, p.x));
}
Vector3 UpperUp(const Face& face, Vector3 p) {
    return Vector3{0, 0.0052f, 0} * (OnUpperLip(face, p) * Step(-0.005f, 0.009f, p.x));
}

// --- Cheeks, nose and brows

Vector3 CheekPuff(const Face& face, Vector3 p) {
    if (!face.IsSkin()) return {};
    const float strength = Near({std::fabs(p.x), p.y, p.z}, {0.045f, -0.058f, 0.050f}, 0.034f);
    return Vector3{std::copysign(0.008f, p.x), 0, 0.005f} * (strength * Step(0, 0.02f, std::fabs(p.x)));
}
Vector3 CheekSquint(const Face& face, Vector3 p) {
    return face.IsSkin() ? Vector3{0, 0.0045f, 0.0012f} * Near(p, {0.044f, -0.032f, 0.066f}, 0.022f)
                         : Vector3{};
}
Vector3 Sneer(const Face& face, Vector3 p) {
    return face.IsSkin() ? Vector3{0.0006f, 0.0036f, -0.0006f} *
                               Near(p, {0.011f, -face.head.noseLength, 0.085f}, 0.016f)
                         : Vector3{};
}
Vector3 MoveBrow(const Face& face, Vector3 p, float x, Vector3 by, float reach) {
    return face.IsSkin() ? by * Near({p.x, p.y, 0}, {x, 0.037f, 0}, reach) : Vector3{};
}
Vector3 BrowDown(const Face& face, Vector3 p) {
    return MoveBrow(face, p, 0.032f, {-0.0015f, -0.0060f, 0.0010f}, 0.030f);
}
Vector3 BrowInnerUp(const Face& face, Vector3 p) {
    return MoveBrow(face, {std::fabs(p.x), p.y, p.z}, 0.016f, {0, 0.0075f, -0.0008f}, 0.024f);
}
Vector3 BrowOuterUp(const Face& face, Vector3 p) {
    return MoveBrow(face, p, 0.050f, {0, 0.0070f, -0.0015f}, 0.026f);
}

// --- Eyes

/// Slides the lids over the ball. `upper` and `lower` say how far each goes: 1 meets the other one's edge,
/// below zero opens further.
Vector3 MoveLids(const Face& face, Vector3 p, float upper, float lower) {
    if (!face.IsSkin() || p.x <= 0 || p.z < face.head.eye.z) return {};
    const EyeAngles at = FromEye(face.head, p);
    const float strength =
        (1 - Step(0.012f, 0.030f, at.distance - face.head.eyeRadius)) * (1 - Step(0.020f, 0.030f, p.y));
    const float top = UpperLid(face.head, at.aside), bottom = LowerLid(face.head, at.aside);
    const float middle = (top + bottom) * 0.5f;
    const float reach = 0.60f;  // the skin further up or down stays
    const float edge = at.up > middle ? top : bottom;
    const float slide = (at.up > middle ? bottom - top : top - bottom) * (at.up > middle ? upper : lower);
    const float away = std::fabs(at.up - edge) / reach;
    const float share = std::max(1 - away, 0.0f);
    // Long triangles would cut into the ball where it was open.
    const float raised = 0.0012f * std::fabs(slide) * share;
    const Vector3 moved = ToPlace(face.head, {at.aside, at.up + slide * share, at.distance + raised});
    return (moved - p) * strength;
}
Vector3 Blink(const Face& face, Vector3 p) { return MoveLids(face, p, 0.92f, 0.20f); }
Vector3 Squint(const Face& face, Vector3 p) {
    return MoveLids(face, p, 0.16f, 0.26f) + CheekSquint(face, p) * 0.4f;
}
Vector3 Wide(const Face& face, Vector3 p) { return MoveLids(face, p, -0.17f, -0.06f); }

Vector3 Look(const Face& face, Vector3 p, float up, float outwards) {
    if (face.matter != FaceMatter::Eyeball || p.x <= 0) return {};
    const Quaternion turn = Quaternion::Euler({-up, outwards, 0});
    return face.head.eye + turn * (p - face.head.eye) - p;
}
Vector3 LookDown(const Face& face, Vector3 p) {
    return Look(face, p, -20, 0) + MoveLids(face, p, 0.32f, -0.08f);
}
Vector3 LookUp(const Face& face, Vector3 p) {
    return Look(face, p, 18, 0) + MoveLids(face, p, -0.12f, 0.05f);
}
Vector3 LookIn(const Face& face, Vector3 p) { return Look(face, p, 0, -22); }
Vector3 LookOut(const Face& face, Vector3 p) { return Look(face, p, 0, 24); }

enum Side { Both, Left, Right };

struct Entry {
    const char* name;
    Side side;
    Vector3 (*move)(const Face&, Vector3);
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
    {"eyeBlinkLeft", Left, Blink},
    {"eyeBlinkRight", Right, Blink},
    {"eyeLookDownLeft", Left, LookDown},
    {"eyeLookDownRight", Right, LookDown},
    {"eyeLookInLeft", Left, LookIn},
    {"eyeLookInRight", Right, LookIn},
    {"eyeLookOutLeft", Left, LookOut},
    {"eyeLookOutRight", Right, LookOut},
    {"eyeLookUpLeft", Left, LookUp},
    {"eyeLookUpRight", Right, LookUp},
    {"eyeSquintLeft", Left, Squint},
    {"eyeSquintRight", Right, Squint},
    {"eyeWideLeft", Left, Wide},
    {"eyeWideRight", Right, Wide},
    {"jawForward", Both, JawForward},
    {"jawLeft", Left, JawAside},
    {"jawOpen", Both, JawOpen},
    {"jawRight", Right, JawAside},
    {"mouthClose", Both, MouthClose},
    {"mouthDimpleLeft", Left, Dimple},
    {"mouthDimpleRight", Right, Dimple},
    {"mouthFrownLeft", Left, Frown},
    {"mouthFrownRight", Right, Frown},
    {"mouthFunnel", Both, Funnel},
    {"mouthLeft", Left, MouthAside},
    {"mouthLowerDownLeft", Left, LowerDown},
    {"mouthLowerDownRight", Right, LowerDown},
    {"mouthPressLeft", Left, Press},
    {"mouthPressRight", Right, Press},
    {"mouthPucker", Both, Pucker},
    {"mouthRight", Right, MouthAside},
    {"mouthRollLower", Both, RollLower},
    {"mouthRollUpper", Both, RollUpper},
    {"mouthShrugLower", Both, ShrugLower},
    {"mouthShrugUpper", Both, ShrugUpper},
    {"mouthSmileLeft", Left, Smile},
    {"mouthSmileRight", Right, Smile},
    {"mouthStretchLeft", Left, Stretch},
    {"mouthStretchRight", Right, Stretch},
    {"mouthUpperUpLeft", Left, UpperUp},
    {"mouthUpperUpRight", Right, UpperUp},
    {"noseSneerLeft", Left, Sneer},
    {"noseSneerRight", Right, Sneer},
};

Vector3 Mirror(Vector3 v) { return {-v.x, v.y, v.z}; }

}  // namespace

const char* ExpressionName(int expression) { return Table[expression].name; }

Vector3 Expression(const HeadShape& head, int expression, FaceMatter matter, Vector3 rest) {
    const Entry& entry = Table[expression];
    const Face face{head, matter};
    // The figure's left is the side x < 0.
    return rest + (entry.side == Left ? Mirror(entry.move(face, Mirror(rest))) : entry.move(face, rest));
}

}  // namespace content
