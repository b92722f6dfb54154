#include "content/generators/figure/FaceBones.h"

#include <algorithm>
#include <cmath>

namespace content {

namespace {

/// Values of FaceBone::pair.
constexpr bool Paired = true, Single = false;

/// Returns a function for FaceBone::share, the influence of a bone at a position. Its value is `most` in the
/// middle of an ellipsoid, and 0 at the surface and outside. `core`: where the value begins to fall, from 0
/// (the middle) to 1 (the surface).
std::function<float(Vector3)> EllipsoidFalloff(Vector3 middle, Vector3 radii, float most = 1,
                                               float core = 0) {
    return [=](Vector3 p) {
        const Vector3 offset = p - middle;
        // 1 on the surface of the ellipsoid.
        const float distance = Vector3{offset.x / radii.x, offset.y / radii.y, offset.z / radii.z}.Length();
        return most * (1 - SmoothStep(core, 1, distance));
    };
}

/// The position of a point on the eyelids, relative to the opening between them.
struct LidPosition {
    const HeadShape& shape;
    float across;  // -1 at the inner corner, 1 at the outer one
    float up;      // angle above the middle of the opening, in radians
    bool isOnUpperLid;

    LidPosition(const HeadShape& shape, Vector3 position) : shape(shape) {
        const EyeAngles at = ToEyeAngles(shape, position);
        across = at.aside / (at.aside > 0 ? shape.eyeOuter : shape.eyeInner);
        // The opening is slanted: its middle is higher towards the outer corner.
        up = at.up - shape.eyeSlant * at.aside;
        isOnUpperLid = up > 0;
    }
    /// Returns how much the point moves with the edge of its lid: 1 at the middle of the edge, 0 at the
    /// corners of the eye, where the two lids must always meet.
    float EdgeWeight() const {
        const float arch = std::pow(std::max(1 - across * across, 0.0f), 0.75f);
        const float edge = (isOnUpperLid ? shape.eyeUp : shape.eyeDown) * arch;
        return arch * (1 - SmoothStep(0, isOnUpperLid ? 0.42f : 0.36f, std::fabs(up) - edge));
    }
    /// Returns how much the point moves with a corner of the eye: the inner one if `side` is -1, the outer
    /// one if it is 1.
    float CornerWeight(float side) const {
        return Falloff(across - side, 0.75f) * (1 - SmoothStep(0.35f, 0.75f, std::fabs(up)));
    }
};

std::vector<FaceBone> EyeBones(const HeadShape& shape) {
    // The FaceBone::share (the influence) of "whole_eye", which moves everything around the eye.
    const auto whole = [=](Vector3 p) {
        const float distance = std::hypot(p.x - shape.eye.x, p.y - shape.eye.y);
        // The influence fades slowly towards cheek and temple, and faster towards the nose, where there is
        // less room.
        const float fadeEnd = Lerp(0.0405f, 0.0520f, SmoothStep(0.010f, 0.045f, p.x));
        // Above the eye, a larger area moves fully with the bone. It includes the skin that closing lids pull
        // down over the eyeball, because this skin must then move with the eyeball.
        const float fadeStart = Lerp(0.0250f, 0.0300f, SmoothStep(0.005f, 0.020f, p.y));
        const float inFront = SmoothStep(0.005f, 0.040f, p.z);  // 0 at the ears and behind them
        return (1 - SmoothStep(fadeStart, fadeEnd, distance)) * inFront;
    };

    // The next three return functions for FaceBone::share. There are bones for the inner and the outer corner
    // of the eye, for the inner and the outer half of the upper lid, and for the whole lower lid.
    constexpr float Inner = -1, Outer = 1;
    const auto corner = [=](float side) {
        return [=](Vector3 p) { return LidPosition(shape, p).CornerWeight(side); };
    };
    const auto upperLid = [=](float side) {
        return [=](Vector3 p) {
            const LidPosition at(shape, p);
            // The influence fades from the bone's own corner of the eye to the other corner.
            return at.isOnUpperLid ? at.EdgeWeight() * SmoothStep(-1.1f, 1.1f, at.across * side) : 0.0f;
        };
    };
    const auto lowerLid = [=](Vector3 p) {
        const LidPosition at(shape, p);
        return at.isOnUpperLid ? 0.0f : at.EdgeWeight();
    };
    return {{"whole_eye", "head01", Paired, shape.eye, whole},
            {"inner_eye", "whole_eye", Paired, shape.eye, corner(Inner)},
            {"outter_eye", "whole_eye", Paired, shape.eye, corner(Outer)},
            {"inner_eyelid", "whole_eye", Paired, shape.eye, upperLid(Inner)},
            {"outter_eyelid", "whole_eye", Paired, shape.eye, upperLid(Outer)},
            {"lower_eyelid", "whole_eye", Paired, shape.eye, lowerLid}};
}

std::vector<FaceBone> BrowBones(const HeadShape& shape) {
    const float browY = 0.0360f - 0.5f * shape.brow;
    // Returns the FaceBone::share (the influence) of the bone that moves the brow between two values of x.
    const auto part = [=](float from, float to) {
        return [=](Vector3 p) {
            const float inPart = SmoothStep(from - 0.014f, from + 0.014f, p.x) *
                                 (1 - SmoothStep(to - 0.014f, to + 0.014f, p.x));
            const float inBrow = SmoothStep(0.002f, 0.014f, p.x) * (1 - SmoothStep(0.064f, 0.078f, p.x));
            const float atHeight = 1 - SmoothStep(0.005f, 0.014f, std::fabs(p.y - browY));
            const float inFront = SmoothStep(0.02f, 0.045f, p.z);
            return inPart * inBrow * atHeight * inFront;
        };
    };
    // The first and the last part end where the brow ends.
    constexpr float NoStart = -1, NoEnd = 1;
    return {{"front_brow", "head01", Paired, {0.021f, browY, 0.080f}, part(NoStart, 0.030f)},
            {"middle_brow", "head01", Paired, {0.038f, browY + 0.002f, 0.076f}, part(0.030f, 0.048f)},
            {"end_brow", "head01", Paired, {0.056f, browY - 0.003f, 0.064f}, part(0.048f, NoEnd)}};
}

/// Returns the bones of the nose. Each influences the skin in an ellipsoid near its joint, except for
/// "whole_nose", which moves the whole nose.
std::vector<FaceBone> NoseBones(const HeadShape& shape) {
    const float tipY = -shape.noseLength, r = shape.noseRadius;
    // The FaceBone::share (the influence) of "whole_nose". The nose gets wider from its bridge (y = 0) down
    // to its tip.
    const auto whole = [=](Vector3 p) {
        const float halfWidth = 0.005f + 0.009f * SmoothStep(0, tipY, p.y);
        const float onNose = 1 - SmoothStep(halfWidth, halfWidth + 0.011f, std::fabs(p.x));
        const float belowBrows = 1 - SmoothStep(-0.004f, 0.014f, p.y);
        const float aboveLips = SmoothStep(tipY - 0.021f, tipY - 0.010f, p.y);
        const float inFront = SmoothStep(0.04f, 0.06f, p.z);
        return onNose * belowBrows * aboveLips * inFront;
    };
    return {{"whole_nose", "head01", Single, {0, 0.002f, 0.0760f}, whole},
            {"nose_nosewing",
             "whole_nose",
             Paired,
             {r * 1.15f, tipY - 0.0015f, 0.0840f},
             EllipsoidFalloff({r * 1.5f, tipY - 0.002f, 0.0845f}, {0.0095f, 0.0105f, 0.014f}, 0.95f, 0.25f)},
            {"nose_tip",
             "whole_nose",
             Single,
             {0, tipY, 0.0915f},
             EllipsoidFalloff({0, tipY, 0.0970f}, {0.0125f, 0.0120f, 0.016f}, 0.95f, 0.3f)},
            {"nose_under",
             "whole_nose",
             Single,
             {0, tipY - 0.0065f, 0.0860f},
             EllipsoidFalloff({0, tipY - 0.0080f, 0.0880f}, {0.0090f, 0.0070f, 0.014f}, 0.9f)},
            {"nose",
             "whole_nose",
             Single,
             {0, tipY * 0.55f, 0.0835f},
             EllipsoidFalloff({0, tipY * 0.52f, 0.0900f}, {0.0120f, 0.0140f, 0.020f}, 0.95f, 0.2f)},
            {"nose_bridge",
             "whole_nose",
             Single,
             {0, 0.002f, 0.0745f},
             EllipsoidFalloff({0, 0.000f, 0.0810f}, {0.0130f, 0.0140f, 0.020f}, 0.95f, 0.2f)}};
}

/// Returns the FaceBone::share (the influence) of a bone on a lip: 0 at the line between the lips, and
/// highest at the outline of the lip. `lip` is 1 for the upper lip and -1 for the lower one. `isInMiddle`:
/// whether it is the bone in the middle of the lip, not one at its sides.
std::function<float(Vector3)> LipShare(const HeadShape& shape, float lip, bool isInMiddle) {
    return [=](Vector3 p) {
        const float w = shape.mouthWidth;
        const float across = (isInMiddle ? std::fabs(p.x) : p.x) / w;  // 1 at the corner of the mouth
        // Distances from the line between the lips, as multiples of HeadShape::lips.
        const float height = (p.y - MouthLine(shape, std::clamp(p.x, -w, w))) * lip / shape.lips;
        const float outline = lip > 0 ? 1.35f : 1.65f;

        const float atOutline =
            SmoothStep(0.15f, outline * 0.8f, height) * (1 - SmoothStep(outline, outline + 1.4f, height));
        const float atBone = isInMiddle
                                 ? 1 - SmoothStep(0.10f, 0.85f, across)
                                 : SmoothStep(0.10f, 0.85f, across) * (1 - SmoothStep(0.80f, 1.20f, across));
        // The inside of the mouth, a few millimetres behind the surface of the lips, stays still.
        const float surfaceZ = 0.0790f - 0.0125f * across * across;
        return 0.95f * atOutline * atBone * SmoothStep(0.006f, 0.002f, surfaceZ - p.z);
    };
}

std::vector<FaceBone> MouthBones(const HeadShape& shape) {
    const float w = shape.mouthWidth, lips = shape.lips;
    // The FaceBone::share (the influence) of "whole_mouth", which is 1 on the lips and fades out around them.
    const auto whole = [=](Vector3 p) {
        // Distance from the middle of the mouth, sideways and vertically: about 1 at the edge of the lips.
        const float sideways = std::max(std::fabs(p.x) - w * 0.6f, 0.0f) / (w * 0.55f);
        const float vertical =
            std::max(std::fabs(p.y - MouthLine(shape, std::clamp(p.x, -w, w))) - 0.003f, 0.0f) / 0.0060f;
        const float inFront = SmoothStep(0.02f, 0.04f, p.z);
        return (1 - SmoothStep(1, 3.2f, std::hypot(sideways, vertical))) * inFront;
    };

    // Each lip has a bone in its middle and one on each side.
    constexpr float Upper = 1, Lower = -1;
    constexpr bool InMiddle = true, AtSide = false;
    const Vector3 corner{w, MouthLine(shape, w), 0.0690f};
    return {{"whole_mouth", "head01", Single, {0, -shape.mouth, 0.0760f}, whole},
            {"mouth_corner", "whole_mouth", Paired, corner,
             EllipsoidFalloff(corner, {w * 0.8f, 0.014f, 0.03f}, 0.9f)},
            {"upperlip_mid",
             "whole_mouth",
             Single,
             {0, -shape.mouth + lips, 0.0795f},
             LipShare(shape, Upper, InMiddle)},
            {"lowerlip_mid",
             "whole_mouth",
             Single,
             {0, -shape.mouth - lips, 0.0782f},
             LipShare(shape, Lower, InMiddle)},
            {"upperlip_side",
             "whole_mouth",
             Paired,
             {w * 0.5f, -shape.mouth + lips, 0.0758f},
             LipShare(shape, Upper, AtSide)},
            {"lowerlip_side",
             "whole_mouth",
             Paired,
             {w * 0.5f, -shape.mouth - lips, 0.0752f},
             LipShare(shape, Lower, AtSide)}};
}

/// Returns the bones of the ears: "whole_ear" moves an ear, "ear_rota" turns its outer part, and "eartip"
/// moves its upper end.
std::vector<FaceBone> EarBones() {
    const auto whole = [](Vector3 p) {
        return SmoothStep(0.074f, 0.084f, p.x) *
               (1 - SmoothStep(0.036f, 0.046f, Distance(p, {0.090f, -0.010f, -0.008f})));
    };
    return {{"whole_ear", "head01", Paired, {0.0800f, -0.012f, 0.000f}, whole},
            {"ear_rota",
             "whole_ear",
             Paired,
             {0.0810f, -0.010f, 0.006f},
             [](Vector3 p) { return SmoothStep(0.078f, 0.088f, p.x); }},
            {"eartip", "ear_rota", Paired, {0.0920f, 0.012f, -0.010f}, [](Vector3 p) {
                 return SmoothStep(-0.004f, 0.018f, p.y);
             }}};
}

/// Returns the bones of forehead, cheeks and jaw. Each influences a wide, soft area.
std::vector<FaceBone> ContourBones(const HeadShape& shape) {
    const float chin = -shape.chin, jaw = shape.jawWidth;
    const auto area = [](const char* name, bool pair, Vector3 joint, Vector3 radii, float most) {
        return FaceBone{name, "head01", pair, joint, EllipsoidFalloff(joint, radii, most, /*core=*/0.1f)};
    };
    return {
        area("chin", Single, {0, chin + 0.0125f, 0.0640f}, {0.026f, 0.026f, 0.034f}, 0.95f),
        area("lower_jaw", Paired, {jaw - 0.002f, chin + 0.0140f, 0.0440f}, {0.026f, 0.028f, 0.034f}, 0.9f),
        area("jaw", Paired, {jaw + 0.018f, chin + 0.0320f, 0.0180f}, {0.030f, 0.032f, 0.032f}, 0.9f),
        area("lower_cheek", Paired, {0.045f, -0.054f, 0.0460f}, {0.026f, 0.024f, 0.032f}, 0.85f),
        area("jawline", Paired, {0.064f, -0.040f, 0.0060f}, {0.030f, 0.034f, 0.036f}, 0.85f),
        area("upper_cheek", Paired, {0.046f, -0.038f, 0.0600f}, {0.024f, 0.020f, 0.032f}, 0.85f),
        area("cheek_bone", Paired, {0.060f, -0.020f, 0.0500f}, {0.026f, 0.024f, 0.036f}, 0.85f),
        area("lower_forehead", Single, {0, 0.0300f, 0.0780f}, {0.040f, 0.026f, 0.034f}, 0.85f),
        area("forehead", Single, {0, 0.0620f, 0.0680f}, {0.056f, 0.036f, 0.044f}, 0.85f)};
}

}  // namespace

/// Returns all bones of the face, parents first.
std::vector<FaceBone> FaceBones(const HeadShape& shape) {
    const auto all = [](Vector3) { return 1.0f; };
    const auto none = [](Vector3) { return 0.0f; };  // "head_tip" only marks the top of the head
    std::vector<FaceBone> bones{{"head01", "head", Single, {0, -0.040f, -0.010f}, all},
                                {"head_tip", "head01", Single, {0, 0.124f, -0.020f}, none}};
    for (const auto& part : {BrowBones(shape), NoseBones(shape), EyeBones(shape), MouthBones(shape),
                             EarBones(), ContourBones(shape)})
        bones.insert(bones.end(), part.begin(), part.end());
    return bones;
}

}  // namespace content
