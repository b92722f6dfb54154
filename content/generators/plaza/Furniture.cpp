#include "content/generators/plaza/Furniture.h"

#include <algorithm>
#include <cmath>

#include "content/generators/plaza/Palette.h"
#include "content/generators/shape/Sweep.h"

namespace content {

Prop Bench() {
    Prop bench{"Bench", {}};
    const float half = 0.90f;

    // The boards of the seat, then those of the back, which leans backwards.
    for (int i = 0; i < 4; ++i) {
        const float z = -0.20f + 0.115f * i;
        bench.Add("Smooth", Slab({-half, 0.425f, z}, {half, 0.455f, z + 0.100f}), VaryColour(Oak, 11 + i));
    }
    for (int i = 0; i < 3; ++i) {
        const float y = 0.545f + 0.115f * i, back = -0.245f - 0.022f * i;
        bench.Add("Smooth", Slab({-half, y, back - 0.014f}, {half, y + 0.095f, back + 0.014f}),
                  VaryColour(Oak, 21 + i));
    }

    // The iron frame on each side: both legs, the bar below the seat, and the armrest.
    for (const float x : {-0.70f, 0.70f}) {
        const auto addRod = [&](std::vector<Vector3> path) {
            for (Vector3& position : path) position.x = x;
            bench.Add("Smooth", Rod(path, 0.018f, 4), Iron);
        };
        addRod({{0, 0, 0.24f}, {0, 0.22f, 0.19f}, {0, 0.41f, 0.22f}});
        addRod({{0, 0, -0.28f}, {0, 0.22f, -0.21f}, {0, 0.42f, -0.235f}, {0, 0.87f, -0.315f}});
        addRod({{0, 0.41f, 0.22f}, {0, 0.42f, -0.235f}});
        addRod({{0, 0.42f, 0.20f}, {0, 0.60f, 0.215f}, {0, 0.66f, 0.10f}, {0, 0.66f, -0.27f}});
    }

    bench.AddBoxCollider({-0.95f, 0, -0.30f}, {0.95f, 0.46f, 0.26f});
    bench.AddBoxCollider({-0.95f, 0.46f, -0.34f}, {0.95f, 0.88f, -0.22f});
    return bench.BakeOcclusion(0.5f);
}

Prop PhotoFrame(const std::string& name, int pictures) {
    // `High`, `Wide`: size of a picture. `Gap`: space around it. `Wood`: thickness of the frame.
    constexpr float High = 0.30f, Wide = 0.22f, Gap = 0.04f, Wood = 0.03f;
    Prop frame{name, {}};
    frame.hangs = true;
    const float half = (pictures * (Wide + Gap) + Gap) / 2;

    // The white card, and on it a blue field for each picture.
    frame.Add("Smooth", Slab({-half, -High / 2 - Gap, 0}, {half, High / 2 + Gap, 0.012f}),
              {0.96f, 0.93f, 0.86f, 1});
    for (int i = 0; i < pictures; ++i) {
        const float left = Gap - half + i * (Wide + Gap);
        frame.Add("Smooth", Slab({left, -High / 2, 0.012f}, {left + Wide, High / 2, 0.014f}),
                  {0.55f, 0.70f, 0.80f, 1});
    }

    // The frame: in each round, one of its upright sides and one of its level sides.
    for (const float side : {-1.0f, 1.0f}) {
        const float x = half * side, y = (High / 2 + Gap) * side;
        frame.Add("Smooth", Slab({x - Wood / 2, -High / 2 - Gap, 0}, {x + Wood / 2, High / 2 + Gap, 0.03f}),
                  Oak);
        frame.Add("Smooth", Slab({-half - Wood / 2, y - Wood / 2, 0}, {half + Wood / 2, y + Wood / 2, 0.03f}),
                  Oak);
    }
    return frame;
}

Prop BigScreenFrame() {
    constexpr float Half = BigScreenWidth / 2, High = BigScreenHeight / 2, Edge = 0.12f;
    Prop frame{"ShowFrame", {}};
    const float foot = BigScreenMiddle - High - Edge;
    frame.Add("Smooth",
              Slab({-Half - Edge, foot, 0.02f}, {Half + Edge, BigScreenMiddle + High + Edge, 0.14f}, 0.03f),
              Iron);
    // Two legs, each with a foot.
    for (const float side : {-1.0f, 1.0f}) {
        const float x = side * (Half - 0.3f);
        frame.Add("Smooth", Slab({x - 0.07f, 0, 0.03f}, {x + 0.07f, foot, 0.13f}), Iron);
        frame.Add("Smooth", Slab({x - 0.09f, 0, -0.35f}, {x + 0.09f, 0.07f, 0.4f}), Iron);
    }
    AddPlaybill(frame, {0, BigScreenMiddle, 0.012f}, 0.148f, BigScreenWidth);

    // The collider is so high that nobody can jump over the screen from the terrace.
    frame.AddBoxCollider({-Half - Edge, 0, -0.3f}, {Half + Edge, 5, 0.4f});
    return frame;
}

void AddPlaybill(Prop& board, Vector3 middle, float back, float width) {
    // `high`: half the height of the playbill, which is 16:9.
    const float half = width / 2, high = width * 9 / 32;
    Surface sheet = Panel(middle - Vector3{half, high, 0}, {0, 2 * high, 0}, {2 * half, 0, 0});
    sheet.coordinates.clear();
    for (const Vector3& p : sheet.positions) {
        const Vector3 from = p - middle;
        sheet.coordinates.push_back({0.5f + from.x / (2 * half), 0.5f + from.y / (2 * high)});
    }
    board.Add("Playbill", sheet);

    // The same sheet on the back, turned around.
    const Quaternion rotation = Quaternion::Euler({0, 180, 0});
    board.Add("Playbill",
              sheet.Transform(Matrix::Compose({0, 0, back + middle.z}, rotation, Vector3::One())));
}

Prop StreetLamp() {
    Prop lamp{"StreetLamp", {}};
    const float light = StreetLampHeight;

    // The post, the glass, and the hat.
    lamp.Add("Smooth",
             Lathe({{0.17f, 0},
                    {0.17f, 0.06f},
                    {0.13f, 0.12f},
                    {0.12f, 0.42f},
                    {0.075f, 0.57f},
                    {0.048f, 0.75f},
                    {0.042f, light - 0.62f},
                    {0.064f, light - 0.56f},
                    {0.036f, light - 0.48f},
                    {0.036f, light - 0.30f},
                    {0.12f, light - 0.22f}},
                   8, 35),
             Iron);
    lamp.AddUnlit(Lathe({{0, light - 0.21f}, {0.095f, light - 0.21f}, {0.16f, light + 0.12f}}, 10, 60),
                  WarmGlass);
    lamp.Add("Smooth",
             Lathe({{0, light + 0.11f},
                    {0.20f, light + 0.11f},
                    {0.20f, light + 0.14f},
                    {0.10f, light + 0.24f},
                    {0.035f, light + 0.28f},
                    {0, light + 0.34f}},
                   8, 35),
             Iron);

    // The four bars that hold the glass.
    for (int i = 0; i < 4; ++i) {
        const float turn = 1.5707963f * i + 0.785f, c = std::cos(turn), s = std::sin(turn);
        lamp.Add(
            "Smooth",
            Rod({{c * 0.10f, light - 0.22f, s * 0.10f}, {c * 0.168f, light + 0.12f, s * 0.168f}}, 0.010f, 3),
            Iron);
    }
    // Two small arms for flower baskets.
    lamp.Add("Smooth", Rod({{-0.30f, light - 0.66f, 0}, {0.30f, light - 0.66f, 0}}, 0.014f, 4), Iron);

    lamp.lamps.push_back({.position = {0, light - 0.05f, 0},
                          .colour = {1.0f, 0.74f, 0.44f, 1},
                          .intensity = 4.5f,
                          .range = 9});
    lamp.AddBoxCollider({-0.16f, 0, -0.16f}, {0.16f, 4.5f, 0.16f});
    return lamp;
}

Prop CafeTable() {
    Prop table{"CafeTable", {}};
    // The leg, and the top.
    table.Add("Smooth",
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
        "Smooth",
        Lathe({{0, 0.715f}, {0.36f, 0.715f}, {0.37f, 0.725f}, {0.37f, 0.738f}, {0.36f, 0.745f}, {0, 0.745f}},
              22, 50),
        VaryColour(Oak, 3));

    // Two cups and a candle.
    for (const auto& [x, z] : {std::pair{0.17f, 0.08f}, {-0.15f, -0.10f}}) {
        table.Add("Rough",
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
    table.AddUnlit(
        Lathe({{0, 0.746f}, {0.032f, 0.746f}, {0.036f, 0.80f}, {0, 0.80f}}, 10, 40).Move({0.02f, 0, 0.02f}),
        WarmGlass);

    table.AddBoxCollider({-0.36f, 0, -0.36f}, {0.36f, 0.75f, 0.36f});
    return table.BakeOcclusion(0.5f);
}

Prop CafeChair() {
    Prop chair{"CafeChair", {}};
    const Colour paint{0.36f, 0.47f, 0.45f, 1};

    // The boards of the seat and of the back.
    for (int i = 0; i < 4; ++i)
        chair.Add("Smooth",
                  Slab({-0.20f, 0.44f, -0.20f + 0.102f * i}, {0.20f, 0.462f, -0.112f + 0.102f * i}, 0),
                  VaryColour(Oak, 40 + i));
    for (int i = 0; i < 2; ++i)
        chair.Add("Smooth",
                  Slab({-0.19f, 0.66f + 0.10f * i, -0.262f - 0.02f * i},
                       {0.19f, 0.735f + 0.10f * i, -0.244f - 0.02f * i}, 0),
                  VaryColour(Oak, 50 + i));

    // On each side: the front leg, the back with its leg, and the bar below the seat.
    for (const float x : {-0.185f, 0.185f}) {
        chair.Add("Smooth", Rod({{x * 1.08f, 0, 0.22f}, {x, 0.44f, 0.17f}}, 0.012f, 4), paint);
        chair.Add(
            "Smooth",
            Rod(CurveThrough({{x * 1.08f, 0, -0.25f}, {x, 0.44f, -0.20f}, {x, 0.86f, -0.29f}}, 2), 0.012f, 4),
            paint);
        chair.Add("Smooth", Rod({{x, 0.435f, 0.17f}, {x, 0.435f, -0.20f}}, 0.010f, 4), paint);
    }

    chair.AddBoxCollider({-0.21f, 0, -0.24f}, {0.21f, 0.46f, 0.21f});
    chair.AddBoxCollider({-0.21f, 0.46f, -0.30f}, {0.21f, 0.86f, -0.22f});
    return chair.BakeOcclusion(0.4f);
}

Prop Parasol(const std::string& name, Colour colour) {
    Prop parasol{name, {}};
    // The pole, on a heavy foot.
    parasol.Add("Smooth",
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

    // The cloth, in panels of two colours.
    constexpr int Sides = 8;
    const auto corner = [](int i, float radius, float y) {
        const float turn = 6.2831853f * i / Sides;
        return Vector3{std::sin(turn) * radius, y, std::cos(turn) * radius};
    };
    for (int i = 0; i < Sides; ++i) {
        // Each panel of cloth sags between its ribs, and has a short valance.
        Surface outside;
        const Vector3 top{0, 2.60f, 0}, a = corner(i, 1.45f, 2.12f), b = corner(i + 1, 1.45f, 2.12f);
        const Vector3 low = (a + b) * 0.5f + Vector3{0, -0.05f, 0}, drop{0, -0.17f, 0};
        for (const Vector3& position : {top, a, low, b, a + drop, low + drop, b + drop})
            outside.Add(position);
        outside.AddTriangle(0, 1, 2);
        outside.AddTriangle(0, 2, 3);
        outside.AddQuad(1, 4, 5, 2);
        outside.AddQuad(2, 5, 6, 3);
        Surface inside = Surface(outside).Flip();
        inside.Move({0, -0.006f, 0});
        const Colour own = i % 2 ? Colour{0.93f, 0.89f, 0.81f, 1} : colour;
        parasol.Add("Soft", outside.ComputeNormals(40).Paint(Colour::White()), own);
        parasol.Add("Soft", inside.ComputeNormals(40).Paint(Colour{0.75f, 0.75f, 0.75f, 0.5f}), own);
    }

    // The colliders are so high that nobody can jump onto the parasol from a table.
    parasol.AddBoxCollider({-0.15f, 0, -0.15f}, {0.15f, 2.6f, 0.15f});
    parasol.AddBoxCollider({-1.3f, 1.95f, -1.3f}, {1.3f, 2.6f, 1.3f});
    parasol.AddInvisibleWall({-1.2f, 2.6f, -1.2f}, {1.2f, 4.2f, 1.2f});
    return parasol;
}

Prop PaperLantern(float radius, float tall, Colour paper) {
    Prop lantern;
    // The paper is brightest near the candle.
    Surface body = Lathe({{radius * 0.45f, -tall},
                          {radius * 0.92f, -tall * 0.55f},
                          {radius, 0},
                          {radius * 0.92f, tall * 0.55f},
                          {radius * 0.45f, tall}},
                         8, 180);
    body.Paint([&](Vector3 p, Vector3) {
        const float bright = 1 - 0.42f * std::fabs(p.y / tall + 0.15f);
        return Colour{std::min(1.0f, bright * 1.15f), bright, bright * 0.92f, 1};
    });
    lantern.AddUnlit(std::move(body), paper);

    // A dark ring at the top and at the bottom.
    for (const float side : {-1.0f, 1.0f}) {
        lantern.AddUnlit(
            Lathe({{radius * 0.48f, -0.018f}, {radius * 0.48f, 0.018f}}, 8, 50).Move({0, tall * side, 0}),
            {0.16f, 0.10f, 0.08f, 1});
    }

    // Extend the collider downwards, so that the lantern fades when it hides the player. The camera casts its
    // rays to the player's knees, and would miss the lantern itself.
    constexpr float Below = 0.4f;
    lantern.AddCameraBox({-radius, -tall - Below, -radius}, {radius, tall, radius});
    return lantern;
}

Prop FairyLights(const std::string& name, const std::vector<Vector3>& poles, float sag) {
    Prop lights{name, {}};
    for (size_t i = 1; i < poles.size(); ++i) {
        // Divide the wire into `count` pieces of at least 0.75 m. A lamp or a lantern hangs between each two.
        const Vector3 a = poles[i - 1], b = poles[i];
        const int count = std::max(2, static_cast<int>(Distance(a, b) / 0.75f));
        std::vector<Vector3> wire;
        for (int k = 0; k <= count; ++k) {
            const float t = static_cast<float>(k) / count;
            const Vector3 position = Lerp(a, b, t) - Vector3{0, sag * 4 * t * (1 - t), 0};
            wire.push_back(position);
            const bool isAtPole = k == 0 || k == count;
            if (isAtPole) continue;

            const bool isLantern = k % 5 == 3;
            if (isLantern) {
                const Colour papers[] = {
                    {1.0f, 0.46f, 0.27f, 1}, {1.0f, 0.84f, 0.56f, 1}, {1.0f, 0.66f, 0.36f, 1}};
                const Prop lantern = PaperLantern(0.17f, 0.15f + 0.04f * (k % 2), papers[(k + i) % 3]);
                const Vector3 middle = position - Vector3{0, 0.24f, 0};
                lights.Add(lantern, Matrix::Compose(middle, {}, Vector3::One()));
                lights.colliders.push_back(lantern.colliders[0]);
                lights.colliders.back().middle += middle;
            } else {
                lights.AddUnlit(Lathe({{0, -0.085f}, {0.029f, -0.055f}, {0, -0.018f}}, 4, 180).Move(position),
                                WarmGlass);
            }
        }
        lights.Add("Smooth", Rod(wire, 0.008f, 3), Iron);
    }
    return lights;
}

namespace {

constexpr Colour StillWater{0.36f, 0.54f, 0.60f, 1};

/// The path of a thin jet of water, seen from the side. `from`, `to`: distances from the fountain's middle.
/// `top`, `bottom`: heights.
struct JetPath {
    float from, top, to, bottom;
};

/// Adds a jet that falls in the direction `turn`. `width` is half its thickness at the top.
void AddJet(Prop& fountain, float turn, const JetPath& jetPath, float width) {
    const auto [from, top, to, bottom] = jetPath;
    std::vector<Vector3> path;
    constexpr int Pieces = 7;
    for (int i = 0; i <= Pieces; ++i) {
        const float t = static_cast<float>(i) / Pieces, out = Lerp(from, to, t);
        path.push_back(
            {std::sin(turn) * out, top + 0.16f * t - (top - bottom + 0.16f) * t * t, std::cos(turn) * out});
    }

    // The jet gets thicker on its way down.
    const auto halfSize = [=](float t) { return Vector2{width * (1 + 0.7f * t), width * (1 + 0.7f * t)}; };
    const auto normal = [=](Vector3) { return Vector3{std::cos(turn), 0, -std::sin(turn)}; };
    constexpr int Sides = 4;
    Surface jet = Sweep(SectionsAlong(path, halfSize, normal), Sides);
    jet.coordinates.clear();
    fountain.Add("Water", jet.Paint(Colour::White()));
}

/// Adds the water in the two bowls, and thin jets that fall from the top into the upper bowl, from there into
/// the lower one, and on into the basin.
void AddWater(Prop& fountain) {
    fountain.Add("Water", Lathe({{0.99f, 1.405f}, {0, 1.405f}}, 24), StillWater);
    fountain.Add("Water", Lathe({{0.47f, 2.12f}, {0, 2.12f}}, 16), StillWater);

    // From the lower bowl into the basin, from the upper bowl into the lower one, and from the top.
    constexpr JetPath LowerJet{1.02f, 1.42f, 1.62f, 0.46f}, UpperJet{0.50f, 2.12f, 0.80f, 1.41f},
        TopJet{0.01f, 2.45f, 0.30f, 2.13f};
    for (int i = 0; i < 12; ++i) AddJet(fountain, 6.2831853f * i / 12, LowerJet, 0.016f);
    for (int i = 0; i < 8; ++i) AddJet(fountain, 6.2831853f * (i + 0.5f) / 8, UpperJet, 0.012f);
    for (int i = 0; i < 6; ++i) AddJet(fountain, 6.2831853f * i / 6, TopJet, 0.010f);
}

}  // namespace

Prop Fountain() {
    Prop fountain{"Fountain", {}};
    fountain.Add("Rough",
                 Lathe({{2.95f, 0},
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
                       40, 35),
                 Limestone);
    // Do this before adding the water, so that the water doesn't shade the stone.
    fountain.BakeOcclusion(1.5f);

    // Lamps below the surface light the water from within, and the bowls from below.
    Surface shine = Lathe({{2.22f, 0.21f}, {1.5f, 0.21f}, {0.7f, 0.21f}}, 24);
    shine.Paint([](Vector3 p, Vector3) {
        const float bright = 1 - 0.45f * std::fabs(std::hypot(p.x, p.z) - 1.5f);
        return Colour{0.42f * bright, 0.78f * bright, 0.80f * bright, 1};
    });
    fountain.AddUnlit(std::move(shine));
    // The light is pale, since faces would look ill in a stronger blue.
    fountain.lamps.push_back(
        {.position = {0, 0.62f, 0}, .colour = {0.78f, 0.90f, 1.0f, 1}, .intensity = 3, .range = 5});
    fountain.Add("Water", Lathe({{2.225f, 0.46f}, {0, 0.46f}}, 36), StillWater);

    // An invisible pillar keeps people from jumping into the fountain.
    fountain.AddPillarCollider({}, 2.65f, 6);
    fountain.colliders.back().isIgnoredByCamera = true;
    return fountain;
}

Prop FountainBowls() {
    Prop bowls{"FountainBowls", {}};
    const auto addStone = [&](const std::vector<Vector2>& outline, int sides, float crease = 40) {
        bowls.Add("Rough", Lathe(outline, sides, crease), Limestone);
    };
    // The column with the lower bowl, the upper bowl, and the ornament on top.
    addStone({{0.62f, 0.20f},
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
             32);
    addStone({{0.17f, 1.30f},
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
             24);
    addStone({{0.07f, 2.06f}, {0.09f, 2.16f}, {0.05f, 2.24f}, {0.08f, 2.32f}, {0.05f, 2.42f}, {0, 2.45f}}, 14,
             60);

    bowls.BakeOcclusion(1.5f);
    AddWater(bowls);
    bowls.AddPillarCollider({0, 0.2f, 0}, 0.9f, 2.3f);
    return bowls;
}

Prop Stairs(const std::string& name, float width, int count) {
    Prop stairs{name, {}};
    const int pieces = std::max(1, static_cast<int>(width / 2));
    for (int i = 0; i < count; ++i) {
        // The last step is shorter, since it ends where the upper floor begins.
        const bool isLast = i + 1 == count;
        const float z = 0.34f * i, y = 0.15f * i, deep = isLast ? 0.24f : 0.40f;
        for (int piece = 0; piece < pieces; ++piece) {
            const float x = -width / 2 + width * piece / pieces, to = x + width / pieces;
            // The outer pieces reach down to the ground, since people see them from the side.
            const bool isOuter = piece == 0 || piece + 1 == pieces;
            const float foot = isOuter ? 0 : y;
            stairs.Add("Rough", Plank({x + 0.004f, foot, z}, {to - 0.004f, y + 0.15f, z + deep}, 0.012f),
                       VaryColour(Limestone, static_cast<uint32_t>(i * 37 + piece * 5), 0.05f));
        }
    }

    // The collider is a slope, so that people glide up and don't stumble at each step. Its upper side leads
    // from the foot of the steps to their head.
    constexpr float Thick = 0.2f;
    const float run = 0.34f * count, rise = 0.15f * count, slope = std::atan2(rise, run);
    const Vector3 euler{-slope * engine::RadiansToDegrees, 0, 0};
    stairs.colliders.push_back(
        {.middle = Vector3{0, rise / 2, run / 2} - Quaternion::Euler(euler) * Vector3{0, Thick / 2, 0},
         .size = {width, Thick, std::hypot(rise, run)},
         .floor = true,
         .euler = euler});
    return stairs.BakeOcclusion(0.6f);
}

Prop Balustrade(const std::string& name, float length) {
    Prop railing{name, {}};
    const float half = length / 2;
    // Divide the rails into pieces, because shade is stored for each vertex. Otherwise, the shade at the
    // posts would spread along the whole rail.
    const float ends[] = {0.17f - half, 0.55f - half, half - 0.55f, half - 0.17f};
    for (int i = 0; i < 3; ++i) {
        const float from = ends[i], to = ends[i + 1];
        railing.Add("Rough", Slab({from, 0, -0.13f}, {to, 0.14f, 0.13f}), Limestone);
        railing.Add("Rough", Slab({from, 0.84f, -0.14f}, {to, 0.96f, 0.14f}), Limestone);
    }

    // The small pillars, and the posts at both ends.
    const int count = static_cast<int>(length / 0.40f);
    for (int i = 0; i < count; ++i) {
        const float x = -half + length * (i + 0.5f) / count;
        railing.Add("Rough",
                    Lathe({{0.055f, 0.14f}, {0.085f, 0.34f}, {0.038f, 0.66f}, {0.060f, 0.84f}}, 6, 60)
                        .Move({x, 0, 0}),
                    Limestone);
    }
    for (const float x : {-half, half}) {
        railing.Add("Rough", Slab({x - 0.17f, 0, -0.17f}, {x + 0.17f, 1.02f, 0.17f}, 0.02f), Limestone);
        railing.Add("Rough", Slab({x - 0.21f, 1.02f, -0.21f}, {x + 0.21f, 1.10f, 0.21f}), Limestone);
    }

    // Begin the collider at the foot of the terrace. At the terrace's edge, the railing must also stop people
    // who come from below.
    constexpr float Edge = 0.75f;
    railing.AddBoxCollider({-half - 0.2f, -Edge, -0.2f}, {half + 0.2f, 1.1f, 0.2f});
    return railing.BakeOcclusion(0.6f);
}

}  // namespace content
