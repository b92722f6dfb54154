#include <cmath>

#include "content/generators/plaza/Backdrop.h"
#include "content/generators/shape/Field.h"
#include "content/generators/shape/Noise.h"
#include "content/generators/theatre/Scenery.h"

namespace content {

namespace {

constexpr float WaterLevel = -1.4f;

/// The water mirrors the sky where one looks down on it, and the dark hills further out.
Surface Lake() {
    const float rings[] = {QuayRadius - 1, 45, 80, 140, 480};
    constexpr int Pieces = 18;
    Surface lake = Sheet(Pieces + 1, static_cast<int>(std::size(rings)), [&](int column, int row) {
        return House::At(rings[row], Lerp(180.0f, 0.0f, static_cast<float>(column) / Pieces), WaterLevel);
    });
    lake.Paint([](Vector3 p, Vector3) {
        return Colour{0.20f, 0.27f, 0.38f, Lerp(1.0f, 0.45f, Step(30, 120, std::hypot(p.x, p.z)))};
    });
    lake.normals.assign(lake.VertexCount(), {0, 1, 0});
    return lake;
}

/// Small lights that people have put on the water, and their mirror images.
void AddFloatingLanterns(Prop& shore) {
    Dice dice(23);
    const Colour papers[] = {{1.0f, 0.62f, 0.30f, 1}, {1.0f, 0.78f, 0.46f, 1}, {1.0f, 0.50f, 0.40f, 1}};
    for (int i = 0; i < 84; ++i) {
        const float away = 27 + 70 * std::pow(dice.Next(0, 1), 1.4f);
        const Vector3 place = House::At(away, dice.Next(38, 142), WaterLevel);
        const Colour paper = papers[dice.Pick(3)];
        const float size = dice.Next(0.22f, 0.34f);
        shore.Glow(Lathe({{size, 0.02f}, {size * 1.25f, size * 1.5f}}, 4).Move(place), paper);
        // Towards the audience, and fading.
        Surface streak = Panel(place + Vector3{-size, 0.02f, -5.5f}, {0, 0, 5.5f}, {2 * size, 0, 0}, 2, 1);
        streak.Paint([&](Vector3 p, Vector3) {
            return Shown(paper * (0.34f * engine::Clamp01(1 - (place.z - p.z) / 5.5f)));
        });
        shore.Add("Shine", std::move(streak));
    }
}

}  // namespace

Prop Shore() {
    Prop shore{"Shore", {}};
    shore.Add("Lake", Lake());
    AddFloatingLanterns(shore);
    // The same hills as around the town, with the villages in the north.
    shore.Add(FarShore(), Matrix::Place({0, 0, 0}, Quaternion::Euler({0, 180, 0}), Vector3::One()));
    return shore;
}

}  // namespace content
