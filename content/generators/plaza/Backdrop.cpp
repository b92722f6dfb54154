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

/// Returns the colour of the water `metres` away from the viewer. Its alpha is the share of the sky that the
/// water reflects. This share is smaller in the distance, where the water reflects the dark hills instead.
Colour WaterColour(float metres) {
    return {0.18f, 0.26f, 0.38f, Lerp(1.0f, 0.42f, SmoothStep(15, 75, metres))};
}

/// Returns the lake south of the town square, as a grid of points.
Surface Lake() {
    // z of the rows. They are closer together near the shore, where the colour of the water changes.
    const float rows[] = {-28, -40, -60, -90, -150, -480};
    constexpr int Columns = 8;
    Surface lake;
    for (const float z : rows) {
        for (int i = 0; i <= Columns; ++i) {
            const float x = -480 + 120.0f * i;
            lake.Add({x, WaterLevel, z});
            lake.colours.push_back(WaterColour(std::hypot(x, z + 28)));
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
        // All directions are in degrees.
        const float villages[] = {158, 186, 219};
        const float direction = i % 5 == 0 ? dice.Next(130, 235) : villages[i % 3] + dice.Next(-7, 7);
        const float turn = direction / engine::RadiansToDegrees;

        // The window, and below it a long streak on the water.
        const Vector3 out{std::sin(turn), 0, std::cos(turn)}, side{out.z, 0, -out.x};
        const Vector3 shore = out * 187.0f, up{0, 1, 0};
        const float wide = dice.Next(0.35f, 0.75f), high = WaterLevel + dice.Next(1.2f, 6);
        const Colour light =
            Lerp(Colour{1.0f, 0.66f, 0.34f, 1}, Colour{1.0f, 0.88f, 0.66f, 1}, dice.Next(0, 1));
        backdrop.AddUnlit(Panel(shore + up * high - side * (wide / 2), up * wide, side * wide), light);
        Surface streak = Panel(shore * 0.99f + up * (WaterLevel + 0.2f) - side * (wide / 4),
                               out * -dice.Next(30, 60), side * (wide / 2), 3, 1);
        // The streak fades towards the viewer.
        streak.Paint([&](Vector3 p, Vector3) {
            return ToUnlitColour(light * (0.24f * SmoothStep(125, 185, std::hypot(p.x, p.z))));
        });
        backdrop.Add("Shine", std::move(streak.Flip()));
    }
}

/// Adds a pagoda with seven storeys, grey in the haze.
void AddPagoda(Prop& backdrop, Vector3 foot) {
    const Colour haze{0.36f, 0.33f, 0.46f, 1};
    for (int storey = 0; storey < 7; ++storey) {
        const float size = 4.2f - 0.42f * storey, y = 3.6f * storey;
        backdrop.AddUnlit(Lathe({{size * 0.68f, y},
                                 {size * 0.68f, y + 2.6f},
                                 {size * 1.15f, y + 2.3f},
                                 {size * 0.6f, y + 3.6f}},
                                8, 20)
                              .Move(foot),
                          haze);
        // A lit window.
        backdrop.AddUnlit(
            Panel(foot + Vector3{-0.4f, y + 0.5f, size * 0.70f}, {0, 1.3f, 0}, {0.8f, 0, 0}).Flip(),
            {0.98f, 0.72f, 0.42f, 1});
    }
    // The spire.
    backdrop.AddUnlit(Lathe({{0.5f, 25}, {0.2f, 28}, {0, 32}}, 6, 180).Move(foot), haze);
}

}  // namespace

Prop LakeAndHills() {
    Prop backdrop = FarShore();
    backdrop.name = "LakeAndHills";
    backdrop.Add("Lake", Lake());

    // In the middle, the quay's wall is at SouthFront. At the two houses by the water, it is farther out in
    // the lake, at z = `out`. `foot`: y of the wall's lower edge.
    const float out = SouthFront - 8.2f, foot = -3.4f;
    const auto addStones = [&](Surface stones) {
        ProjectTexture(stones, SlabsWidth);
        // The wall is darker near the water.
        stones.Paint([](Vector3 p, Vector3) {
            return Lerp(Colour{0.34f, 0.37f, 0.35f, 1}, Sand, SmoothStep(WaterLevel, WaterLevel + 1.6f, p.y));
        });
        backdrop.Add("Paving", std::move(stones));
    };
    addStones(Panel({-LakeHalf, foot, SouthFront - 0.05f}, {0, -foot, 0}, {2 * LakeHalf, 0, 0}, 3, 12));
    for (const float side : {-1.0f, 1.0f}) {
        const float from = LakeHalf - 0.3f, to = SideFront + 15;
        // The wall that connects the two, the front by the water, and the ground on top.
        Surface inner = Panel({from * side, foot, SouthFront}, {0, -foot, 0}, {0, 0, out - SouthFront}, 3, 4);
        addStones(side > 0 ? inner : inner.Flip());
        addStones(Panel({side > 0 ? from : -to, foot, out}, {0, -foot, 0}, {to - from, 0, 0}, 3, 8));
        addStones(Panel({side > 0 ? from : -to, 0, out}, {0, 0, SouthFront - out}, {to - from, 0, 0}, 3, 8));
    }
    return backdrop;
}

Prop OpenLake() {
    Prop lake = FarShore();
    lake.name = "OpenLake";
    std::vector<Vector2> rings;
    for (const float away : {480, 150, 75, 45, 15, 0}) rings.push_back({away, WaterLevel});
    Surface water = Lathe(rings, 36);
    water.Paint([](Vector3 p, Vector3) { return WaterColour(std::hypot(p.x, p.z)); });
    water.normals.assign(water.VertexCount(), {0, 1, 0});
    lake.Add("Lake", std::move(water));
    return lake;
}

Prop FarShore() {
    Prop backdrop{"FarShore", {}};
    AddShoreLights(backdrop);
    AddPagoda(backdrop, {-88, 12, -196});

    // Add three rings of hills. The farther a ring is, the paler its colour.
    for (int row = 0; row < 3; ++row) {
        const float away = 190 + 90.0f * row;
        const Colour near{0.30f, 0.30f, 0.43f, 1}, far{0.60f, 0.50f, 0.62f, 1};
        constexpr int Count = 90;
        Surface hills;
        for (int i = 0; i <= Count; ++i) {
            const float turn = 6.2831853f * i / Count, x = std::sin(turn), z = std::cos(turn);
            // The line of the hills: large waves, and smaller ones on top.
            const float high = 12 + 11 * row + (9 + 6 * row) * Noise({x * 4 + row * 9, z * 4, row * 3.7f}) +
                               3 * Noise({x * 15, z * 15, row * 7.0f});
            hills.Add({x * away, -4, z * away});
            hills.Add({x * (away + 12), high, z * (away + 12)});
            if (i == 0) continue;
            const auto here = static_cast<uint32_t>(i * 2);
            hills.AddQuad(here - 2, here - 1, here + 1, here);
        }
        backdrop.AddUnlit(hills.ComputeNormals(), Lerp(near, far, row / 2.0f));
    }
    return backdrop;
}

}  // namespace content
