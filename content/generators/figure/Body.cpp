#include "content/generators/figure/Body.h"

namespace content {

namespace {

/// Returns a woman's torso. Its parts are those of the right half, which Symmetric() mirrors.
Field FemaleTorso(const BodyMeasures& b) {
    const Field chest = Ellipsoid({0, b.chest + 0.098f, -0.008f}, {0.116f, 0.120f, 0.080f});
    const Field bust = Ellipsoid({0.050f, b.chest + 0.085f, 0.046f}, {0.050f, 0.050f, 0.046f});
    const Field waist = Ellipsoid({0, b.spine + 0.060f, -0.004f}, {0.092f, 0.110f, 0.070f});
    const Field hips = Ellipsoid({0, b.hips - 0.004f, -0.010f}, {0.136f, 0.105f, 0.090f});
    const Field seat = Ball({0.052f, b.hips - 0.040f, -0.052f}, 0.064f);
    const Field shoulders = Capsule({0, b.shoulder.y + 0.006f, -0.016f},
                                    b.shoulder + Vector3{-0.012f, -0.004f, 0}, 0.052f, 0.040f);
    return Symmetric(SmoothUnion(0.070f, {chest, waist, hips, bust, seat, shoulders}), /*softness=*/0.01f);
}

/// Returns a man's torso. Its parts are those of the right half, which Symmetric() mirrors.
Field MaleTorso(const BodyMeasures& b) {
    const Field chest = Ellipsoid({0, b.chest + 0.105f, -0.006f}, {0.148f, 0.135f, 0.094f});
    const Field breast = Ellipsoid({0.062f, b.chest + 0.120f, 0.040f}, {0.066f, 0.056f, 0.042f});
    const Field waist = Ellipsoid({0, b.spine + 0.060f, -0.002f}, {0.118f, 0.130f, 0.084f});
    const Field hips = Ellipsoid({0, b.hips, -0.008f}, {0.132f, 0.110f, 0.092f});
    const Field seat = Ball({0.052f, b.hips - 0.036f, -0.046f}, 0.064f);
    const Field shoulders = Capsule({0, b.shoulder.y + 0.022f, -0.018f},
                                    b.shoulder + Vector3{-0.016f, -0.016f, 0}, 0.062f, 0.046f);
    return Symmetric(SmoothUnion(0.070f, {chest, waist, hips, breast, seat, shoulders}), /*softness=*/0.01f);
}

}  // namespace

/// Returns the undressed body without head and hands.
BodyField MakeBodyField(const BodyMeasures& b) {
    // How thick arms and legs are compared with a woman's.
    const float arm = b.male ? 1.22f : 1.0f, leg = b.male ? 1.08f : 1.0f;
    const Vector3 elbow = b.Elbow(), wrist = b.Wrist();

    // Start men's arms a little lower, so that the shoulders slope. Otherwise, clothes look as if they hung
    // on a hanger.
    const Vector3 start = b.shoulder - Vector3{0, b.male ? 0.012f : 0, 0};
    // Arms and legs are tubes. Each line has a point on the tube's axis, and the radius there.
    const Field arms = Symmetric(SmoothTube({{start, (b.male ? 0.038f : 0.041f) * arm},
                                             {Lerp(b.shoulder, elbow, 0.45f), 0.037f * arm},
                                             {elbow, 0.030f * arm},
                                             {Lerp(elbow, wrist, 0.28f), 0.0315f * arm},
                                             {wrist, 0.0200f * arm}}),
                                 /*softness=*/0);
    const Field legs =
        Symmetric(SmoothTube({{b.leg + Vector3{0.002f, -0.03f, 0.004f}, 0.079f * leg},
                              {Lerp(b.leg, b.knee, 0.55f), 0.064f * leg},
                              {b.knee, 0.048f * leg},
                              {Lerp(b.knee, b.ankle, 0.30f) + Vector3{0, 0, -0.010f}, 0.050f * leg},
                              {b.ankle + Vector3{0, 0.02f, 0}, 0.031f * leg}}),
                  /*softness=*/0.006f);
    const float neckRadius = b.head.neck * b.headScale;
    const Field neck = Capsule({0, b.neck - 0.04f, -0.020f}, b.FromHead({0, -0.08f, -0.026f}),
                               neckRadius * 1.06f, neckRadius);
    return {b.male ? MaleTorso(b) : FemaleTorso(b), arms, legs, neck};
}

/// Returns the right hand with its wrist.
Field HandField(const BodyMeasures& measures) {
    // `x` points to the fingertips, `y` to the back of the hand, and `z` to the thumb.
    const auto at = [&](float x, float y, float z) { return FromHand(measures, {x, y, z}); };
    const float scale = measures.hand;

    // Three rods from the wrist towards the index, middle and little finger.
    const Field palm = SmoothUnion(
        0.022f * scale,
        {Capsule(at(0.024f, 0, 0.013f), at(0.076f, 0.001f, 0.023f), 0.0145f * scale, 0.0118f * scale),
         Capsule(at(0.024f, 0, 0.000f), at(0.080f, 0.002f, 0.006f), 0.0150f * scale, 0.0122f * scale),
         Capsule(at(0.022f, -0.001f, -0.012f), at(0.070f, -0.002f, -0.020f), 0.0140f * scale,
                 0.0110f * scale)});
    const Field wrist = Capsule(at(-0.050f, 0, 0), at(0.016f, 0, 0), 0.0125f * (measures.male ? 1.2f : 1.0f),
                                0.0175f * scale);
    std::vector<Field> fingers;
    for (const Finger& finger : Fingers(measures)) {
        const float radius = finger.radius;
        fingers.push_back(SmoothTube({{finger.joints[0], radius * 1.08f},
                                      {finger.joints[1], radius},
                                      {finger.joints[2], radius * 0.93f},
                                      {finger.joints[3], radius * 0.78f}}));
    }

    // Blend the fingers with the palm, but hardly with each other.
    return [=](Vector3 p) {
        float toFingers = fingers[0](p);
        for (size_t i = 1; i < fingers.size(); ++i)
            toFingers = SoftMinimum(toFingers, fingers[i](p), 0.0025f);
        const float toPalm = SoftMinimum(palm(p), wrist(p), 0.03f);
        return SoftMinimum(toPalm, toFingers, 0.012f);
    };
}

}  // namespace content
