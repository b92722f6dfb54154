#include "content/generators/figure/HeadShape.h"

#include <algorithm>
#include <cmath>

namespace content {

HeadShape FemaleHead() { return {}; }

/// Returns the measures of a man's head. Those that aren't set here are the same as a woman's.
HeadShape MaleHead() {
    HeadShape shape;
    shape.eye.x = 0.0370f;
    shape.eyeInner = 0.69f;
    shape.eyeOuter = 0.89f;
    shape.eyeUp = 0.43f;
    shape.eyeDown = 0.41f;
    shape.eyeSlant = 0.06f;
    shape.jawWidth = 0.031f;
    shape.chin = 0.104f;
    shape.chinWidth = 0.013f;
    shape.cheek = 0.024f;
    shape.noseLength = 0.037f;
    shape.noseRadius = 0.0084f;
    shape.noseBulge = 0.0030f;
    shape.mouth = 0.0685f;
    shape.mouthWidth = 0.0245f;
    shape.lips = 0.0042f;
    shape.red = 0.45f;
    shape.brow = 0.003f;
    shape.lashes = 0.45f;
    shape.blush = 0.3f;
    shape.neck = 0.042f;
    return shape;
}

EyeAngles ToEyeAngles(const HeadShape& shape, Vector3 position) {
    const Vector3 p = MirrorToRight(position) - shape.eye;
    return {std::atan2(p.x, p.z), std::atan2(p.y, std::hypot(p.x, p.z)), p.Length()};
}

Vector3 FromEyeAngles(const HeadShape& shape, EyeAngles angles) {
    const float level = std::cos(angles.up) * angles.distance;
    return shape.eye + Vector3{std::sin(angles.aside) * level, std::sin(angles.up) * angles.distance,
                               std::cos(angles.aside) * level};
}

namespace {

/// Returns how high the edge of an eyelid arches at the angle `aside`: 1 in the middle, 0 at the corners.
float LidArch(const HeadShape& shape, float aside) {
    const float t = aside / (aside > 0 ? shape.eyeOuter : shape.eyeInner);
    return std::pow(std::max(1 - t * t, 0.0f), 0.75f);
}

}  // namespace

float UpperLid(const HeadShape& shape, float aside) {
    return shape.eyeSlant * aside + shape.eyeUp * LidArch(shape, aside);
}

float LowerLid(const HeadShape& shape, float aside) {
    return shape.eyeSlant * aside - shape.eyeDown * LidArch(shape, aside);
}

float MouthLine(const HeadShape& shape, float x) {
    // Raise the corners of the mouth slightly, so that the face looks friendly at rest.
    const float t = x / shape.mouthWidth;
    return -shape.mouth + 0.0056f * t * t;
}

namespace {

/// Returns the right ear. HeadField() mirrors it.
Field Ear() {
    const Quaternion turned = Quaternion::Euler({0, -22, 8});
    const Vector3 position{0.0900f, -0.010f, -0.008f};
    const Field shell = Ellipsoid(position, {0.0085f, 0.029f, 0.0185f}, turned);
    const Field bowl =
        Ellipsoid(position + turned * Vector3{0.0075f, 0.002f, 0.003f}, {0.0065f, 0.019f, 0.0105f}, turned);
    // The small flap in front of the ear canal.
    const Field flap = Ball(position + turned * Vector3{0.003f, -0.006f, 0.013f}, 0.005f);
    return SmoothUnion(0.004f, {SmoothDifference(0.004f, shell, bowl), flap});
}

/// Returns the ridge of the nose with its right wing. HeadField() mirrors it.
Field Nose(const HeadShape& shape) {
    const float length = shape.noseLength, r = shape.noseRadius;
    const Field bridge = Tube({{{0, 0.004f, 0.0755f}, r * 0.50f},
                               {{0, -length * 0.55f, 0.0840f + shape.noseBulge * 0.8f}, r * 0.58f},
                               {{0, -length, 0.0910f + shape.noseBulge}, r * 1.04f}},
                              0.012f);
    const Field wing = Ball({r * 1.15f, -length - 0.0015f, 0.0840f}, r * 0.66f);
    return SmoothUnion(0.010f, {bridge, wing});
}

/// Returns the right half of both lips.
Field Lips(const HeadShape& shape) {
    const float width = shape.mouthWidth, thickness = shape.lips;
    // Returns a point of a lip with the lip's radius there. `across` is a share of `width`. `up`, the height
    // above the line between the lips, and `radius` are multiples of `thickness`.
    const auto bead = [&](float across, float up, float z, float radius) {
        return Bead{{width * across, MouthLine(shape, width * across) + up * thickness, z},
                    radius * thickness};
    };
    const Field upper = Tube({bead(0.95f, 0.2f, 0.0660f, 0.4f), bead(0.5f, 0.75f, 0.0758f, 0.85f),
                              bead(0.16f, 0.95f, 0.0795f, 0.9f), bead(0, 0.75f, 0.0798f, 0.8f)},
                             0.008f);
    const Field lower = Tube({bead(0.9f, -0.3f, 0.0665f, 0.4f), bead(0.45f, -1.05f, 0.0752f, 0.95f),
                              bead(0, -1.15f, 0.0782f, 1.05f)},
                             0.008f);
    return SmoothUnion(0.0015f, {upper, lower});
}

}  // namespace

/// Returns the solid of the whole head. Its parts are those of the right half, which Symmetric() mirrors.
Field HeadField(const HeadShape& shape) {
    const Field skull = Ellipsoid({0, 0.034f, -0.020f}, {0.0860f, 0.0900f, 0.0980f});
    const Field face = Ellipsoid({0, -0.014f, 0.012f}, {0.0715f, 0.0800f, 0.0710f});
    const Field jaw = Tube({{{0.049f, -0.032f, -0.004f}, 0.023f},
                            {{shape.jawWidth + 0.010f, -0.062f, 0.012f}, 0.023f},
                            {{shape.jawWidth, -shape.chin + 0.024f, 0.030f}, 0.021f},
                            {{shape.chinWidth, -shape.chin + 0.0155f, 0.0555f}, 0.0155f},
                            {{0, -shape.chin + 0.0155f, 0.0575f}, 0.0155f}},
                           0.03f);
    const Field cheek = Ball({0.0400f, -0.030f, 0.0465f}, shape.cheek);
    const Field brow =
        Capsule({0.014f, 0.026f, 0.064f + shape.brow}, {0.050f, 0.026f, 0.048f + shape.brow}, 0.016f, 0.014f);
    const Field neck = Tube({{{0, -0.050f, -0.026f}, shape.neck * 1.02f},
                             {{0, -0.130f, -0.030f}, shape.neck * 0.95f},
                             {{0, -0.200f, -0.040f}, shape.neck * 1.05f}},
                            0.02f);
    // Blend large parts softly, and small ones less, so that they keep their shape.
    const Field mass = SmoothUnion(0.045f, {skull, face, jaw, cheek, brow});
    const Field closedLids = Ball(shape.eye, shape.eyeRadius + 0.0010f);
    const Field head = SmoothUnion(0.009f, {SmoothUnion(0.055f, {mass, neck}), closedLids});
    return Symmetric(SmoothUnion(0.008f, {SmoothUnion(0.022f, {head, Nose(shape)}), Lips(shape), Ear()}));
}

}  // namespace content
