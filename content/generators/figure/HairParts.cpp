#include "content/generators/figure/HairParts.h"

#include <cmath>

#include "content/generators/shape/Simplify.h"

namespace content {

/// Adds hanging locks. Each begins on the far side of the crown, so that together they cover it.
void AddHangingLocks(std::vector<HairLock>& locks, const HangingLocks& row) {
    for (int i = 0; i < row.count; ++i) {
        const float round = row.fromNose + (360 - 2 * row.fromNose) * static_cast<float>(i) / (row.count - 1);
        const Bearing farSide{.round = round + 180 + Jitter(i, 8), .up = 82};
        const Bearing tip{.round = round + Jitter(i + 40, 1.5f), .up = row.tipAngle + Jitter(i + 80, 3)};
        locks.push_back({.from = farSide,
                         .to = tip,
                         .width = row.width,
                         .tipLift = row.tipLift,
                         .bend = 0,
                         .thick = 0.0050f,
                         .root = 0.25f,
                         .ends = row.tipLength});
    }
}

/// Adds a fringe. Its locks are close together, so that the forehead shows only between their tips. From
/// afar, larger gaps would look like specks.
void AddFringe(std::vector<HairLock>& locks, const Fringe& fringe) {
    for (int i = 0; i < fringe.count; ++i) {
        const float round =
            -fringe.halfAngle + 2 * fringe.halfAngle * static_cast<float>(i) / (fringe.count - 1);
        const float tip = fringe.tipAngle - 8 * std::fabs(round) / fringe.halfAngle + Jitter(i + 7, 2);
        locks.push_back({.from = {.round = round * 1.15f, .up = 80},
                         .to = {.round = round, .up = tip},
                         .width = fringe.width,
                         .tipLift = 0.001f,
                         .ends = 0.011f});
    }
}

/// Adds locks that run from the hairline all around the head to the knot.
void AddCombedLocks(std::vector<HairLock>& locks, const CombedLocks& combed) {
    for (int i = 0; i < combed.count; ++i) {
        const float round = 360.0f * static_cast<float>(i) / static_cast<float>(combed.count);
        const float turn = round * engine::DegreesToRadians;
        // Locks in the middle, where the sine is about 0, belong to both sides.
        const bool isOnOtherSide = combed.onlySide * std::sin(turn) < -0.05f;
        if (isOnOtherSide) continue;

        // The hairline is highest above the forehead and lowest at the neck.
        const float front = std::cos(turn);
        const float hairline = front > 0 ? 2 + 35 * front : 2 - 34 * SmoothStep(0, 0.35f, -front);
        const Bearing tip{combed.knot.round + combed.spread * std::sin(turn),
                          combed.knot.up + combed.spread * front};
        locks.push_back({.from = {.round = round, .up = hairline},
                         .to = tip,
                         .width = combed.width,
                         .tipLift = 0,
                         .bend = 0,
                         .thick = 0.0010f,
                         .root = 0.60f,
                         .ends = 0.012f});
    }

    // Behind the ears, the hairline is steep, so the locks above are too far apart there. Add some more.
    for (const int ear : {-1, 1}) {
        const bool isOnOtherSide = ear * combed.onlySide < 0;
        if (isOnOtherSide) continue;
        for (const Bearing root : {Bearing{.round = 97, .up = -8}, Bearing{.round = 106, .up = -18}}) {
            locks.push_back({.from = {ear * root.round, root.up},
                             .to = combed.knot,
                             .width = combed.width,
                             .tipLift = 0,
                             .bend = 0,
                             .thick = 0.0010f,
                             .root = 0.2f,
                             .ends = 0.012f});
        }
    }
}

/// Returns the complete hair: the locks, which lie on the solid `hairVolume`, and the cap below them.
Surface MakeHair(const Field& hairVolume, const std::vector<HairLock>& locks, const CapShape& cap) {
    // Put hair over forehead and temples, too, or their skin would poke through at the hairline.
    const Field volume = SmoothUnion(0.004f, {hairVolume, ForeheadLayer(0.0042f)});
    const Field lowered = [=, depth = cap.belowLocks](Vector3 p) {
        const float belowCrown = SmoothStep(0.10f, 0.05f, p.y);
        return volume(p) + depth * belowCrown;
    };
    return MakeLocks(volume, locks)
        .Append(HairCap(cap.belowLocks > 0 ? lowered : volume, cap.faceOpening, cap.lowerEdge, cap.triangles,
                        cap.fadeToSkin));
}

/// Returns the mesh of a solid piece of hair, such as a bun or a ponytail.
Surface SolidHair(const Field& shape, Box box, size_t triangles) {
    Surface surface = Polygonise(shape, box, 0.005f);
    Simplify(surface, {.triangles = triangles});
    SnapTo(shape, surface, 0.004f);
    return surface.Paint([](Vector3 p, Vector3 normal) {
        const float brightness = 0.74f + 0.12f * normal.y + 0.06f * Noise(p * 70);
        return Colour{brightness, brightness, brightness, 1};
    });
}

}  // namespace content
