#include "content/generators/figure/Locks.h"

#include <algorithm>
#include <cmath>

#include "content/generators/shape/Noise.h"
#include "content/generators/shape/Polygonise.h"
#include "content/generators/shape/Simplify.h"
#include "content/generators/shape/Sweep.h"

namespace content {

namespace {

constexpr Vector3 Middle{0, 0.020f, -0.012f};

Vector3 Direction(Bearing bearing) {
    const float round = bearing.round * engine::DegreesToRadians, up = bearing.up * engine::DegreesToRadians;
    return {std::sin(round) * std::cos(up), std::sin(up), std::cos(round) * std::cos(up)};
}

Vector3 OnVolume(const Field& volume, Vector3 direction) {
    float distance = 0.45f;
    for (int step = 0; step < 48; ++step) distance -= volume(Middle + direction * distance) * 0.8f;
    return Middle + direction * distance;
}

/// Dark at the root, a band of light where the hair bends over the skull, a little lighter towards the tip.
Colour HairShade(float along, float shade) {
    const float value = (0.66f + 0.22f * Step(0, 0.25f, along) + 0.12f * Bump(along - 0.38f, 0.22f)) * shade;
    return {value, value, value, 1};
}

Surface MakeLock(const Field& volume, const Lock& lock, uint32_t number) {
    constexpr int Steps = 7;
    const float rise = 0.0011f * static_cast<float>(number % 3);
    const Vector3 from = Direction(lock.from), to = Direction(lock.to);
    const float angle = std::max(engine::Angle(from, to) * engine::DegreesToRadians, 0.01f);
    const Vector3 aside = Cross(from, to).Normalised() * std::tan(lock.bow * engine::DegreesToRadians);
    std::vector<Vector3> path;
    for (int i = 0; i <= Steps; ++i) {
        // The shortest way over the head, swinging out in the middle.
        const float t = static_cast<float>(i) / Steps;
        const Vector3 way = (from * std::sin((1 - t) * angle) + to * std::sin(t * angle)) / std::sin(angle);
        const Vector3 place = OnVolume(volume, (way + aside * std::sin(3.1416f * t)).Normalised());
        path.push_back(place + Slope(volume, place) * (rise + lock.lift * t * t * t));
    }
    const auto size = [&](float t) {
        const float body = (lock.root + (1 - lock.root) * Step(0, 0.30f, t)) *
                           std::sqrt(std::max(1 - std::pow(t, 3.5f), 0.0f));
        return Vector2{lock.width * body + 0.0004f, lock.thick * body + 0.0002f};
    };
    Surface surface = Cover(Ribbon(path, size, [&](Vector3 p) { return Slope(volume, p); }), 3);
    const float shade = 0.84f + 0.16f * Random(number);
    for (const Vector2& along : surface.coordinates) surface.colours.push_back(HairShade(along.y, shade));
    surface.coordinates.clear();
    // The light falls on the hair as a whole more than on each lock.
    for (size_t i = 0; i < surface.VertexCount(); ++i) {
        surface.normals[i] =
            (surface.normals[i] * 0.55f + Slope(volume, surface.positions[i]) * 0.75f).Normalised();
    }
    return surface;
}

}  // namespace

Field Scalp(float thickness) {
    return Egg({0, 0.034f, -0.020f}, Vector3{0.0860f, 0.0900f, 0.0980f} + Vector3::One() * thickness);
}

Field FaceWindow(float hairline, float width) {
    return Join(0.02f, {Egg({0, hairline - 0.115f, 0.085f}, {width, 0.115f, 0.090f}),
                        Egg({0, hairline - 0.190f, 0.080f}, {width * 0.95f, 0.120f, 0.085f})});
}

Surface MakeLocks(const Field& volume, const std::vector<Lock>& locks) {
    Surface result;
    for (size_t i = 0; i < locks.size(); ++i)
        result.Append(MakeLock(volume, locks[i], static_cast<uint32_t>(i)));
    return result;
}

Surface HairCap(const Field& volume, const Field& face, size_t triangles) {
    const Field cap = Carve(0.006f, Grow(volume, -0.0010f), face);
    Surface surface = Polygonise(cap, {{-0.17f, -0.34f, -0.20f}, {0.17f, 0.22f, 0.15f}}, 0.006f);
    Simplify(surface, {.triangles = triangles});
    SnapTo(cap, surface, 0.005f);
    return surface.Paint(Colour{0.58f, 0.58f, 0.58f, 0.8f});
}

}  // namespace content
