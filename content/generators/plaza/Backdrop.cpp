#include "content/generators/plaza/Backdrop.h"

#include <algorithm>
#include <cmath>

#include "content/generators/plaza/Ground.h"
#include "content/generators/plaza/Palette.h"
#include "content/generators/plaza/Square.h"
#include "content/generators/shape/Field.h"
#include "content/generators/shape/Noise.h"

namespace content {

namespace {

constexpr float WaterLevel = -3.2f;
/// z of the lake's shore at the town square.
constexpr float ShoreZ = -28;

/// Returns the colour of the water `distance` metres away from the viewer. Its alpha is the share of the sky
/// that the water reflects. This share is smaller in the distance, where the water reflects the dark hills
/// instead.
Colour WaterColour(float distance) {
    return {0.18f, 0.26f, 0.38f, Lerp(1.0f, 0.42f, SmoothStep(15, 75, distance))};
}

/// Returns the lake south of the town square, as a grid of points.
Surface Lake() {
    // z of the rows. They are closer together near the shore, where the colour of the water changes.
    const float rows[] = {ShoreZ, -40, -60, -90, -150, -480};
    constexpr int Columns = 8;
    Surface lake;
    for (const float z : rows) {
        for (int i = 0; i <= Columns; ++i) {
            const float x = -480 + 120.0f * i;
            lake.Add({x, WaterLevel, z});
            // Players see the lake from about the middle of its shore.
            const float viewerDistance = std::hypot(x, z - ShoreZ);
            lake.colours.push_back(WaterColour(viewerDistance));
        }
    }

    constexpr uint32_t NextRow = Columns + 1;
    for (uint32_t row = 0; row + 1 < std::size(rows); ++row) {
        for (uint32_t i = 0; i < Columns; ++i) {
            const uint32_t at = row * NextRow + i;
            lake.AddQuad(at, at + 1, at + NextRow + 1, at + NextRow);
        }
    }
    lake.normals.assign(lake.VertexCount(), {0, 1, 0});
    return lake;
}

/// Adds the villages on the far shore: lit windows, and their reflections in the water.
void AddShoreLights(Prop& backdrop) {
    Dice dice(7);
    for (int i = 0; i < 46; ++i) {
        // Put four out of every five windows into the three villages, and the others anywhere on the shore.
        // All directions are in degrees, as seen from the town square. 180 is south.
        const float villages[] = {158, 186, 219};
        const float direction = i % 5 == 0 ? dice.Next(130, 235) : villages[i % 3] + dice.Next(-7, 7);
        const float angle = direction / engine::RadiansToDegrees;

        // The window, and below it a long streak on the water.
        const Vector3 outwards{std::sin(angle), 0, std::cos(angle)}, side{outwards.z, 0, -outwards.x};
        constexpr float ShoreDistance = 187;  // just in front of the hills
        const Vector3 shore = outwards * ShoreDistance, up{0, 1, 0};
        const float width = dice.Next(0.35f, 0.75f), height = WaterLevel + dice.Next(1.2f, 6);
        const Colour light =
            Lerp(Colour{1.0f, 0.66f, 0.34f, 1}, Colour{1.0f, 0.88f, 0.66f, 1}, dice.Next(0, 1));
        backdrop.AddUnlit(Panel(shore + up * height - side * (width / 2), up * width, side * width), light);
        Surface streak = Panel(shore * 0.99f + up * (WaterLevel + 0.2f) - side * (width / 4),
                               outwards * -dice.Next(30, 60), side * (width / 2), /*pieces=*/3, /*rows=*/1);
        // The streak fades towards the viewer.
        streak.Paint([&](Vector3 p, Vector3) {
            return ToUnlitColour(light * (0.24f * SmoothStep(125, 185, std::hypot(p.x, p.z))));
        });
        // Panel() has made the streak with its front downwards.
        backdrop.Add("Shine", std::move(streak.Flip()));
    }
}

/// Adds a pagoda with seven storeys, grey in the haze.
void AddPagoda(Prop& backdrop, Vector3 foot) {
    const Colour haze{0.36f, 0.33f, 0.46f, 1};
    for (int storey = 0; storey < 7; ++storey) {
        // Each storey is narrower than the one below it.
        const float size = 4.2f - 0.42f * storey, y = 3.6f * storey;
        backdrop.AddUnlit(Lathe({{size * 0.68f, y},
                                 {size * 0.68f, y + 2.6f},
                                 {size * 1.15f, y + 2.3f},
                                 {size * 0.6f, y + 3.6f}},
                                /*sides=*/8, /*creaseDegrees=*/20)
                              .Move(foot),
                          haze);
        // A lit window that faces the town square.
        backdrop.AddUnlit(
            Panel(foot + Vector3{-0.4f, y + 0.5f, size * 0.70f}, {0, 1.3f, 0}, {0.8f, 0, 0}).Flip(),
            {0.98f, 0.72f, 0.42f, 1});
    }
    // The spire.
    backdrop.AddUnlit(Lathe({{0.5f, 25}, {0.2f, 28}, {0, 32}}, /*sides=*/6, /*creaseDegrees=*/180).Move(foot),
                      haze);
}

}  // namespace

/// Returns the scenery around the town square: the far shore, the lake, and the quay's wall.
Prop LakeAndHills() {
    Prop backdrop = FarShore();
    backdrop.name = "LakeAndHills";
    backdrop.Add("Lake", Lake());

    // Between the two houses by the water, the quay's wall is at SouthFront. Behind the houses, it is farther
    // out in the lake, at `outerZ`. The wall's foot is below the water.
    const float outerZ = SouthFront - 8.2f, footY = -3.4f;
    // Adds a part of the quay. Its stones are darker near the water.
    const auto addStones = [&](Surface stones) {
        ProjectTexture(stones, PavingTextureWidth);
        stones.Paint([](Vector3 p, Vector3) {
            return Lerp(Colour{0.34f, 0.37f, 0.35f, 1}, Sand, SmoothStep(WaterLevel, WaterLevel + 1.6f, p.y));
        });
        backdrop.Add("Paving", std::move(stones));
    };
    addStones(Panel({-LakeGapHalfWidth, footY, SouthFront - 0.05f}, {0, -footY, 0},
                    {2 * LakeGapHalfWidth, 0, 0}, /*pieces=*/3, /*rows=*/12));
    for (const float side : {-1.0f, 1.0f}) {
        // Ends of the quay below this house, as distances from x = 0.
        const float innerEnd = LakeGapHalfWidth - 0.3f, outerEnd = SideFront + 15,
                    left = side > 0 ? innerEnd : -outerEnd;
        // The wall from SouthFront to `outerZ`, the wall behind the house, and the ground below the house.
        Surface connection =
            Panel({innerEnd * side, footY, SouthFront}, {0, -footY, 0}, {0, 0, outerZ - SouthFront},
                  /*pieces=*/3, /*rows=*/4);
        addStones(side > 0 ? connection : connection.Flip());
        addStones(Panel({left, footY, outerZ}, {0, -footY, 0}, {outerEnd - innerEnd, 0, 0}, /*pieces=*/3,
                        /*rows=*/8));
        addStones(Panel({left, 0, outerZ}, {0, 0, SouthFront - outerZ}, {outerEnd - innerEnd, 0, 0},
                        /*pieces=*/3, /*rows=*/8));
    }
    return backdrop;
}

/// Returns the lake that headset users see around them while they sign in: they are in its middle, with water
/// on all sides.
Prop OpenLake() {
    Prop lake = FarShore();
    lake.name = "OpenLake";
    // Lathe() gets the rings from the outside to the middle, so that the water's front faces up.
    std::vector<Vector2> outline;
    for (const float radius : {480, 150, 75, 45, 15, 0}) outline.push_back({radius, WaterLevel});
    Surface water = Lathe(outline, /*sides=*/36);
    water.Paint([](Vector3 p, Vector3) { return WaterColour(std::hypot(p.x, p.z)); });
    water.normals.assign(water.VertexCount(), {0, 1, 0});
    lake.Add("Lake", std::move(water));
    return lake;
}

/// Returns the far shore without the lake: lit villages, a pagoda, and hills all around.
Prop FarShore() {
    Prop backdrop{.name = "FarShore"};
    AddShoreLights(backdrop);
    AddPagoda(backdrop, {-88, 12, -196});

    // Add three rings of hills. The farther a ring is, the paler its colour.
    for (int row = 0; row < 3; ++row) {
        const float radius = 190 + 90.0f * row;
        const Colour near{0.30f, 0.30f, 0.43f, 1}, far{0.60f, 0.50f, 0.62f, 1};
        constexpr int Count = 90;
        Surface hills;
        for (int i = 0; i <= Count; ++i) {
            const float angle = FullCircle * i / Count, x = std::sin(angle), z = std::cos(angle);
            // The line of the hills: large waves, and smaller ones on top.
            const float height = 12 + 11 * row + (9 + 6 * row) * Noise({x * 4 + row * 9, z * 4, row * 3.7f}) +
                                 3 * Noise({x * 15, z * 15, row * 7.0f});
            hills.Add({x * radius, -4, z * radius});  // below the water
            hills.Add({x * (radius + 12), height, z * (radius + 12)});
            if (i == 0) continue;  // there is no previous pair of points yet
            const auto here = static_cast<uint32_t>(i * 2);
            hills.AddQuad(here - 2, here - 1, here + 1, here);
        }
        backdrop.AddUnlit(hills.ComputeNormals(), Lerp(near, far, row / 2.0f));
    }
    return backdrop;
}

}  // namespace content
