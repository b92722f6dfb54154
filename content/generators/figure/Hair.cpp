#include "content/generators/figure/Hair.h"

#include <algorithm>
#include <cmath>

#include "content/generators/figure/HairParts.h"
#include "content/generators/shape/Cut.h"
#include "content/generators/shape/Noise.h"
#include "content/generators/shape/Polygonise.h"
#include "content/generators/shape/Simplify.h"

namespace content {

namespace {

// --- Women

/// Makes chin-length hair with a fringe.
Surface BobCut() {
    const Field hairVolume =
        SmoothUnion(0.05f, {Scalp(0.014f), Ellipsoid({0, -0.030f, -0.024f}, {0.1060f, 0.0900f, 0.0960f})});
    std::vector<HairLock> locks;
    AddHangingLocks(locks, {.count = 23,
                            .fromNose = 57,
                            .tipAngle = -48,
                            .width = 0.0165f,
                            .tipLift = -0.002f,
                            .tipLength = 0.010f});
    AddFringe(locks, {.count = 9, .halfAngle = 50, .tipAngle = 8.5f, .width = 0.0185f});
    return MakeHair(hairVolume, locks,
                    {.faceOpening = FaceWindow(0.070f, 0.080f), .lowerEdge = -0.075f, .triangles = 420});
}

/// Makes long, smooth hair that falls over the back, parted at the side.
Surface LongHair() {
    const Field back = Ellipsoid({0, -0.090f, -0.058f}, {0.1000f, 0.1500f, 0.0500f});
    const Field hairVolume = SmoothUnion(
        0.06f, {Scalp(0.013f), Ellipsoid({0, -0.020f, -0.030f}, {0.1040f, 0.0900f, 0.0880f}), back});
    std::vector<HairLock> locks;
    AddHangingLocks(locks, {.count = 21,
                            .fromNose = 72,
                            .tipAngle = -64,
                            .width = 0.0175f,
                            .tipLift = 0.002f,
                            .tipLength = 0.014f});

    // The hair in front begins at the parting, about 25 degrees to the right of the nose (x > 0), and falls
    // to both sides.
    for (int i = 0; i < 5; ++i) {
        const float t = i / 4.0f;  // from the crown (0) to the forehead (1)
        locks.push_back({.from = {.round = 24, .up = 72 - 16 * t},
                         .to = {.round = -74 + 4 * t, .up = -20 - 26 * t},
                         .width = 0.0150f,
                         .tipLift = 0.002f,
                         .bend = -12 + 6 * t});
        locks.push_back({.from = {.round = 26, .up = 72 - 14 * t},
                         .to = {.round = 72 - 2 * t, .up = -22 - 28 * t},
                         .width = 0.0145f,
                         .tipLift = 0.002f,
                         .bend = 6});
    }
    return MakeHair(hairVolume, locks,
                    {.faceOpening = FaceWindow(0.072f, 0.082f), .lowerEdge = -0.200f, .triangles = 480});
}

/// Makes hair that is combed back into a ponytail.
Surface Ponytail() {
    const Field hairVolume = Scalp(0.008f);
    std::vector<HairLock> locks;
    AddCombedLocks(locks, {.count = 24, .knot = {.round = 180, .up = 26}, .spread = 8, .width = 0.0165f});
    // A thin, loose lock at each temple.
    for (const float side : {-1.0f, 1.0f})
        locks.push_back({.from = {.round = side * 34, .up = 44},
                         .to = {.round = side * 72, .up = -16},
                         .width = 0.0060f,
                         .tipLift = 0.004f,
                         .bend = side * 6});

    // Hats hide the upper end of the ponytail. Let it also touch the head further down, or it would look
    // detached below a hat.
    const Field tail = SmoothTube({{{0, 0.066f, -0.104f}, 0.020f},
                                   {{0, 0.074f, -0.134f}, 0.026f},
                                   {{0, 0.034f, -0.154f}, 0.036f},
                                   {{0, -0.036f, -0.148f}, 0.040f},
                                   {{0, -0.112f, -0.140f}, 0.031f},
                                   {{0, -0.180f, -0.134f}, 0.012f}});
    // Grooves along the ponytail look like strands.
    const Field tailWithStrands = Emboss(tail, [](Vector3 p) {
        return 0.0040f * std::sin(std::atan2(p.x, p.z + 0.145f) * 7 + p.y * 14) *
               SmoothStep(-0.16f, -0.09f, p.y);
    });
    return MakeHair(hairVolume, locks,
                    {.faceOpening = FaceWindow(0.074f, 0.080f),
                     .lowerEdge = -0.052f,
                     .triangles = 380,
                     .belowLocks = BelowCombedLocks,
                     .fadeToSkin = HeadField(HeadShape{})})
        .Append(SolidHair(tailWithStrands, {{-0.08f, -0.21f, -0.24f}, {0.08f, 0.13f, -0.07f}}, 420));
}

/// Makes short hair with the fringe swept to one side.
Surface PixieCut() {
    const Field hairVolume =
        SmoothUnion(0.03f, {Scalp(0.009f), Ellipsoid({0, 0.070f, -0.016f}, {0.082f, 0.064f, 0.088f})});
    std::vector<HairLock> locks;
    AddHangingLocks(locks, {.count = 21, .fromNose = 66, .tipAngle = -14, .width = 0.0165f, .tipLift = Sunk});
    // Most of the fringe is swept to the left (x < 0), a few locks to the right.
    for (int i = 0; i < 7; ++i) {
        const float t = static_cast<float>(i) / 6;
        locks.push_back({.from = {.round = 34 - 4 * t, .up = 78 - 12 * t},
                         .to = {.round = -62 + 74 * t, .up = 12 + 14 * t},
                         .width = 0.0135f,
                         .tipLift = 0.003f,
                         .bend = 8,
                         .thick = 0.0060f});
        if (i < 4)
            locks.push_back({.from = {.round = 40, .up = 76 - 10 * t},
                             .to = {.round = 70 - 10 * t, .up = 4 - 10 * t},
                             .width = 0.0130f,
                             .tipLift = 0.003f,
                             .bend = -6});
    }
    return MakeHair(hairVolume, locks,
                    {.faceOpening = FaceWindow(0.074f, 0.080f),
                     .lowerEdge = -0.050f,
                     .triangles = 400,
                     .fadeToSkin = HeadField(HeadShape{})});
}

/// Makes shoulder-length hair in soft waves, parted in the middle.
Surface WavyHair() {
    const Field withoutWaves =
        SmoothUnion(0.06f, {Scalp(0.016f), Ellipsoid({0, -0.040f, -0.034f}, {0.1120f, 0.1080f, 0.0900f})});
    // Waves of 4 mm, one below the other. The top of the head stays smooth.
    const Field hairVolume = Emboss(withoutWaves, [](Vector3 p) {
        return 0.0040f * std::sin(p.y * 95 + 2.2f * std::atan2(p.x, p.z)) * SmoothStep(0.06f, 0, p.y);
    });
    std::vector<HairLock> locks;
    AddHangingLocks(locks, {.count = 19,
                            .fromNose = 70,
                            .tipAngle = -55,
                            .width = 0.0195f,
                            .tipLift = 0.001f,
                            .tipLength = 0.012f});
    // The locks on both sides of the parting, from the crown to the forehead.
    for (int i = 0; i < 4; ++i) {
        const float t = static_cast<float>(i) / 3;
        for (const float side : {-1.0f, 1.0f})
            locks.push_back({.from = {.round = side * 7, .up = 74 - 14 * t},
                             .to = {.round = side * (60 + 6 * t), .up = -22 - 22 * t},
                             .width = 0.0160f,
                             .tipLift = 0.004f,
                             .bend = side * (9 - 4 * t),
                             .thick = 0.0060f});
    }
    return MakeHair(hairVolume, locks,
                    {.faceOpening = FaceWindow(0.072f, 0.080f),
                     .lowerEdge = -0.100f,
                     .triangles = 440,
                     .belowLocks = 0.005f});
}

/// Makes a bun high on the back of the head. Some hair hangs loosely in front of the ears.
Surface Bun() {
    const Field hairVolume = Scalp(0.008f);
    std::vector<HairLock> locks;
    AddCombedLocks(locks, {.count = 24, .knot = {.round = 180, .up = 58}, .spread = 8, .width = 0.0165f});
    // The loose hair in front of the ears.
    for (const float side : {-1.0f, 1.0f})
        locks.push_back({.from = {.round = side * 40, .up = 42},
                         .to = {.round = side * 66, .up = -28},
                         .width = 0.0055f,
                         .tipLift = 0.005f,
                         .bend = side * 7});
    const Vector3 middle{0, 0.143f, -0.078f};
    // The bun has spiral grooves, like rolled-up hair.
    const Field bun =
        Emboss(Ellipsoid(middle, {0.047f, 0.040f, 0.045f}, Quaternion::Euler({-35, 0, 0})), [=](Vector3 p) {
            const Vector3 fromMiddle = p - middle;
            return 0.0008f * std::sin(std::atan2(fromMiddle.x, fromMiddle.z) * 3 + fromMiddle.y * 110);
        });
    return MakeHair(hairVolume, locks,
                    {.faceOpening = FaceWindow(0.074f, 0.080f),
                     .lowerEdge = -0.052f,
                     .triangles = 380,
                     .belowLocks = BelowCombedLocks,
                     .fadeToSkin = HeadField(HeadShape{})})
        .Append(SolidHair(bun, {middle - Vector3::One() * 0.065f, middle + Vector3::One() * 0.065f}, 280));
}

/// Makes two buns, one on each side of the top of the head, and a fringe.
Surface TwoBuns() {
    const Field hairVolume = Scalp(0.009f);
    std::vector<HairLock> locks;
    Surface buns;
    for (const int side : {-1, 1}) {
        AddCombedLocks(locks, {.count = 18,
                               .knot = {.round = side * 118.0f, .up = 56},
                               .spread = 7,
                               .width = 0.0165f,
                               .onlySide = side});
        const Vector3 middle{side * 0.062f, 0.132f, -0.046f};
        buns.Append(SolidHair(Ball(middle, 0.036f),
                              {middle - Vector3::One() * 0.05f, middle + Vector3::One() * 0.05f}, 220));
        // A thin lock hangs beside the face.
        locks.push_back({.from = {.round = side * 46.0f, .up = 40},
                         .to = {.round = side * 66.0f, .up = -30},
                         .width = 0.0075f,
                         .tipLift = 0.004f,
                         .bend = side * 5.0f});
        // These locks run from the parting at the back of the head to the bun.
        for (int i = 0; i < 6; ++i)
            locks.push_back({.from = {.round = 180 - side * 2.0f, .up = -24 + 19.0f * i},
                             .to = {.round = side * 122.0f, .up = 52},
                             .width = 0.0160f,
                             .tipLift = 0,
                             .bend = 0,
                             .thick = 0.0045f,
                             .root = 0.4f,
                             .ends = 0.008f});
    }

    // Remove the locks whose roots the fringe covers: they would poke through it and look like specks.
    const auto isUnderFringe = [](const HairLock& lock) {
        return std::fabs(lock.from.round) < 45 && lock.from.up > 15;
    };
    std::erase_if(locks, isUnderFringe);
    AddFringe(locks, {.count = 11, .halfAngle = 47, .tipAngle = 6.0f, .width = 0.0185f});
    return MakeHair(hairVolume, locks,
                    {.faceOpening = FaceWindow(0.074f, 0.080f),
                     .lowerEdge = -0.052f,
                     .triangles = 360,
                     .belowLocks = BelowCombedLocks,
                     .fadeToSkin = HeadField(HeadShape{})})
        .Append(buns);
}

// --- Men

/// Makes short hair that is swept up and to the side from the forehead. It is close to the head at the
/// temples.
Surface Quiff() {
    const Field hairVolume =
        SmoothUnion(0.03f, {Scalp(0.006f), Ellipsoid({0.006f, 0.092f, 0.016f}, {0.064f, 0.046f, 0.074f})});
    std::vector<HairLock> locks;
    // Three rows over the forehead, each further up, whose tips are swept to the right (x > 0).
    for (int row = 0; row < 3; ++row) {
        for (int i = 0; i < 8; ++i) {
            const float round = -58 + 16.5f * i, up = 30 + 17 * row + 6 * std::cos(round * 0.03f);
            locks.push_back({.from = {.round = round, .up = up + 3},
                             .to = {.round = round * 0.8f + 44 + 8 * row, .up = up + 34 - 5 * row},
                             .width = 0.0135f,
                             .tipLift = 0.004f,
                             .bend = 8,
                             .thick = 0.0065f,
                             .root = 0.55f,
                             .ends = 0.012f});
        }
    }
    AddHangingLocks(locks, {.count = 17, .fromNose = 82, .tipAngle = -4, .width = 0.0165f, .tipLift = Sunk});
    return MakeHair(hairVolume, locks,
                    {.faceOpening = FaceWindow(0.080f, 0.078f),
                     .lowerEdge = -0.045f,
                     .triangles = 400,
                     .fadeToSkin = HeadField(MaleHead())});
}

/// Makes short hair with a rough top that falls forward.
Surface CroppedHair() {
    const Field hairVolume =
        SmoothUnion(0.03f, {Scalp(0.005f), Ellipsoid({0, 0.082f, 0.004f}, {0.070f, 0.050f, 0.080f})});
    std::vector<HairLock> locks;
    // Five rows from the crown to the forehead. Each lock points forward.
    for (int row = 0; row < 5; ++row) {
        const int count = row < 3 ? 7 + row % 2 : 9;
        for (int i = 0; i < count; ++i) {
            const float across = (i + 0.5f) / count * 2 - 1, round = across * (42 + 12 * row);
            const float up = 86 - 13 * row;
            locks.push_back({.from = {.round = round * 1.2f + Jitter(row * 9 + i, 6), .up = up},
                             .to = {.round = round + Jitter(row * 9 + i + 50, 9),
                                    .up = std::max(up - 30, 20.0f) + Jitter(i + row, 4)},
                             .width = 0.0145f,
                             .tipLift = 0.002f,
                             .bend = Jitter(i, 6),
                             .thick = 0.0060f,
                             .ends = 0.013f});
        }
    }
    AddHangingLocks(locks, {.count = 15, .fromNose = 84, .tipAngle = 6, .width = 0.0155f, .tipLift = Sunk});
    return MakeHair(hairVolume, locks,
                    {.faceOpening = FaceWindow(0.074f, 0.077f),
                     .lowerEdge = -0.045f,
                     .triangles = 400,
                     .fadeToSkin = HeadField(MaleHead())});
}

/// Makes hair that is cut down to a few millimetres.
Surface BuzzCut() {
    const Field hairVolume = Scalp(0.0045f);
    Surface hair = HairCap(hairVolume, FaceWindow(0.080f, 0.077f), -0.048f, 900, HeadField(MaleHead()));

    // Vary the normals a little, so that the hair doesn't shine like a ball.
    Dice dice(900);
    for (Vector3& normal : hair.normals) normal = Unit(normal + dice.Direction() * 0.12f);
    return hair;
}

/// Makes short hair that is parted at the side and combed over the head.
Surface SideParting() {
    const Field hairVolume =
        SmoothUnion(0.03f, {Scalp(0.007f), Ellipsoid({-0.008f, 0.084f, 0.000f}, {0.072f, 0.050f, 0.082f})});
    std::vector<HairLock> locks;
    // These locks begin at the parting. Most are combed over the head to the left (x < 0), the others down to
    // the right ear.
    for (int i = 0; i < 11; ++i) {
        const float t = static_cast<float>(i) / 10;  // along the parting, from the forehead to the crown
        locks.push_back({.from = {.round = 40 + 54 * t, .up = 38 + 36 * t},
                         .to = {.round = -48 - 52 * t, .up = 40 - 20 * t},
                         .width = 0.0145f,
                         .tipLift = 0.004f,
                         .bend = 10 - 10 * t,
                         .thick = 0.0030f,
                         .root = 0.25f});
        if (i % 2 == 0)
            locks.push_back({.from = {.round = 48 + 50 * t, .up = 48 + 22 * t},
                             .to = {.round = 74 + 30 * t, .up = 14 - 8 * t},
                             .width = 0.0140f,
                             .tipLift = 0.001f,
                             .bend = 0});
    }
    AddHangingLocks(locks, {.count = 17, .fromNose = 84, .tipAngle = -8, .width = 0.0165f, .tipLift = Sunk});
    return MakeHair(hairVolume, locks,
                    {.faceOpening = FaceWindow(0.080f, 0.078f),
                     .lowerEdge = -0.048f,
                     .triangles = 400,
                     .fadeToSkin = HeadField(MaleHead())});
}

/// Makes hair that is combed back from the forehead and reaches down to the collar.
Surface SweptHair() {
    const Field hairVolume =
        SmoothUnion(0.04f, {Scalp(0.010f), Ellipsoid({0, 0.010f, -0.050f}, {0.086f, 0.088f, 0.080f})});
    std::vector<HairLock> locks;
    // These locks run from the hairline over the head to the collar.
    for (int i = 0; i < 15; ++i) {
        const float across = static_cast<float>(i) / 7 - 1;  // from the left ear (-1) to the right one (1)
        const float towardsEar = std::fabs(across);
        locks.push_back({.from = {.round = across * 92, .up = 46 - 36 * towardsEar * towardsEar},
                         .to = {.round = 180 - across * 74, .up = -34 + 14 * (1 - towardsEar)},
                         .width = 0.0185f,
                         .tipLift = 0.002f,
                         .bend = 0,
                         .thick = 0.0030f,
                         .root = 0.12f});
    }
    AddHangingLocks(
        locks,
        {.count = 13, .fromNose = 108, .tipAngle = -42, .width = 0.0180f, .tipLift = 0, .tipLength = 0.010f});
    return MakeHair(hairVolume, locks,
                    {.faceOpening = FaceWindow(0.080f, 0.078f), .lowerEdge = -0.062f, .triangles = 420});
}

/// Makes hair that falls to both sides of the forehead from a middle parting.
Surface CurtainHair() {
    const Field hairVolume =
        SmoothUnion(0.03f, {Scalp(0.011f), Ellipsoid({0, 0.070f, 0.000f}, {0.084f, 0.062f, 0.086f})});
    std::vector<HairLock> locks;
    // The locks on both sides of the parting, from the forehead to the crown.
    for (int i = 0; i < 6; ++i) {
        const float t = static_cast<float>(i) / 5;
        for (const float side : {-1.0f, 1.0f})
            locks.push_back({.from = {.round = side * 4, .up = 52 + 28 * t},
                             .to = {.round = side * (40 + 38 * t), .up = 14 - 10 * t + Jitter(i, 2)},
                             .width = 0.0145f,
                             .tipLift = 0.005f,
                             .bend = side * (14 - 8 * t),
                             .thick = 0.0065f,
                             .root = 0.45f,
                             .ends = 0.028f - 0.018f * t});
    }
    AddHangingLocks(locks, {.count = 17, .fromNose = 84, .tipAngle = -10, .width = 0.0165f, .tipLift = Sunk});
    return MakeHair(hairVolume, locks,
                    {.faceOpening = FaceWindow(0.078f, 0.078f),
                     .lowerEdge = -0.052f,
                     .triangles = 400,
                     .fadeToSkin = HeadField(MaleHead())});
}

/// Makes hair that is tied up at the crown and short at the sides.
Surface TopKnot() {
    const Field hairVolume = Scalp(0.007f);
    std::vector<HairLock> locks;
    AddCombedLocks(locks, {.count = 22, .knot = {.round = 180, .up = 62}, .spread = 8, .width = 0.0165f});
    const Vector3 middle{0, 0.138f, -0.068f};
    const Field bun = Ellipsoid(middle, {0.029f, 0.028f, 0.029f});
    return MakeHair(hairVolume, locks,
                    {.faceOpening = FaceWindow(0.080f, 0.078f),
                     .lowerEdge = -0.048f,
                     .triangles = 380,
                     .belowLocks = BelowCombedLocks,
                     .fadeToSkin = HeadField(MaleHead())})
        .Append(SolidHair(bun, {middle - Vector3::One() * 0.045f, middle + Vector3::One() * 0.045f}, 220));
}

/// Returns the solid of curly hair: many balls, which are spread evenly over the head but leave the face
/// free. `size`, `low` and `count` are those of CurlyHair().
Field Curls(float size, float low, int count) {
    std::vector<Field> balls{Scalp(size * 0.35f)};
    for (int i = 0; i < count; ++i) {
        // Place the balls along a spiral from the top of the head to the bottom. Turning by the golden angle
        // from each to the next spreads them evenly.
        constexpr float GoldenAngle = 2.3999632f;
        const float height = 1 - 2 * (i + 0.5f) / static_cast<float>(count);  // from 1 to -1
        const float turn = i * GoldenAngle;
        const float level = std::sqrt(1 - height * height);
        const Vector3 direction{std::sin(turn) * level, height, std::cos(turn) * level};
        const Vector3 position = Vector3{0, 0.034f, -0.020f} + direction * (Vector3{0.086f, 0.090f, 0.098f} +
                                                                            Vector3::One() * (size * 0.5f));

        const bool isOnFace = position.z > 0.01f && position.y < 0.078f - 0.30f * std::fabs(position.x);
        // The lower edge of the hair rises from the ears to the face.
        const bool isTooLow = position.y < low + 0.5f * std::max(position.z, 0.0f);
        if (isOnFace || isTooLow) continue;

        const Vector3 jitter{Jitter(i, 0.004f), Jitter(i + 300, 0.004f), Jitter(i + 600, 0.004f)};
        balls.push_back(Ball(position + jitter, size * (0.62f + 0.22f * Random(static_cast<uint32_t>(i)))));
    }

    // If the curls are long, cover the ears with hair, too. Otherwise, the ears would show between the curls.
    if (low < -0.05f) {
        for (const float side : {-1.0f, 1.0f})
            balls.push_back(Ellipsoid({side * 0.096f, -0.014f, -0.006f}, {0.022f, 0.042f, 0.030f}));
    }
    return SmoothUnion(0.55f * size, std::move(balls));
}

/// Makes a head full of curls. `size` is roughly the radius of a curl and `low` the height of the lowest
/// ones, in metres. `count`: number of curls, including those that would cover the face and are left out.
Surface CurlyHair(float size, float low, int count) {
    const Field withoutCurls = Scalp(size * 0.55f);
    const Field curls = SmoothDifference(0.006f, Curls(size, low, count), FaceWindow(0.072f, 0.078f));
    Surface hair = Polygonise(curls, {{-0.15f, -0.16f, -0.17f}, {0.15f, 0.18f, 0.14f}}, 0.0048f);
    Simplify(hair, {.triangles = 1450});
    SnapTo(curls, hair, 0.003f);

    // Blend the normals of the curls with those of the whole hair. Otherwise, curls that face the light would
    // look like bright patches.
    for (size_t i = 0; i < hair.VertexCount(); ++i)
        hair.normals[i] = Unit(Lerp(hair.normals[i], NormalAt(withoutCurls, hair.positions[i]), 0.6f));

    // Darken the gaps between the curls.
    return hair.Paint([&](Vector3 p, Vector3) {
        const float exposed = SmoothStep(-0.004f, size * 0.5f, withoutCurls(p));  // 0 deep in a gap
        const float brightness = 0.55f + 0.36f * exposed;
        return Colour{brightness, brightness, brightness, 0.5f + 0.5f * exposed};
    });
}

/// Makes short curls, with shorn hair below them at the sides and at the neck.
Surface ShortCurls() {
    const Surface cap =
        HairCap(Scalp(0.005f), FaceWindow(0.072f, 0.078f), -0.045f, 400, HeadField(MaleHead()));

    // Keep only the lower part of the cap. Above it, the curls cover the head.
    const auto heightAboveEdge = [](Vector3 p) { return p.y + 0.020f; };
    const Surface lowerPart = Cut(cap, heightAboveEdge).first;
    return CurlyHair(/*size=*/0.021f, /*low=*/-0.014f, /*count=*/130).Append(lowerPart);
}

/// Makes long curls that cover the ears.
Surface FullCurls() { return CurlyHair(/*size=*/0.029f, /*low=*/-0.060f, /*count=*/120); }

}  // namespace

/// Returns the hair styles of women. The items in Wardrobe.cpp refer to them by these names.
const std::vector<HairStyle>& FemaleHair() {
    static const std::vector<HairStyle> styles{
        {"bob", BobCut},     {"long", LongHair},  {"ponytail", Ponytail}, {"curls", FullCurls},
        {"pixie", PixieCut}, {"waves", WavyHair}, {"bun", Bun},           {"two_buns", TwoBuns}};
    return styles;
}

/// Returns the hair styles of men. The items in Wardrobe.cpp refer to them by these names.
const std::vector<HairStyle>& MaleHair() {
    static const std::vector<HairStyle> styles{
        {"quiff", Quiff},     {"crop", CroppedHair},         {"curls", ShortCurls},     {"buzz", BuzzCut},
        {"swept", SweptHair}, {"side_parting", SideParting}, {"curtains", CurtainHair}, {"bun", TopKnot}};
    return styles;
}

/// Sets the bone weights of hair, which moves with the head. Hair that lies on the back stays there.
void BindHair(Surface& hair, const Skeleton& skeleton, const BodyMeasures& measures) {
    const auto head = static_cast<uint16_t>(skeleton.Find("head01"));
    const auto chest = static_cast<uint16_t>(skeleton.Find("chest"));
    hair.weights.clear();
    for (const Vector3& position : hair.positions) {
        const float heightInHead = (position.y - measures.headMiddle.y) / measures.headScale;
        // The lower the hair hangs, the more it lies on the back and moves with the chest.
        const float chestWeight = 0.9f * SmoothStep(-0.100f, -0.230f, heightInHead);
        hair.weights.push_back({{head, chest}, {1 - chestWeight, chestWeight, 0, 0}});
    }
}

}  // namespace content
