#include <cmath>

#include "content/generators/plaza/Backdrop.h"
#include "content/generators/shape/Field.h"
#include "content/generators/shape/Noise.h"
#include "content/generators/theatre/Scenery.h"

namespace content {

namespace {

constexpr float WaterLevel = -1.4f;

/// Returns the lake. The alpha of its vertex colours is the share of the sky that the water reflects. This
/// share is smaller in the distance, where the water reflects the dark hills instead.
Surface Lake() {
    const float radii[] = {QuayRadius - 1, 45, 80, 140, 480};
    constexpr int Pieces = 18;
    Surface lake = MakeGrid(Pieces + 1, static_cast<int>(std::size(radii)), [&](int column, int row) {
        return SeatingPlan::FromPolar(radii[row], Lerp(180.0f, 0.0f, static_cast<float>(column) / Pieces),
                                      WaterLevel);
    });
    lake.Paint([](Vector3 p, Vector3) {
        return Colour{0.20f, 0.27f, 0.38f, Lerp(1.0f, 0.45f, SmoothStep(30, 120, std::hypot(p.x, p.z)))};
    });
    lake.normals.assign(lake.VertexCount(), {0, 1, 0});
    return lake;
}

/// Adds small lanterns that float on the water, and their reflections.
void AddFloatingLanterns(Prop& shore) {
    Dice dice(23);
    const Colour papers[] = {{1.0f, 0.62f, 0.30f, 1}, {1.0f, 0.78f, 0.46f, 1}, {1.0f, 0.50f, 0.40f, 1}};
    for (int i = 0; i < 84; ++i) {
        const float radius = 27 + 70 * std::pow(dice.Next(0, 1), 1.4f);
        const Vector3 position = SeatingPlan::FromPolar(radius, dice.Next(38, 142), WaterLevel);
        const Colour paper = papers[dice.Pick(3)];
        const float size = dice.Next(0.22f, 0.34f);
        shore.AddUnlit(Lathe({{size, 0.02f}, {size * 1.25f, size * 1.5f}}, 4).Move(position), paper);
        // The reflection points towards the audience, and fades.
        Surface streak = Panel(position + Vector3{-size, 0.02f, -5.5f}, {0, 0, 5.5f}, {2 * size, 0, 0}, 2, 1);
        streak.Paint([&](Vector3 p, Vector3) {
            return ToUnlitColour(paper * (0.34f * engine::Clamp01(1 - (position.z - p.z) / 5.5f)));
        });
        shore.Add("Shine", std::move(streak));
    }
}

}  // namespace

Prop Shore() {
    Prop shore{"Shore", {}};
    shore.Add("Lake", Lake());
    AddFloatingLanterns(shore);
    // The hills around the town square, turned so that the villages are in the north.
    shore.Add(FarShore(), Matrix::Compose({0, 0, 0}, Quaternion::Euler({0, 180, 0}), Vector3::One()));
    return shore;
}

}  // namespace content
