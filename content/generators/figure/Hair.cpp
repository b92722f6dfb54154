#include "content/generators/figure/Hair.h"

#include <algorithm>
#include <cmath>

#include "content/generators/shape/Cut.h"
#include "content/generators/shape/Noise.h"
#include "content/generators/shape/Polygonise.h"
#include "content/generators/shape/Simplify.h"
#include "content/generators/shape/Sweep.h"

namespace content {

namespace {

/// The middle from which hair is seen when a style says where a lock begins and ends.
constexpr Vector3 Middle{0, 0.020f, -0.012f};

/// A direction from the middle in degrees: `round` from the nose towards x > 0, `up` from the horizon.
struct Bearing {
    float round, up;
};

/// A strand as a shape: it follows the volume of the hair from one bearing to another and ends in a tip.
struct Lock {
    Bearing from, to;
    float width = 0.012f;  // half of it, in metres
    float lift = 0;        // how far its tip stands off the volume
    float bow = 0;         // degrees by which its middle swings sideways
};

Vector3 Direction(Bearing bearing) {
    const float round = bearing.round * engine::DegreesToRadians, up = bearing.up * engine::DegreesToRadians;
    return {std::sin(round) * std::cos(up), std::sin(up), std::cos(round) * std::cos(up)};
}

Vector3 OnVolume(const Field& volume, Bearing bearing) {
    const Vector3 direction = Direction(bearing);
    float distance = 0.40f;
    for (int step = 0; step < 48; ++step) distance -= volume(Middle + direction * distance) * 0.8f;
    return Middle + direction * distance;
}

/// Dark at the root, a band of light where the hair bends over the skull, a little lighter towards the tip.
Colour HairShade(float along, float shade) {
    const float light = 0.62f + 0.24f * Step(0, 0.25f, along) + 0.14f * Bump(along - 0.38f, 0.22f);
    const float value = light * shade;
    return {value, value, value, 1};
}

Surface MakeLock(const Field& volume, const Lock& lock, float shade) {
    constexpr int Steps = 9;
    std::vector<Vector3> path;
    for (int i = 0; i <= Steps; ++i) {
        const float t = static_cast<float>(i) / Steps;
        const float swing = lock.bow * std::sin(3.1416f * t);
        const Bearing here{lock.from.round + (lock.to.round - lock.from.round) * t + swing,
                           lock.from.up + (lock.to.up - lock.from.up) * t};
        const Vector3 place = OnVolume(volume, here);
        path.push_back(place + Slope(volume, place) * (lock.lift * t * t * t));
    }
    const auto size = [&](float t) {
        const float body =
            (0.55f + 0.45f * Step(0, 0.35f, t)) * std::sqrt(std::max(1 - std::pow(t, 3.5f), 0.0f));
        return Vector2{lock.width * body + 0.0004f, 0.0050f * body + 0.0002f};
    };
    Surface surface = Sweep(Ribbon(path, size, [&](Vector3 p) { return Slope(volume, p); }), 6);
    surface.colours.resize(surface.VertexCount());
    for (size_t i = 0; i < surface.VertexCount(); ++i) {
        surface.colours[i] = HairShade(surface.coordinates[i].y, shade);
    }
    surface.coordinates.clear();
    return surface;
}

Surface MakeLocks(const Field& volume, const std::vector<Lock>& locks) {
    Surface result;
    for (size_t i = 0; i < locks.size(); ++i) {
        result.Append(MakeLock(volume, locks[i], 0.86f + 0.14f * Random(static_cast<uint32_t>(i))));
    }
    return result;
}

/// What closes the gaps between the locks: the volume itself, a little smaller, without the face.
Surface Cap(const Field& volume, const Field& face, size_t triangles) {
    const Field cap = Carve(0.006f, Grow(volume, -0.0045f), face);
    Surface surface = Polygonise(cap, {{-0.17f, -0.30f, -0.19f}, {0.17f, 0.19f, 0.15f}}, 0.005f);
    Simplify(surface, {.triangles = triangles});
    SnapTo(cap, surface, 0.005f);
    return surface.Paint(Colour{0.55f, 0.55f, 0.55f, 1});
}

/// What a face keeps free of hair: everything in front of the ears and below the hairline.
Field FaceWindow(float hairline, float width) {
    return Join(0.02f, {Egg({0, hairline - 0.115f, 0.085f}, {width, 0.115f, 0.090f}),
                        Egg({0, hairline - 0.190f, 0.080f}, {width * 0.95f, 0.120f, 0.085f})});
}

Field Skull(float thickness) {
    return Egg({0, 0.034f, -0.020f}, Vector3{0.0860f, 0.0900f, 0.0980f} + Vector3::One() * thickness);
}

/// Chin-long, with a fringe.
Surface Bob(const HeadShape&) {
    const Field volume =
        Join(0.05f, {Skull(0.014f), Egg({0, -0.030f, -0.024f}, {0.1060f, 0.0900f, 0.0960f})});
    std::vector<Lock> locks;
    for (int i = 0; i < 22; ++i) {
        const float t = i / 21.0f;
        const float round = 62 + 236 * t;
        locks.push_back(
            {{round, 78}, {round + 4 * std::sin(i * 2.1f), -49 + 4 * std::sin(i * 1.7f)}, 0.0165f, -0.004f});
    }
    for (int i = 0; i < 9; ++i) {
        const float t = i / 8.0f;
        const float round = -50 + 100 * t;
        locks.push_back({{round * 1.1f, 74},
                         {round, 10 - 9 * std::fabs(round) / 50 + 2 * std::sin(i * 2.0f)},
                         0.0120f,
                         0.001f});
    }
    for (const float side : {1.0f, -1.0f}) {
        locks.push_back({{side * 58, 66}, {side * 57, -38}, 0.0130f, 0.002f});
        locks.push_back({{side * 68, 66}, {side * 66, -46}, 0.0140f, 0.000f});
    }
    return MakeLocks(volume, locks).Append(Cap(volume, FaceWindow(0.070f, 0.080f), 900));
}

/// Short, combed up from the forehead.
Surface Quiff(const HeadShape&) {
    const Field volume = Join(0.03f, {Skull(0.006f), Egg({0, 0.085f, 0.012f}, {0.068f, 0.060f, 0.078f})});
    std::vector<Lock> locks;
    for (int i = 0; i < 11; ++i) {
        const float round = -55 + 11 * i;
        locks.push_back(
            {{round, 26 + 5 * std::cos(round * 0.03f)}, {round * 1.6f + 8, 84}, 0.0130f, 0.006f, 6});
    }
    for (int i = 0; i < 16; ++i) {
        const float round = 70 + 220 * i / 15.0f;
        locks.push_back({{round, 76}, {round + 6, 2 - 30 * Bump(round - 180, 100)}, 0.0150f, 0.0f});
    }
    return MakeLocks(volume, locks).Append(Cap(volume, FaceWindow(0.078f, 0.078f), 700));
}

}  // namespace

const std::vector<HairStyle>& FemaleHair() {
    static const std::vector<HairStyle> styles{{"bob", Bob}};
    return styles;
}

const std::vector<HairStyle>& MaleHair() {
    static const std::vector<HairStyle> styles{{"quiff", Quiff}};
    return styles;
}

}  // namespace content
