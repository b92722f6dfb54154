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
    // The lake is the half circle behind the stage. It begins below the quay, and ends behind the hills.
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

/// Adds small paper lanterns that float on the water, and their reflections.
void AddFloatingLanterns(Prop& shore) {
    constexpr float ReflectionLength = 5.5f;
    Dice dice(23);
    const Colour paperColours[] = {{1.0f, 0.62f, 0.30f, 1}, {1.0f, 0.78f, 0.46f, 1}, {1.0f, 0.50f, 0.40f, 1}};
    for (int i = 0; i < 84; ++i) {
        // The exponent makes the lanterns denser near the theatre than far away.
        const float radius = 27 + 70 * std::pow(dice.Next(0, 1), 1.4f);
        const Vector3 lanternPlace = SeatingPlan::FromPolar(radius, dice.Next(38, 142), WaterLevel);
        const Colour colour = paperColours[dice.Pick(3)];
        const float size = dice.Next(0.22f, 0.34f);
        shore.AddUnlit(Lathe({{size, 0.02f}, {size * 1.25f, size * 1.5f}}, /*sides=*/4).Move(lanternPlace),
                       colour);
        // The reflection is a streak on the water. It points towards the audience, and fades.
        Surface reflection = Panel(lanternPlace + Vector3{-size, 0.02f, -ReflectionLength},
                                   {0, 0, ReflectionLength}, {2 * size, 0, 0}, /*pieces=*/2, /*rows=*/1);
        reflection.Paint([&](Vector3 position, Vector3) {
            const float lengthShare = (lanternPlace.z - position.z) / ReflectionLength;
            return ToUnlitColour(colour * (0.34f * engine::Clamp01(1 - lengthShare)));
        });
        shore.Add("Shine", std::move(reflection));
    }
}

}  // namespace

/// Returns the lake with floating lanterns, and the hills and villages around it.
Prop Shore() {
    Prop shore{.name = "Shore"};
    shore.Add("Lake", Lake());
    AddFloatingLanterns(shore);
    // The villages of FarShore() are in the south, where the town square has its lake. The theatre's lake is
    // in the north, so turn everything round.
    shore.Add(FarShore(), Matrix::Compose({0, 0, 0}, Quaternion::Euler({0, 180, 0}), Vector3::One()));
    return shore;
}

}  // namespace content
