#include "content/generators/plaza/Furniture.h"

#include <algorithm>
#include <cmath>

#include "content/generators/shape/Sweep.h"

namespace content {

namespace {

const Colour Iron{0.20f, 0.22f, 0.24f, 1};
const Colour Oak{0.62f, 0.44f, 0.29f, 1};
const Colour Limestone{0.76f, 0.71f, 0.65f, 1};
const Colour WarmGlass{1.0f, 0.93f, 0.80f, 1};

}  // namespace

Prop Bench() {
    Prop bench{"Bench", {}};
    const float half = 0.90f;
    for (int i = 0; i < 4; ++i) {
        const float z = -0.20f + 0.115f * i;
        bench.Add("Wood", Slab({-half, 0.425f, z}, {half, 0.455f, z + 0.100f}, 0.008f), Vary(Oak, 11 + i));
    }
    for (int i = 0; i < 3; ++i) {
        const float y = 0.545f + 0.115f * i, back = -0.245f - 0.022f * i;
        bench.Add("Wood", Slab({-half, y, back - 0.014f}, {half, y + 0.095f, back + 0.014f}, 0.008f),
                  Vary(Oak, 21 + i));
    }
    for (const float x : {-0.70f, 0.70f}) {
        const auto rod = [&](std::vector<Vector3> path) {
            for (Vector3& place : path) place.x = x;
            bench.Add("Metal", Rod(Curve(path, 1), 0.018f, 5), Iron);
        };
        rod({{0, 0, 0.24f}, {0, 0.22f, 0.19f}, {0, 0.41f, 0.22f}});
        rod({{0, 0, -0.28f},
             {0, 0.22f, -0.21f},
             {0, 0.42f, -0.235f},
             {0, 0.66f, -0.285f},
             {0, 0.87f, -0.315f}});
        rod({{0, 0.41f, 0.22f}, {0, 0.415f, 0}, {0, 0.42f, -0.235f}});
        rod({{0, 0.42f, 0.20f}, {0, 0.60f, 0.215f}, {0, 0.66f, 0.10f}, {0, 0.66f, -0.27f}});
    }
    return bench.Shade(0.5f);
}

Prop StreetLamp() {
    Prop lamp{"StreetLamp", {}};
    const float light = StreetLampHeight;
    lamp.Add("Metal",
             Lathe({{0, 0},
                    {0.17f, 0},
                    {0.17f, 0.06f},
                    {0.13f, 0.12f},
                    {0.12f, 0.42f},
                    {0.085f, 0.50f},
                    {0.07f, 0.62f},
                    {0.048f, 0.75f},
                    {0.042f, light - 0.62f},
                    {0.062f, light - 0.58f},
                    {0.062f, light - 0.53f},
                    {0.036f, light - 0.48f},
                    {0.036f, light - 0.30f},
                    {0.10f, light - 0.25f},
                    {0.12f, light - 0.22f},
                    {0, light - 0.22f}},
                   9, 35),
             Iron);
    lamp.Add("Glow",
             Lathe({{0, light - 0.21f}, {0.095f, light - 0.21f}, {0.16f, light + 0.12f}, {0, light + 0.13f}},
                   12, 60),
             WarmGlass);
    lamp.Add("Metal",
             Lathe({{0, light + 0.11f},
                    {0.20f, light + 0.11f},
                    {0.20f, light + 0.14f},
                    {0.10f, light + 0.24f},
                    {0.035f, light + 0.27f},
                    {0.035f, light + 0.31f},
                    {0, light + 0.34f}},
                   9, 35),
             Iron);
    for (int i = 0; i < 4; ++i) {
        const float turn = 1.5707963f * i + 0.785f, c = std::cos(turn), s = std::sin(turn);
        lamp.Add(
            "Metal",
            Rod({{c * 0.10f, light - 0.22f, s * 0.10f}, {c * 0.168f, light + 0.12f, s * 0.168f}}, 0.010f, 5),
            Iron);
    }
    // Two small arms, where people hang flower baskets.
    lamp.Add("Metal", Rod({{-0.30f, light - 0.66f, 0}, {0.30f, light - 0.66f, 0}}, 0.014f, 6), Iron);
    return lamp;
}

Prop CafeTable() {
    Prop table{"CafeTable", {}};
    table.Add("Metal",
              Lathe({{0, 0},
                     {0.22f, 0},
                     {0.22f, 0.015f},
                     {0.05f, 0.045f},
                     {0.026f, 0.07f},
                     {0.026f, 0.70f},
                     {0.10f, 0.715f},
                     {0, 0.715f}},
                    16, 35),
              Iron);
    table.Add(
        "Wood",
        Lathe({{0, 0.715f}, {0.36f, 0.715f}, {0.37f, 0.725f}, {0.37f, 0.738f}, {0.36f, 0.745f}, {0, 0.745f}},
              22, 50),
        Vary(Oak, 3));
    // Two cups and a candle.
    for (const auto& [x, z] : {std::pair{0.17f, 0.08f}, {-0.15f, -0.10f}}) {
        table.Add("Stone",
                  Lathe({{0, 0.746f},
                         {0.055f, 0.748f},
                         {0.065f, 0.755f},
                         {0.030f, 0.754f},
                         {0.036f, 0.80f},
                         {0.030f, 0.80f},
                         {0, 0.785f}},
                        12, 40)
                      .Move({x, 0, z}),
                  {0.95f, 0.94f, 0.92f, 1});
    }
    table.Add(
        "Glow",
        Lathe({{0, 0.746f}, {0.032f, 0.746f}, {0.036f, 0.80f}, {0, 0.80f}}, 10, 40).Move({0.02f, 0, 0.02f}),
        WarmGlass);
    return table.Shade(0.5f);
}

Prop CafeChair() {
    Prop chair{"CafeChair", {}};
    const Colour paint{0.36f, 0.47f, 0.45f, 1};
    for (int i = 0; i < 4; ++i)
        chair.Add("Wood",
                  Slab({-0.20f, 0.44f, -0.20f + 0.102f * i}, {0.20f, 0.462f, -0.112f + 0.102f * i}, 0),
                  Vary(Oak, 40 + i));
    for (int i = 0; i < 2; ++i)
        chair.Add("Wood",
                  Slab({-0.19f, 0.66f + 0.10f * i, -0.262f - 0.02f * i},
                       {0.19f, 0.735f + 0.10f * i, -0.244f - 0.02f * i}, 0),
                  Vary(Oak, 50 + i));
    for (const float x : {-0.185f, 0.185f}) {
        chair.Add("Metal", Rod({{x * 1.08f, 0, 0.22f}, {x, 0.44f, 0.17f}}, 0.012f, 4), paint);
        chair.Add("Metal",
                  Rod(Curve({{x * 1.08f, 0, -0.25f}, {x, 0.44f, -0.20f}, {x, 0.86f, -0.29f}}, 2), 0.012f, 4),
                  paint);
        chair.Add("Metal", Rod({{x, 0.435f, 0.17f}, {x, 0.435f, -0.20f}}, 0.010f, 4), paint);
    }
    return chair.Shade(0.4f);
}

Prop Parasol(const std::string& name, Colour colour) {
    Prop parasol{name, {}};
    parasol.Add("Metal",
                Lathe({{0, 0},
                       {0.30f, 0},
                       {0.30f, 0.06f},
                       {0.06f, 0.10f},
                       {0.06f, 0.30f},
                       {0.024f, 0.31f},
                       {0.024f, 2.62f},
                       {0, 2.66f}},
                      12, 35),
                {0.80f, 0.78f, 0.74f, 1});
    constexpr int Sides = 8;
    const auto corner = [](int i, float radius, float y) {
        const float turn = 6.2831853f * i / Sides;
        return Vector3{std::sin(turn) * radius, y, std::cos(turn) * radius};
    };
    for (int i = 0; i < Sides; ++i) {
        // Each field sags between its ribs, and a short valance hangs down.
        Surface field;
        const Vector3 top{0, 2.60f, 0}, a = corner(i, 1.45f, 2.12f), b = corner(i + 1, 1.45f, 2.12f);
        const Vector3 low = (a + b) * 0.5f + Vector3{0, -0.05f, 0}, drop{0, -0.17f, 0};
        for (const Vector3& place : {top, a, low, b, a + drop, low + drop, b + drop}) field.Add(place);
        field.AddTriangle(0, 1, 2);
        field.AddTriangle(0, 2, 3);
        field.AddQuad(1, 4, 5, 2);
        field.AddQuad(2, 5, 6, 3);
        Surface inside = Surface(field).Flip();
        inside.Move({0, -0.006f, 0});
        const Colour own = i % 2 ? Colour{0.93f, 0.89f, 0.81f, 1} : colour;
        parasol.Add("Cloth", field.Smooth(40).Paint(Colour::White()), own);
        parasol.Add("Cloth", inside.Smooth(40).Paint(Colour{0.75f, 0.75f, 0.75f, 0.5f}), own);
    }
    return parasol;
}

Prop FairyLights(const std::string& name, const std::vector<Vector3>& poles, float sag) {
    Prop lights{name, {}};
    for (size_t i = 1; i < poles.size(); ++i) {
        const Vector3 a = poles[i - 1], b = poles[i];
        const int count = std::max(2, static_cast<int>(Distance(a, b) / 0.75f));
        std::vector<Vector3> wire;
        for (int k = 0; k <= count; ++k) {
            const float t = static_cast<float>(k) / count;
            const Vector3 place = Lerp(a, b, t) - Vector3{0, sag * 4 * t * (1 - t), 0};
            wire.push_back(place);
            if (k == 0 || k == count) continue;
            lights.Add(
                "Glow",
                Lathe({{0, -0.085f}, {0.027f, -0.058f}, {0.020f, -0.030f}, {0, -0.018f}}, 6, 180).Move(place),
                WarmGlass);
        }
        lights.Add("Metal", Rod(wire, 0.008f, 3), Iron);
    }
    return lights;
}

namespace {

/// Still water in the basin and the bowls, and thin arcs from one to the next.
void AddWater(Prop& fountain) {
    fountain.Add("Water", Lathe({{2.225f, 0.46f}, {0, 0.46f}}, 36));
    fountain.Add("Water", Lathe({{0.99f, 1.405f}, {0, 1.405f}}, 24));
    fountain.Add("Water", Lathe({{0.47f, 2.12f}, {0, 2.12f}}, 16));
    const auto arc = [&](float turn, float from, float top, float to, float bottom, float width) {
        std::vector<Vector3> path;
        for (int i = 0; i <= 8; ++i) {
            const float t = i / 8.0f, out = Lerp(from, to, t);
            path.push_back({std::sin(turn) * out, top + 0.16f * t - (top - bottom + 0.16f) * t * t,
                            std::cos(turn) * out});
        }
        Surface jet = Sweep(Ribbon(
                                path,
                                [=](float t) {
                                    return Vector2{width * (1 + 0.7f * t), width * (1 + 0.7f * t)};
                                },
                                [=](Vector3) {
                                    return Vector3{std::cos(turn), 0, -std::sin(turn)};
                                }),
                            5);
        jet.coordinates.clear();
        fountain.Add("Spray", jet.Paint(Colour::White()));
    };
    for (int i = 0; i < 12; ++i) arc(6.2831853f * i / 12, 1.02f, 1.42f, 1.62f, 0.46f, 0.016f);
    for (int i = 0; i < 8; ++i) arc(6.2831853f * (i + 0.5f) / 8, 0.50f, 2.12f, 0.80f, 1.41f, 0.012f);
    for (int i = 0; i < 6; ++i) arc(6.2831853f * i / 6, 0.01f, 2.45f, 0.30f, 2.13f, 0.010f);
}

}  // namespace

Prop Fountain() {
    Prop fountain{"Fountain", {}};
    const auto stone = [&](const std::vector<Vector2>& outline, int sides, float crease = 35) {
        fountain.Add("Stone", Lathe(outline, sides, crease), Limestone);
    };
    stone({{2.95f, 0},
           {2.95f, 0.14f},
           {2.62f, 0.14f},
           {2.52f, 0.18f},
           {2.46f, 0.42f},
           {2.56f, 0.48f},
           {2.58f, 0.54f},
           {2.52f, 0.58f},
           {2.26f, 0.58f},
           {2.22f, 0.54f},
           {2.22f, 0.20f},
           {0, 0.20f}},
          48);
    stone({{0.62f, 0.20f},
           {0.62f, 0.34f},
           {0.46f, 0.42f},
           {0.26f, 0.55f},
           {0.22f, 0.80f},
           {0.27f, 1.02f},
           {0.30f, 1.10f},
           {0.72f, 1.20f},
           {1.02f, 1.34f},
           {1.06f, 1.42f},
           {1.00f, 1.43f},
           {0.86f, 1.36f},
           {0, 1.30f}},
          32, 40);
    stone({{0.17f, 1.30f},
           {0.17f, 1.42f},
           {0.11f, 1.52f},
           {0.10f, 1.82f},
           {0.14f, 1.92f},
           {0.34f, 1.98f},
           {0.50f, 2.07f},
           {0.52f, 2.13f},
           {0.47f, 2.13f},
           {0.38f, 2.09f},
           {0, 2.06f}},
          24, 40);
    stone({{0.07f, 2.06f}, {0.09f, 2.16f}, {0.05f, 2.24f}, {0.08f, 2.32f}, {0.05f, 2.42f}, {0, 2.45f}}, 14,
          60);
    fountain.Shade(1.5f);
    AddWater(fountain);
    return fountain;
}

Prop Stairs(const std::string& name, float width, int count) {
    Prop stairs{name, {}};
    for (int i = 0; i < count; ++i) {
        const float z = 0.34f * i, y = 0.15f * i;
        for (float x = -width / 2; x < width / 2 - 0.01f; x += 2) {
            stairs.Add(
                "Stone",
                Slab({x + 0.004f, y, z}, {std::min(x + 2, width / 2) - 0.004f, y + 0.15f, z + 0.40f}, 0.012f),
                Vary(Limestone, static_cast<uint32_t>(i * 37 + x * 5), 0.05f));
        }
    }
    return stairs.Shade(0.6f);
}

Prop Balustrade(const std::string& name, float length) {
    Prop railing{name, {}};
    const float half = length / 2;
    railing.Add("Stone", Slab({-half, 0, -0.13f}, {half, 0.14f, 0.13f}, 0.015f), Limestone);
    railing.Add("Stone", Slab({-half, 0.84f, -0.14f}, {half, 0.96f, 0.14f}, 0.02f), Limestone);
    const int count = static_cast<int>(length / 0.36f);
    for (int i = 0; i < count; ++i) {
        const float x = -half + length * (i + 0.5f) / count;
        railing.Add(
            "Stone",
            Lathe({{0.055f, 0.14f}, {0.050f, 0.20f}, {0.085f, 0.34f}, {0.038f, 0.66f}, {0.060f, 0.84f}}, 6,
                  60)
                .Move({x, 0, 0}),
            Limestone);
    }
    for (const float x : {-half, half}) {
        railing.Add("Stone", Slab({x - 0.17f, 0, -0.17f}, {x + 0.17f, 1.02f, 0.17f}, 0.02f), Limestone);
        railing.Add("Stone", Slab({x - 0.21f, 1.02f, -0.21f}, {x + 0.21f, 1.10f, 0.21f}, 0.02f), Limestone);
    }
    return railing.Shade(0.6f);
}

}  // namespace content
