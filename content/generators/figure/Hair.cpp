#include "content/generators/figure/Hair.h"

#include <algorithm>
#include <cmath>

#include "content/generators/figure/Locks.h"
#include "content/generators/shape/Cut.h"
#include "content/generators/shape/Noise.h"
#include "content/generators/shape/Polygonise.h"
#include "content/generators/shape/Simplify.h"

namespace content {

namespace {

/// Returns a number between -`by` and `by`, always the same one for the same `number`. It makes hair look
/// less regular.
float Jitter(int number, float by) { return (Random(static_cast<uint32_t>(number) + 900) * 2 - 1) * by; }

/// Locks that hang side by side down the sides and the back of the head. All angles are in degrees.
struct HangingLocks {
    int count;
    float face;         // angle from the nose to the first lock on each side
    float tips;         // angle of the tips above the horizontal
    float width, lift;  // as in HairLock
    float ends = 0.024f;
};

/// Adds hanging locks. Each begins on the far side of the crown, so that together they cover it.
void AddHangingLocks(std::vector<HairLock>& locks, const HangingLocks& row) {
    for (int i = 0; i < row.count; ++i) {
        const float round = row.face + (360 - 2 * row.face) * static_cast<float>(i) / (row.count - 1);
        const Bearing farSide{round + 180 + Jitter(i, 8), 82};
        const Bearing tip{round + Jitter(i + 40, 1.5f), row.tips + Jitter(i + 80, 3)};
        locks.push_back({.from = farSide,
                         .to = tip,
                         .width = row.width,
                         .lift = row.lift,
                         .bow = 0,
                         .thick = 0.0050f,
                         .root = 0.25f,
                         .ends = row.ends});
    }
}

/// A row of locks over the forehead. All angles are in degrees.
struct Fringe {
    int count;
    float side;    // angle from the nose to the last lock on each side
    float middle;  // angle of the middle tip above the horizontal; the outermost ones are 8 degrees lower
    float width;   // as in HairLock
};

/// Adds a fringe. Its locks are close together, so that the forehead shows only between their tips. From
/// afar, larger gaps would look like specks.
void AddFringe(std::vector<HairLock>& locks, const Fringe& fringe) {
    for (int i = 0; i < fringe.count; ++i) {
        const float round = -fringe.side + 2 * fringe.side * static_cast<float>(i) / (fringe.count - 1);
        const float tip = fringe.middle - 8 * std::fabs(round) / fringe.side + Jitter(i + 7, 2);
        locks.push_back({.from = {round * 1.15f, 80},
                         .to = {round, tip},
                         .width = fringe.width,
                         .lift = 0.001f,
                         .ends = 0.011f});
    }
}

/// Locks that are combed from the hairline to a knot.
struct CombedLocks {
    int count;
    Bearing knot;
    float spread;  // degrees around the knot over which the tips are spread
    float width;   // as in HairLock
    int half = 0;  // -1 for the left half of the head only, 1 for the right half, 0 for both
};

void AddCombedLocks(std::vector<HairLock>& locks, const CombedLocks& combed) {
    for (int i = 0; i < combed.count; ++i) {
        const float round = 360.0f * static_cast<float>(i) / static_cast<float>(combed.count);
        const float turn = round * engine::DegreesToRadians;
        const bool isOnOtherHalf = combed.half * std::sin(turn) < -0.05f;
        if (isOnOtherHalf) continue;

        // The hairline is highest above the forehead and lowest at the neck.
        const float front = std::cos(turn);
        const float hairline = front > 0 ? 2 + 35 * front : 2 - 34 * SmoothStep(0, 0.35f, -front);
        const Bearing tip{combed.knot.round + combed.spread * std::sin(turn),
                          combed.knot.up + combed.spread * front};
        locks.push_back({.from = {round, hairline},
                         .to = tip,
                         .width = combed.width,
                         .lift = 0,
                         .bow = 0,
                         .thick = 0.0010f,
                         .root = 0.60f,
                         .ends = 0.012f});
    }

    // Add more locks behind the ears, where the hairline is steep.
    for (const int ear : {-1, 1}) {
        const bool isOnOtherHalf = ear * combed.half < 0;
        if (isOnOtherHalf) continue;
        for (const Bearing root : {Bearing{97, -8}, Bearing{106, -18}}) {
            locks.push_back({.from = {ear * root.round, root.up},
                             .to = combed.knot,
                             .width = combed.width,
                             .lift = 0,
                             .bow = 0,
                             .thick = 0.0010f,
                             .root = 0.2f,
                             .ends = 0.012f});
        }
    }
}

/// The cap: a layer of hair below the locks, which closes the gaps between them. See HairCap() for `face`,
/// `low`, `triangles` and `skin`.
struct CapShape {
    Field face;
    float low;
    size_t triangles;
    float deeper = 0;  // metres by which the cap is lowered, except at the crown
    Field skin = {};
};

/// CapShape::deeper for hair that is combed back. If the cap weren't lower than the locks, patches of it
/// would show.
constexpr float Combed = 0.003f;

/// Returns the complete hair: the locks, which lie on the solid `shape`, and the cap.
Surface MakeHair(const Field& shape, const std::vector<HairLock>& locks, const CapShape& cap) {
    const Field volume = SmoothUnion(0.004f, {shape, ForeheadLayer(0.0042f)});
    const Field lowered = [=, deeper = cap.deeper](Vector3 p) {
        return volume(p) + deeper * SmoothStep(0.10f, 0.05f, p.y);
    };
    return MakeLocks(volume, locks)
        .Append(HairCap(cap.deeper > 0 ? lowered : volume, cap.face, cap.low, cap.triangles, cap.skin));
}

/// Returns the mesh of a solid piece of hair, such as a bun or a ponytail.
Surface SolidHair(const Field& shape, Box box, size_t triangles) {
    Surface surface = Polygonise(shape, box, 0.005f);
    Simplify(surface, {.triangles = triangles});
    SnapTo(shape, surface, 0.004f);
    return surface.Paint([](Vector3 p, Vector3 normal) {
        const float value = 0.74f + 0.12f * normal.y + 0.06f * Noise(p * 70);
        return Colour{value, value, value, 1};
    });
}

/// The HairLock::lift of short hair. It is negative, so that the tips of the locks end below the hair around
/// them. Otherwise, the tips would form a visible row of points.
constexpr float Shorn = -0.006f;

// --- Women

/// Makes chin-length hair with a fringe.
Surface BobCut() {
    const Field volume =
        SmoothUnion(0.05f, {Scalp(0.014f), Ellipsoid({0, -0.030f, -0.024f}, {0.1060f, 0.0900f, 0.0960f})});
    std::vector<HairLock> locks;
    AddHangingLocks(
        locks, {.count = 23, .face = 57, .tips = -48, .width = 0.0165f, .lift = -0.002f, .ends = 0.010f});
    AddFringe(locks, {.count = 9, .side = 50, .middle = 8.5f, .width = 0.0185f});
    return MakeHair(volume, locks, {.face = FaceWindow(0.070f, 0.080f), .low = -0.075f, .triangles = 420});
}

/// Makes long, smooth hair that falls over the back, parted at the side.
Surface LongHair() {
    const Field back = Ellipsoid({0, -0.090f, -0.058f}, {0.1000f, 0.1500f, 0.0500f});
    const Field volume = SmoothUnion(
        0.06f, {Scalp(0.013f), Ellipsoid({0, -0.020f, -0.030f}, {0.1040f, 0.0900f, 0.0880f}), back});
    std::vector<HairLock> locks;
    AddHangingLocks(locks,
                    {.count = 21, .face = 72, .tips = -64, .width = 0.0175f, .lift = 0.002f, .ends = 0.014f});

    // Add the hair in front, which is swept to both sides of the parting.
    for (int i = 0; i < 5; ++i) {
        const float t = i / 4.0f;
        locks.push_back({.from = {24, 72 - 16 * t},
                         .to = {-74 + 4 * t, -20 - 26 * t},
                         .width = 0.0150f,
                         .lift = 0.002f,
                         .bow = -12 + 6 * t});
        locks.push_back({.from = {26, 72 - 14 * t},
                         .to = {72 - 2 * t, -22 - 28 * t},
                         .width = 0.0145f,
                         .lift = 0.002f,
                         .bow = 6});
    }
    return MakeHair(volume, locks, {.face = FaceWindow(0.072f, 0.082f), .low = -0.200f, .triangles = 480});
}

/// Makes hair that is combed back into a ponytail.
Surface Ponytail() {
    const Field volume = Scalp(0.008f);
    std::vector<HairLock> locks;
    AddCombedLocks(locks, {.count = 24, .knot = {180, 26}, .spread = 8, .width = 0.0165f});
    for (const float side : {-1.0f, 1.0f})
        locks.push_back({.from = {side * 34, 44},
                         .to = {side * 72, -16},
                         .width = 0.0060f,
                         .lift = 0.004f,
                         .bow = side * 6});

    // Let the ponytail touch the head below the edge of hats, too. Otherwise, it would look detached while a
    // hat covers its upper end.
    const Field tail = SmoothTube({{{0, 0.066f, -0.104f}, 0.020f},
                                   {{0, 0.074f, -0.134f}, 0.026f},
                                   {{0, 0.034f, -0.154f}, 0.036f},
                                   {{0, -0.036f, -0.148f}, 0.040f},
                                   {{0, -0.112f, -0.140f}, 0.031f},
                                   {{0, -0.180f, -0.134f}, 0.012f}});
    const Field combed = Emboss(tail, [](Vector3 p) {
        return 0.0040f * std::sin(std::atan2(p.x, p.z + 0.145f) * 7 + p.y * 14) *
               SmoothStep(-0.16f, -0.09f, p.y);
    });
    return MakeHair(volume, locks,
                    {.face = FaceWindow(0.074f, 0.080f),
                     .low = -0.052f,
                     .triangles = 380,
                     .deeper = Combed,
                     .skin = HeadField({})})
        .Append(SolidHair(combed, {{-0.08f, -0.21f, -0.24f}, {0.08f, 0.13f, -0.07f}}, 420));
}

/// Makes short hair with the fringe swept to one side.
Surface PixieCut() {
    const Field volume =
        SmoothUnion(0.03f, {Scalp(0.009f), Ellipsoid({0, 0.070f, -0.016f}, {0.082f, 0.064f, 0.088f})});
    std::vector<HairLock> locks;
    AddHangingLocks(locks, {.count = 21, .face = 66, .tips = -14, .width = 0.0165f, .lift = Shorn});
    for (int i = 0; i < 7; ++i) {
        const float t = static_cast<float>(i) / 6;
        locks.push_back({.from = {34 - 4 * t, 78 - 12 * t},
                         .to = {-62 + 74 * t, 12 + 14 * t},
                         .width = 0.0135f,
                         .lift = 0.003f,
                         .bow = 8,
                         .thick = 0.0060f});
        if (i < 4)
            locks.push_back({.from = {40, 76 - 10 * t},
                             .to = {70 - 10 * t, 4 - 10 * t},
                             .width = 0.0130f,
                             .lift = 0.003f,
                             .bow = -6});
    }
    return MakeHair(
        volume, locks,
        {.face = FaceWindow(0.074f, 0.080f), .low = -0.050f, .triangles = 400, .skin = HeadField({})});
}

/// Makes shoulder-length hair in soft waves, parted in the middle.
Surface WavyHair() {
    const Field smooth =
        SmoothUnion(0.06f, {Scalp(0.016f), Ellipsoid({0, -0.040f, -0.034f}, {0.1120f, 0.1080f, 0.0900f})});
    const Field volume = Emboss(smooth, [](Vector3 p) {
        return 0.0040f * std::sin(p.y * 95 + 2.2f * std::atan2(p.x, p.z)) * SmoothStep(0.06f, 0, p.y);
    });
    std::vector<HairLock> locks;
    AddHangingLocks(locks,
                    {.count = 19, .face = 70, .tips = -55, .width = 0.0195f, .lift = 0.001f, .ends = 0.012f});
    for (int i = 0; i < 4; ++i) {
        const float t = static_cast<float>(i) / 3;
        for (const float side : {-1.0f, 1.0f})
            locks.push_back({.from = {side * 7, 74 - 14 * t},
                             .to = {side * (60 + 6 * t), -22 - 22 * t},
                             .width = 0.0160f,
                             .lift = 0.004f,
                             .bow = side * (9 - 4 * t),
                             .thick = 0.0060f});
    }
    return MakeHair(volume, locks,
                    {.face = FaceWindow(0.072f, 0.080f), .low = -0.100f, .triangles = 440, .deeper = 0.005f});
}

/// Makes a bun high on the back of the head. Some hair hangs loosely in front of the ears.
Surface Bun() {
    const Field volume = Scalp(0.008f);
    std::vector<HairLock> locks;
    AddCombedLocks(locks, {.count = 24, .knot = {180, 58}, .spread = 8, .width = 0.0165f});
    for (const float side : {-1.0f, 1.0f})
        locks.push_back({.from = {side * 40, 42},
                         .to = {side * 66, -28},
                         .width = 0.0055f,
                         .lift = 0.005f,
                         .bow = side * 7});
    const Vector3 middle{0, 0.143f, -0.078f};
    const Field roll =
        Emboss(Ellipsoid(middle, {0.047f, 0.040f, 0.045f}, Quaternion::Euler({-35, 0, 0})), [=](Vector3 p) {
            const Vector3 q = p - middle;
            return 0.0008f * std::sin(std::atan2(q.x, q.z) * 3 + q.y * 110);
        });
    return MakeHair(volume, locks,
                    {.face = FaceWindow(0.074f, 0.080f),
                     .low = -0.052f,
                     .triangles = 380,
                     .deeper = Combed,
                     .skin = HeadField({})})
        .Append(SolidHair(roll, {middle - Vector3::One() * 0.065f, middle + Vector3::One() * 0.065f}, 280));
}

/// Makes two buns, one on each side of the top of the head, and a fringe.
Surface TwoBuns() {
    const Field volume = Scalp(0.009f);
    std::vector<HairLock> locks;
    Surface buns;
    for (const int side : {-1, 1}) {
        AddCombedLocks(
            locks, {.count = 18, .knot = {side * 118.0f, 56}, .spread = 7, .width = 0.0165f, .half = side});
        const Vector3 middle{side * 0.062f, 0.132f, -0.046f};
        buns.Append(SolidHair(Ball(middle, 0.036f),
                              {middle - Vector3::One() * 0.05f, middle + Vector3::One() * 0.05f}, 220));
        locks.push_back({.from = {side * 46.0f, 40},
                         .to = {side * 66.0f, -30},
                         .width = 0.0075f,
                         .lift = 0.004f,
                         .bow = side * 5.0f});
        // Add locks from the parting at the back of the head to the bun.
        for (int i = 0; i < 6; ++i)
            locks.push_back({.from = {180 - side * 2.0f, -24 + 19.0f * i},
                             .to = {side * 122.0f, 52},
                             .width = 0.0160f,
                             .lift = 0,
                             .bow = 0,
                             .thick = 0.0045f,
                             .root = 0.4f,
                             .ends = 0.008f});
    }

    // Remove locks that begin below the fringe: they would poke through it and look like specks.
    std::erase_if(locks,
                  [](const HairLock& lock) { return std::fabs(lock.from.round) < 45 && lock.from.up > 15; });
    AddFringe(locks, {.count = 11, .side = 47, .middle = 6.0f, .width = 0.0185f});
    return MakeHair(volume, locks,
                    {.face = FaceWindow(0.074f, 0.080f),
                     .low = -0.052f,
                     .triangles = 360,
                     .deeper = Combed,
                     .skin = HeadField({})})
        .Append(buns);
}

// --- Men

/// Makes short hair that is swept up and to the side from the forehead. It is close to the head at the
/// temples.
Surface Quiff() {
    const Field volume =
        SmoothUnion(0.03f, {Scalp(0.006f), Ellipsoid({0.006f, 0.092f, 0.016f}, {0.064f, 0.046f, 0.074f})});
    std::vector<HairLock> locks;
    for (int row = 0; row < 3; ++row) {
        for (int i = 0; i < 8; ++i) {
            const float round = -58 + 16.5f * i, up = 30 + 17 * row + 6 * std::cos(round * 0.03f);
            locks.push_back({.from = {round, up + 3},
                             .to = {round * 0.8f + 44 + 8 * row, up + 34 - 5 * row},
                             .width = 0.0135f,
                             .lift = 0.004f,
                             .bow = 8,
                             .thick = 0.0065f,
                             .root = 0.55f,
                             .ends = 0.012f});
        }
    }
    AddHangingLocks(locks, {.count = 17, .face = 82, .tips = -4, .width = 0.0165f, .lift = Shorn});
    return MakeHair(volume, locks,
                    {.face = FaceWindow(0.080f, 0.078f),
                     .low = -0.045f,
                     .triangles = 400,
                     .skin = HeadField(MaleHead())});
}

/// Makes short hair with a rough top that falls forward.
Surface CroppedHair() {
    const Field volume =
        SmoothUnion(0.03f, {Scalp(0.005f), Ellipsoid({0, 0.082f, 0.004f}, {0.070f, 0.050f, 0.080f})});
    std::vector<HairLock> locks;
    for (int row = 0; row < 5; ++row) {
        const int count = row < 3 ? 7 + row % 2 : 9;
        for (int i = 0; i < count; ++i) {
            const float across = (i + 0.5f) / count * 2 - 1, round = across * (42 + 12 * row);
            const float up = 86 - 13 * row;
            locks.push_back(
                {.from = {round * 1.2f + Jitter(row * 9 + i, 6), up},
                 .to = {round + Jitter(row * 9 + i + 50, 9), std::max(up - 30, 20.0f) + Jitter(i + row, 4)},
                 .width = 0.0145f,
                 .lift = 0.002f,
                 .bow = Jitter(i, 6),
                 .thick = 0.0060f,
                 .ends = 0.013f});
        }
    }
    AddHangingLocks(locks, {.count = 15, .face = 84, .tips = 6, .width = 0.0155f, .lift = Shorn});
    return MakeHair(volume, locks,
                    {.face = FaceWindow(0.074f, 0.077f),
                     .low = -0.045f,
                     .triangles = 400,
                     .skin = HeadField(MaleHead())});
}

/// Makes hair that is cut down to a few millimetres.
Surface BuzzCut() {
    const Field volume = Scalp(0.0045f);
    Surface hair = HairCap(volume, FaceWindow(0.080f, 0.077f), -0.048f, 900, HeadField(MaleHead()));

    // Vary the normals a little, so that the hair doesn't shine like a ball.
    Dice dice(900);
    for (Vector3& normal : hair.normals) normal = Unit(normal + dice.Direction() * 0.12f);
    return hair;
}

/// Makes short hair that is parted at the side and combed over the head.
Surface SideParting() {
    const Field volume =
        SmoothUnion(0.03f, {Scalp(0.007f), Ellipsoid({-0.008f, 0.084f, 0.000f}, {0.072f, 0.050f, 0.082f})});
    std::vector<HairLock> locks;
    for (int i = 0; i < 11; ++i) {
        const float t = static_cast<float>(i) / 10;
        // These locks begin at the parting, which runs from the forehead to the crown.
        locks.push_back({.from = {40 + 54 * t, 38 + 36 * t},
                         .to = {-48 - 52 * t, 40 - 20 * t},
                         .width = 0.0145f,
                         .lift = 0.004f,
                         .bow = 10 - 10 * t,
                         .thick = 0.0030f,
                         .root = 0.25f});
        if (i % 2 == 0)
            locks.push_back({.from = {48 + 50 * t, 48 + 22 * t},
                             .to = {74 + 30 * t, 14 - 8 * t},
                             .width = 0.0140f,
                             .lift = 0.001f,
                             .bow = 0});
    }
    AddHangingLocks(locks, {.count = 17, .face = 84, .tips = -8, .width = 0.0165f, .lift = Shorn});
    return MakeHair(volume, locks,
                    {.face = FaceWindow(0.080f, 0.078f),
                     .low = -0.048f,
                     .triangles = 400,
                     .skin = HeadField(MaleHead())});
}

/// Makes hair that is combed back from the forehead and reaches down to the collar.
Surface SweptHair() {
    const Field volume =
        SmoothUnion(0.04f, {Scalp(0.010f), Ellipsoid({0, 0.010f, -0.050f}, {0.086f, 0.088f, 0.080f})});
    std::vector<HairLock> locks;
    for (int i = 0; i < 15; ++i) {
        const float across = static_cast<float>(i) / 7 - 1, round = across * 92, back = std::fabs(across);
        locks.push_back({.from = {round, 46 - 36 * back * back},
                         .to = {180 - across * 74, -34 + 14 * (1 - back)},
                         .width = 0.0185f,
                         .lift = 0.002f,
                         .bow = 0,
                         .thick = 0.0030f,
                         .root = 0.12f});
    }
    AddHangingLocks(locks,
                    {.count = 13, .face = 108, .tips = -42, .width = 0.0180f, .lift = 0, .ends = 0.010f});
    return MakeHair(volume, locks, {.face = FaceWindow(0.080f, 0.078f), .low = -0.062f, .triangles = 420});
}

/// Makes hair that falls to both sides of the forehead from a middle parting.
Surface CurtainHair() {
    const Field volume =
        SmoothUnion(0.03f, {Scalp(0.011f), Ellipsoid({0, 0.070f, 0.000f}, {0.084f, 0.062f, 0.086f})});
    std::vector<HairLock> locks;
    for (int i = 0; i < 6; ++i) {
        const float t = static_cast<float>(i) / 5;
        for (const float side : {-1.0f, 1.0f})
            locks.push_back({.from = {side * 4, 52 + 28 * t},
                             .to = {side * (40 + 38 * t), 14 - 10 * t + Jitter(i, 2)},
                             .width = 0.0145f,
                             .lift = 0.005f,
                             .bow = side * (14 - 8 * t),
                             .thick = 0.0065f,
                             .root = 0.45f,
                             .ends = 0.028f - 0.018f * t});
    }
    AddHangingLocks(locks, {.count = 17, .face = 84, .tips = -10, .width = 0.0165f, .lift = Shorn});
    return MakeHair(volume, locks,
                    {.face = FaceWindow(0.078f, 0.078f),
                     .low = -0.052f,
                     .triangles = 400,
                     .skin = HeadField(MaleHead())});
}

/// Makes hair that is tied up at the crown and short at the sides.
Surface TopKnot() {
    const Field volume = Scalp(0.007f);
    std::vector<HairLock> locks;
    AddCombedLocks(locks, {.count = 22, .knot = {180, 62}, .spread = 8, .width = 0.0165f});
    const Vector3 middle{0, 0.138f, -0.068f};
    const Field roll = Ellipsoid(middle, {0.029f, 0.028f, 0.029f});
    return MakeHair(volume, locks,
                    {.face = FaceWindow(0.080f, 0.078f),
                     .low = -0.048f,
                     .triangles = 380,
                     .deeper = Combed,
                     .skin = HeadField(MaleHead())})
        .Append(SolidHair(roll, {middle - Vector3::One() * 0.045f, middle + Vector3::One() * 0.045f}, 220));
}

/// Returns a solid of many balls, which are spread evenly over the head. `size`, `low` and `count` are those
/// of CurlyHair().
Field Curls(float size, float low, int count) {
    std::vector<Field> balls{Scalp(size * 0.35f)};
    for (int i = 0; i < count; ++i) {
        // Place the balls along a spiral from the top of the head to the bottom. Turning by the golden angle
        // from each to the next spreads them evenly.
        constexpr float GoldenAngle = 2.3999632f;
        const float height = 1 - 2 * (i + 0.5f) / static_cast<float>(count);  // from 1 to -1
        const float turn = i * GoldenAngle;
        const float level = std::sqrt(1 - height * height);
        const Vector3 way{std::sin(turn) * level, height, std::cos(turn) * level};
        const Vector3 position = Vector3{0, 0.034f, -0.020f} +
                                 way * (Vector3{0.086f, 0.090f, 0.098f} + Vector3::One() * (size * 0.5f));

        const bool isOnFace = position.z > 0.01f && position.y < 0.078f - 0.30f * std::fabs(position.x);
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
/// ones, in metres.
Surface CurlyHair(float size, float low, int count) {
    const Field volume = Scalp(size * 0.55f);
    const Field curls = SmoothDifference(0.006f, Curls(size, low, count), FaceWindow(0.072f, 0.078f));
    Surface hair = Polygonise(curls, {{-0.15f, -0.16f, -0.17f}, {0.15f, 0.18f, 0.14f}}, 0.0048f);
    Simplify(hair, {.triangles = 1450});
    SnapTo(curls, hair, 0.003f);

    // Blend the normals of the curls with those of the whole hair. Otherwise, curls that face the light would
    // look like bright patches.
    for (size_t i = 0; i < hair.VertexCount(); ++i)
        hair.normals[i] = Unit(Lerp(hair.normals[i], NormalAt(volume, hair.positions[i]), 0.6f));

    // Darken the gaps between the curls.
    return hair.Paint([&](Vector3 p, Vector3) {
        const float out = SmoothStep(-0.004f, size * 0.5f, volume(p));
        const float value = 0.55f + 0.36f * out;
        return Colour{value, value, value, 0.5f + 0.5f * out};
    });
}

/// Makes short curls, with shorn hair below them at the sides and at the neck.
Surface ShortCurls() {
    const Surface cap =
        HairCap(Scalp(0.005f), FaceWindow(0.072f, 0.078f), -0.045f, 400, HeadField(MaleHead()));

    // Keep only the lower part of the cap. Above it, the curls cover the head.
    const auto heightAboveEdge = [](Vector3 p) { return p.y + 0.020f; };
    const Surface lowerPart = Cut(cap, heightAboveEdge).first;
    return CurlyHair(0.021f, -0.014f, 130).Append(lowerPart);
}

Surface FullCurls() { return CurlyHair(0.029f, -0.060f, 120); }

}  // namespace

const std::vector<HairStyle>& FemaleHair() {
    static const std::vector<HairStyle> styles{
        {"bob", BobCut},     {"long", LongHair},  {"ponytail", Ponytail}, {"curls", FullCurls},
        {"pixie", PixieCut}, {"waves", WavyHair}, {"bun", Bun},           {"two_buns", TwoBuns}};
    return styles;
}

const std::vector<HairStyle>& MaleHair() {
    static const std::vector<HairStyle> styles{
        {"quiff", Quiff},     {"crop", CroppedHair},         {"curls", ShortCurls},     {"buzz", BuzzCut},
        {"swept", SweptHair}, {"side_parting", SideParting}, {"curtains", CurtainHair}, {"bun", TopKnot}};
    return styles;
}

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
