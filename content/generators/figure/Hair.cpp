#include "content/generators/figure/Hair.h"

#include <algorithm>
#include <cmath>

#include "content/generators/figure/Locks.h"
#include "content/generators/shape/Noise.h"
#include "content/generators/shape/Polygonise.h"
#include "content/generators/shape/Simplify.h"

namespace content {

namespace {

float Shake(int number, float by) { return (Random(static_cast<uint32_t>(number) + 900) * 2 - 1) * by; }

/// Locks side by side down the sides and the back. They begin behind the crown, so that it closes over them.
void Hang(std::vector<Lock>& locks, int count, float face, float to, float width, float lift) {
    for (int i = 0; i < count; ++i) {
        const float round = face + (360 - 2 * face) * static_cast<float>(i) / (count - 1);
        const Bearing root{round + 180 + Shake(i, 8), 82},
            tip{round + Shake(i + 40, 3), to + Shake(i + 80, 4)};
        locks.push_back({root, tip, width, lift, 0, 0.0050f, 0.25f});
    }
}

void Fringe(std::vector<Lock>& locks, int count, float wide, float lowest, float width) {
    for (int i = 0; i < count; ++i) {
        const float round = -wide + 2 * wide * static_cast<float>(i) / (count - 1);
        locks.push_back({{round * 1.15f, 80},
                         {round, lowest - 8 * std::fabs(round) / wide + Shake(i + 7, 2)},
                         width,
                         0.001f});
    }
}

// --- Women

/// Chin-long, with a fringe.
Surface Bob() {
    const Field volume =
        Join(0.05f, {Scalp(0.014f), Egg({0, -0.030f, -0.024f}, {0.1060f, 0.0900f, 0.0960f})});
    std::vector<Lock> locks;
    Hang(locks, 23, 57, -47, 0.0160f, -0.003f);
    Fringe(locks, 9, 50, 11, 0.0125f);
    return MakeLocks(volume, locks).Append(HairCap(volume, FaceWindow(0.070f, 0.080f), 500));
}

/// Long and smooth over the back, parted at the side.
Surface Long() {
    const Field back = Egg({0, -0.110f, -0.058f}, {0.1020f, 0.1700f, 0.0520f});
    const Field volume =
        Join(0.06f, {Scalp(0.013f), Egg({0, -0.020f, -0.030f}, {0.1040f, 0.0900f, 0.0880f}), back});
    std::vector<Lock> locks;
    Hang(locks, 21, 72, -66, 0.0175f, 0.002f);
    // The front is swept to both sides from the parting.
    for (int i = 0; i < 5; ++i) {
        const float t = i / 4.0f;
        locks.push_back({{24, 72 - 16 * t}, {-74 + 4 * t, -20 - 26 * t}, 0.0150f, 0.002f, -12 + 6 * t});
        locks.push_back({{26, 72 - 14 * t}, {72 - 2 * t, -22 - 28 * t}, 0.0145f, 0.002f, 6});
    }
    return MakeLocks(volume, locks).Append(HairCap(volume, FaceWindow(0.072f, 0.082f), 560));
}

/// Combed back into a tail that hangs from the back of the head.
Surface Ponytail() {
    const Field volume = Scalp(0.008f);
    std::vector<Lock> locks;
    for (int i = 0; i < 24; ++i) {
        const float round = 360.0f * i / 24, turn = round * engine::DegreesToRadians;
        const float edge = std::cos(turn) > 0 ? 4 + 32 * std::cos(turn) : -26 - 8 * std::cos(turn);
        locks.push_back({{round, edge},
                         {180 + 9 * std::sin(turn), 26 + 8 * std::cos(turn)},
                         0.0165f,
                         0,
                         0,
                         0.0050f,
                         0.8f});
    }
    for (const float side : {-1.0f, 1.0f})
        locks.push_back({{side * 34, 44}, {side * 72, -16}, 0.0065f, 0.004f, side * 6});
    Surface hair = MakeLocks(volume, locks);
    const Field tail = Strand({{{0, 0.070f, -0.122f}, 0.022f},
                               {{0, 0.066f, -0.158f}, 0.032f},
                               {{0, -0.010f, -0.176f}, 0.040f},
                               {{0, -0.100f, -0.158f}, 0.032f},
                               {{0, -0.180f, -0.140f}, 0.010f}});
    const Field combed = Emboss(
        tail, [](Vector3 p) { return 0.0035f * std::sin(std::atan2(p.x, p.z + 0.16f) * 9 + p.y * 14); });
    Surface hanging = Polygonise(combed, {{-0.08f, -0.21f, -0.24f}, {0.08f, 0.13f, -0.07f}}, 0.005f);
    Simplify(hanging, {.triangles = 500});
    SnapTo(combed, hanging, 0.004f);
    hanging.Paint([](Vector3 p, Vector3) {
        const float value = 0.74f + 0.16f * Bump(p.y - 0.02f, 0.07f);
        return Colour{value, value, value, 1};
    });
    return hair.Append(hanging).Append(HairCap(volume, FaceWindow(0.074f, 0.080f), 400));
}

// --- Men

/// Short, swept up and to the side from the forehead; close at the temples.
Surface Quiff() {
    const Field volume =
        Join(0.03f, {Scalp(0.006f), Egg({0.006f, 0.092f, 0.016f}, {0.064f, 0.046f, 0.074f})});
    std::vector<Lock> locks;
    for (int row = 0; row < 3; ++row) {
        for (int i = 0; i < 8; ++i) {
            const float round = -58 + 16.5f * i, up = 30 + 17 * row + 6 * std::cos(round * 0.03f);
            locks.push_back(
                {{round, up}, {round * 0.8f + 44 + 8 * row, up + 34 - 5 * row}, 0.0125f, 0.007f, 8, 0.0065f});
        }
    }
    Hang(locks, 17, 82, -4, 0.0150f, 0);
    return MakeLocks(volume, locks).Append(HairCap(volume, FaceWindow(0.080f, 0.078f), 450));
}

/// Cut short all over, with a rough top that falls forward.
Surface Crop() {
    const Field volume = Join(0.03f, {Scalp(0.005f), Egg({0, 0.082f, 0.004f}, {0.070f, 0.050f, 0.080f})});
    std::vector<Lock> locks;
    for (int row = 0; row < 5; ++row) {
        const int count = 7 + row % 2;
        for (int i = 0; i < count; ++i) {
            const float across = (i + 0.5f) / count * 2 - 1, round = across * (42 + 12 * row);
            const float up = 86 - 13 * row;
            locks.push_back(
                {{round * 1.2f + Shake(row * 9 + i, 6), up},
                 {round + Shake(row * 9 + i + 50, 9), std::max(up - 30, 20.0f) + Shake(i + row, 4)},
                 0.0115f,
                 0.005f,
                 Shake(i, 6),
                 0.0060f});
        }
    }
    Hang(locks, 15, 84, 2, 0.0155f, 0);
    return MakeLocks(volume, locks).Append(HairCap(volume, FaceWindow(0.082f, 0.077f), 450));
}

/// A head full of curls.
Surface Curls(float size, float low) {
    const Field volume = Scalp(size * 0.55f);
    std::vector<Field> balls{Scalp(size * 0.35f)};
    constexpr int Count = 190;
    for (int i = 0; i < Count; ++i) {
        const float height = 1 - 2 * (i + 0.5f) / Count, turn = i * 2.3999632f,
                    level = std::sqrt(1 - height * height);
        const Vector3 way{std::sin(turn) * level, height, std::cos(turn) * level};
        const Vector3 place = Vector3{0, 0.034f, -0.020f} +
                              way * (Vector3{0.086f, 0.090f, 0.098f} + Vector3::One() * (size * 0.5f));
        const bool face = place.z > 0.01f && place.y < 0.078f - 0.30f * std::fabs(place.x);
        if (face || place.y < low + 0.5f * std::max(place.z, 0.0f)) continue;
        balls.push_back(
            Ball(place + Vector3{Shake(i, 0.004f), Shake(i + 300, 0.004f), Shake(i + 600, 0.004f)},
                 size * (0.62f + 0.22f * Random(static_cast<uint32_t>(i)))));
    }
    const Field curls = Carve(0.006f, Join(0.004f, std::move(balls)), FaceWindow(0.072f, 0.078f));
    Surface hair = Polygonise(curls, {{-0.15f, -0.16f, -0.17f}, {0.15f, 0.18f, 0.14f}}, 0.0048f);
    Simplify(hair, {.triangles = 2300});
    SnapTo(curls, hair, 0.003f);
    return hair.Paint([&](Vector3 p, Vector3) {
        const float out = Step(-0.004f, size * 0.5f, volume(p)), value = 0.55f + 0.36f * out;
        return Colour{value, value, value, 0.5f + 0.5f * out};
    });
}
Surface ShortCurls() { return Curls(0.017f, -0.012f); }
Surface FullCurls() { return Curls(0.027f, -0.060f); }

}  // namespace

const std::vector<HairStyle>& FemaleHair() {
    static const std::vector<HairStyle> styles{
        {"bob", Bob}, {"long", Long}, {"ponytail", Ponytail}, {"curls", FullCurls}};
    return styles;
}

const std::vector<HairStyle>& MaleHair() {
    static const std::vector<HairStyle> styles{{"quiff", Quiff}, {"crop", Crop}, {"curls", ShortCurls}};
    return styles;
}

}  // namespace content
