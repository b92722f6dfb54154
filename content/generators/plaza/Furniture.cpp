#include "content/generators/plaza/Furniture.h"

#include <algorithm>
#include <cmath>

#include "content/generators/plaza/Palette.h"
#include "content/generators/shape/Sweep.h"

namespace content {

/// Returns a bench along x. People on it look towards z > 0.
Prop Bench() {
    Prop bench{.name = "Bench"};
    const float halfWidth = 0.90f;

    // The boards of the seat, then those of the back, which leans backwards.
    for (int i = 0; i < 4; ++i) {
        const float z = -0.20f + 0.115f * i;
        bench.Add("Smooth", Slab({-halfWidth, 0.425f, z}, {halfWidth, 0.455f, z + 0.100f}),
                  VaryColour(Oak, /*seed=*/11 + i));
    }
    for (int i = 0; i < 3; ++i) {
        const float y = 0.545f + 0.115f * i, backZ = -0.245f - 0.022f * i;
        bench.Add("Smooth", Slab({-halfWidth, y, backZ - 0.014f}, {halfWidth, y + 0.095f, backZ + 0.014f}),
                  VaryColour(Oak, /*seed=*/21 + i));
    }

    // The iron frame on each side: both legs, the bar below the seat, and the armrest.
    for (const float x : {-0.70f, 0.70f}) {
        // Adds a rod to this side of the bench. The x of `path` has no effect.
        const auto addRod = [&](std::vector<Vector3> path) {
            for (Vector3& position : path) position.x = x;
            bench.Add("Smooth", Rod(path, 0.018f, /*sides=*/4), Iron);
        };
        addRod({{0, 0, 0.24f}, {0, 0.22f, 0.19f}, {0, 0.41f, 0.22f}});
        addRod({{0, 0, -0.28f}, {0, 0.22f, -0.21f}, {0, 0.42f, -0.235f}, {0, 0.87f, -0.315f}});
        addRod({{0, 0.41f, 0.22f}, {0, 0.42f, -0.235f}});
        addRod({{0, 0.42f, 0.20f}, {0, 0.60f, 0.215f}, {0, 0.66f, 0.10f}, {0, 0.66f, -0.27f}});
    }

    bench.AddBoxCollider({-0.95f, 0, -0.30f}, {0.95f, 0.46f, 0.26f});
    bench.AddBoxCollider({-0.95f, 0.46f, -0.34f}, {0.95f, 0.88f, -0.22f});
    return bench.BakeOcclusion(/*reach=*/0.5f);
}

/// Returns a frame that hangs on a wall and shows `pictures` pictures side by side.
Prop PhotoFrame(const std::string& name, int pictures) {
    // `Gap`: space around each picture.
    constexpr float PictureHeight = 0.30f, PictureWidth = 0.22f, Gap = 0.04f, WoodThickness = 0.03f;
    Prop frame{.name = name};
    frame.hangs = true;  // people can see all of its sides, so all of its triangles are needed
    const float halfWidth = (pictures * (PictureWidth + Gap) + Gap) / 2;

    // The white card, and on it a blue field for each picture.
    frame.Add("Smooth",
              Slab({-halfWidth, -PictureHeight / 2 - Gap, 0}, {halfWidth, PictureHeight / 2 + Gap, 0.012f}),
              {0.96f, 0.93f, 0.86f, 1});
    for (int i = 0; i < pictures; ++i) {
        const float left = Gap - halfWidth + i * (PictureWidth + Gap);
        frame.Add("Smooth",
                  Slab({left, -PictureHeight / 2, 0.012f}, {left + PictureWidth, PictureHeight / 2, 0.014f}),
                  {0.55f, 0.70f, 0.80f, 1});
    }

    // The frame: in each round, one of its upright sides and one of its level sides.
    for (const float side : {-1.0f, 1.0f}) {
        const float x = halfWidth * side, y = (PictureHeight / 2 + Gap) * side;
        frame.Add("Smooth",
                  Slab({x - WoodThickness / 2, -PictureHeight / 2 - Gap, 0},
                       {x + WoodThickness / 2, PictureHeight / 2 + Gap, 0.03f}),
                  Oak);
        frame.Add("Smooth",
                  Slab({-halfWidth - WoodThickness / 2, y - WoodThickness / 2, 0},
                       {halfWidth + WoodThickness / 2, y + WoodThickness / 2, 0.03f}),
                  Oak);
    }
    return frame;
}

/// Returns the frame of the big screen. The theatre's playbill on it is visible only while the screen shows
/// nothing.
Prop BigScreenFrame() {
    constexpr float HalfWidth = BigScreenWidth / 2, HalfHeight = BigScreenHeight / 2, FrameWidth = 0.12f;
    Prop frame{.name = "ShowFrame"};
    const float lowerEdge = BigScreenMiddle - HalfHeight - FrameWidth;
    frame.Add(
        "Smooth",
        Slab({-HalfWidth - FrameWidth, lowerEdge, 0.02f},
             {HalfWidth + FrameWidth, BigScreenMiddle + HalfHeight + FrameWidth, 0.14f}, /*bevel=*/0.03f),
        Iron);
    // Two legs, each with a foot.
    for (const float side : {-1.0f, 1.0f}) {
        const float x = side * (HalfWidth - 0.3f);
        frame.Add("Smooth", Slab({x - 0.07f, 0, 0.03f}, {x + 0.07f, lowerEdge, 0.13f}), Iron);
        frame.Add("Smooth", Slab({x - 0.09f, 0, -0.35f}, {x + 0.09f, 0.07f, 0.4f}), Iron);
    }
    AddPlaybill(frame, {0, BigScreenMiddle, 0.012f}, /*backZ=*/0.148f, BigScreenWidth);

    // The collider is so high that nobody can jump over the screen from the terrace.
    frame.AddBoxCollider({-HalfWidth - FrameWidth, 0, -0.3f}, {HalfWidth + FrameWidth, 5, 0.4f});
    return frame;
}

/// Adds the theatre's playbill to both sides of a board. `middle` is the playbill's middle on the front; its
/// x must be 0. `backZ` is the playbill's z on the back.
void AddPlaybill(Prop& board, Vector3 middle, float backZ, float width) {
    // The playbill's format is 16:9.
    const float halfWidth = width / 2, halfHeight = width * 9 / 32;
    Surface sheet =
        Panel(middle - Vector3{halfWidth, halfHeight, 0}, {0, 2 * halfHeight, 0}, {2 * halfWidth, 0, 0});
    sheet.coordinates.clear();
    for (const Vector3& position : sheet.positions) {
        const Vector3 fromMiddle = position - middle;
        sheet.coordinates.push_back(
            {0.5f + fromMiddle.x / (2 * halfWidth), 0.5f + fromMiddle.y / (2 * halfHeight)});
    }
    board.Add("Playbill", sheet);

    // The same sheet on the back, turned around. The rotation changes its z from `middle.z` to -`middle.z`.
    const Quaternion rotation = Quaternion::Euler({0, 180, 0});
    board.Add("Playbill",
              sheet.Transform(Matrix::Compose({0, 0, backZ + middle.z}, rotation, Vector3::One())));
}

/// Returns an old street lamp with its light.
Prop StreetLamp() {
    Prop lamp{.name = "StreetLamp"};
    const float lightHeight = StreetLampHeight;

    // The post, the glass, and the hat.
    lamp.Add("Smooth",
             Lathe({{0.17f, 0},
                    {0.17f, 0.06f},
                    {0.13f, 0.12f},
                    {0.12f, 0.42f},
                    {0.075f, 0.57f},
                    {0.048f, 0.75f},
                    {0.042f, lightHeight - 0.62f},
                    {0.064f, lightHeight - 0.56f},
                    {0.036f, lightHeight - 0.48f},
                    {0.036f, lightHeight - 0.30f},
                    {0.12f, lightHeight - 0.22f}},
                   /*sides=*/8, /*creaseDegrees=*/35),
             Iron);
    lamp.AddUnlit(
        Lathe({{0, lightHeight - 0.21f}, {0.095f, lightHeight - 0.21f}, {0.16f, lightHeight + 0.12f}},
              /*sides=*/10, /*creaseDegrees=*/60),
        WarmGlass);
    lamp.Add("Smooth",
             Lathe({{0, lightHeight + 0.11f},
                    {0.20f, lightHeight + 0.11f},
                    {0.20f, lightHeight + 0.14f},
                    {0.10f, lightHeight + 0.24f},
                    {0.035f, lightHeight + 0.28f},
                    {0, lightHeight + 0.34f}},
                   /*sides=*/8, /*creaseDegrees=*/35),
             Iron);

    // The four bars that hold the glass.
    constexpr float EighthOfCircle = 0.785f;  // rounded
    for (int i = 0; i < 4; ++i) {
        const float angle = QuarterCircle * i + EighthOfCircle, cosine = std::cos(angle),
                    sine = std::sin(angle);
        lamp.Add("Smooth",
                 Rod({{cosine * 0.10f, lightHeight - 0.22f, sine * 0.10f},
                      {cosine * 0.168f, lightHeight + 0.12f, sine * 0.168f}},
                     0.010f, /*sides=*/3),
                 Iron);
    }
    // A short bar across the post, for decoration.
    lamp.Add("Smooth",
             Rod({{-0.30f, lightHeight - 0.66f, 0}, {0.30f, lightHeight - 0.66f, 0}}, 0.014f, /*sides=*/4),
             Iron);

    lamp.lamps.push_back({.position = {0, lightHeight - 0.05f, 0},
                          .colour = {1.0f, 0.74f, 0.44f, 1},
                          .intensity = 4.5f,
                          .range = 9});
    lamp.AddBoxCollider({-0.16f, 0, -0.16f}, {0.16f, 4.5f, 0.16f});
    return lamp;
}

/// Returns a round café table with two cups and a candle.
Prop CafeTable() {
    Prop table{.name = "CafeTable"};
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
                    /*sides=*/16, /*creaseDegrees=*/35),
              Iron);
    table.Add(
        "Smooth",
        Lathe({{0, 0.715f}, {0.36f, 0.715f}, {0.37f, 0.725f}, {0.37f, 0.738f}, {0.36f, 0.745f}, {0, 0.745f}},
              /*sides=*/22, /*creaseDegrees=*/50),
        VaryColour(Oak, /*seed=*/3));

    // Two cups, and a candle in a glass, which glows.
    for (const auto& [x, z] : {std::pair{0.17f, 0.08f}, {-0.15f, -0.10f}}) {
        table.Add("Rough",
                  Lathe({{0, 0.746f},
                         {0.055f, 0.748f},
                         {0.065f, 0.755f},
                         {0.030f, 0.754f},
                         {0.036f, 0.80f},
                         {0.030f, 0.80f},
                         {0, 0.785f}},
                        /*sides=*/12, /*creaseDegrees=*/40)
                      .Move({x, 0, z}),
                  {0.95f, 0.94f, 0.92f, 1});
    }
    table.AddUnlit(Lathe({{0, 0.746f}, {0.032f, 0.746f}, {0.036f, 0.80f}, {0, 0.80f}}, /*sides=*/10,
                         /*creaseDegrees=*/40)
                       .Move({0.02f, 0, 0.02f}),
                   WarmGlass);

    table.AddBoxCollider({-0.36f, 0, -0.36f}, {0.36f, 0.75f, 0.36f});
    return table.BakeOcclusion(/*reach=*/0.5f);
}

/// Returns a café chair. People on it look towards z > 0.
Prop CafeChair() {
    Prop chair{.name = "CafeChair"};
    const Colour paint{0.36f, 0.47f, 0.45f, 1};

    // The boards of the seat and of the back.
    for (int i = 0; i < 4; ++i)
        chair.Add(
            "Smooth",
            Slab({-0.20f, 0.44f, -0.20f + 0.102f * i}, {0.20f, 0.462f, -0.112f + 0.102f * i}, /*bevel=*/0),
            VaryColour(Oak, /*seed=*/40 + i));
    for (int i = 0; i < 2; ++i)
        chair.Add("Smooth",
                  Slab({-0.19f, 0.66f + 0.10f * i, -0.262f - 0.02f * i},
                       {0.19f, 0.735f + 0.10f * i, -0.244f - 0.02f * i}, /*bevel=*/0),
                  VaryColour(Oak, /*seed=*/50 + i));

    // On each side: the front leg, the back with its leg, and the bar below the seat.
    for (const float x : {-0.185f, 0.185f}) {
        const float footX = x * 1.08f;  // the legs spread towards the ground
        chair.Add("Smooth", Rod({{footX, 0, 0.22f}, {x, 0.44f, 0.17f}}, 0.012f, /*sides=*/4), paint);
        chair.Add(
            "Smooth",
            Rod(CurveThrough({{footX, 0, -0.25f}, {x, 0.44f, -0.20f}, {x, 0.86f, -0.29f}}, /*between=*/2),
                0.012f, /*sides=*/4),
            paint);
        chair.Add("Smooth", Rod({{x, 0.435f, 0.17f}, {x, 0.435f, -0.20f}}, 0.010f, /*sides=*/4), paint);
    }

    chair.AddBoxCollider({-0.21f, 0, -0.24f}, {0.21f, 0.46f, 0.21f});
    chair.AddBoxCollider({-0.21f, 0.46f, -0.30f}, {0.21f, 0.86f, -0.22f});
    return chair.BakeOcclusion(/*reach=*/0.4f);
}

/// Returns a parasol with panels of `colour` and white.
Prop Parasol(const std::string& name, Colour colour) {
    Prop parasol{.name = name};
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
                      /*sides=*/12, /*creaseDegrees=*/35),
                {0.80f, 0.78f, 0.74f, 1});

    // The cloth, in panels of two colours.
    constexpr int Sides = 8;
    const auto cornerAt = [](int i, float radius, float y) {
        const float angle = FullCircle * i / Sides;
        return Vector3{std::sin(angle) * radius, y, std::cos(angle) * radius};
    };
    for (int i = 0; i < Sides; ++i) {
        // Each panel of cloth sags between its ribs, and has a short valance that hangs from its edge.
        Surface outside;
        const Vector3 peak{0, 2.60f, 0}, valance{0, -0.17f, 0};
        const Vector3 rib = cornerAt(i, 1.45f, 2.12f), nextRib = cornerAt(i + 1, 1.45f, 2.12f);
        const Vector3 sagging = (rib + nextRib) * 0.5f + Vector3{0, -0.05f, 0};
        for (const Vector3& position :
             {peak, rib, sagging, nextRib, rib + valance, sagging + valance, nextRib + valance})
            outside.Add(position);
        // The vertices: 0 is the peak, 1 to 3 are on the lower edge, and 4 to 6 on the valance's edge.
        outside.AddTriangle(0, 1, 2);
        outside.AddTriangle(0, 2, 3);
        outside.AddQuad(1, 4, 5, 2);
        outside.AddQuad(2, 5, 6, 3);
        // The inside is darker, and sees less of the sky: the alpha of a vertex colour says how much.
        Surface inside = Surface(outside).Flip();
        inside.Move({0, -0.006f, 0});
        const Colour panelColour = i % 2 ? Colour{0.93f, 0.89f, 0.81f, 1} : colour;
        parasol.Add("Soft", outside.ComputeNormals(/*creaseDegrees=*/40).Paint(Colour::White()), panelColour);
        parasol.Add("Soft",
                    inside.ComputeNormals(/*creaseDegrees=*/40).Paint(Colour{0.75f, 0.75f, 0.75f, 0.5f}),
                    panelColour);
    }

    // The colliders are so high that nobody can jump onto the parasol from a table.
    parasol.AddBoxCollider({-0.15f, 0, -0.15f}, {0.15f, 2.6f, 0.15f});
    parasol.AddBoxCollider({-1.3f, 1.95f, -1.3f}, {1.3f, 2.6f, 1.3f});
    parasol.AddInvisibleWall({-1.2f, 2.6f, -1.2f}, {1.2f, 4.2f, 1.2f});
    return parasol;
}

/// Returns a paper lantern with its middle at the origin. Its only collider is for the camera.
Prop PaperLantern(float radius, float halfHeight, Colour paper) {
    Prop lantern;
    // The paper is brightest near the candle, a little below the middle.
    Surface body = Lathe({{radius * 0.45f, -halfHeight},
                          {radius * 0.92f, -halfHeight * 0.55f},
                          {radius, 0},
                          {radius * 0.92f, halfHeight * 0.55f},
                          {radius * 0.45f, halfHeight}},
                         /*sides=*/8, /*creaseDegrees=*/180);
    body.Paint([&](Vector3 position, Vector3) {
        const float brightness = 1 - 0.42f * std::fabs(position.y / halfHeight + 0.15f);
        return Colour{std::min(1.0f, brightness * 1.15f), brightness, brightness * 0.92f, 1};
    });
    lantern.AddUnlit(std::move(body), paper);

    // A dark ring at the top and at the bottom.
    for (const float side : {-1.0f, 1.0f}) {
        lantern.AddUnlit(
            Lathe({{radius * 0.48f, -0.018f}, {radius * 0.48f, 0.018f}}, /*sides=*/8, /*creaseDegrees=*/50)
                .Move({0, halfHeight * side, 0}),
            {0.16f, 0.10f, 0.08f, 1});
    }

    // A prop fades while its collider is in the way of the camera's rays. They lead to the player's knees,
    // and would miss a lantern that hides the player. So extend its collider downwards.
    constexpr float ColliderBelow = 0.4f;
    lantern.AddCameraBox({-radius, -halfHeight - ColliderBelow, -radius}, {radius, halfHeight, radius});
    return lantern;
}

/// Returns a wire with small lamps and lanterns. It runs from pole to pole, and sags by `sag` metres in
/// between.
Prop FairyLights(const std::string& name, const std::vector<Vector3>& poles, float sag) {
    Prop lights{.name = name};
    for (size_t i = 1; i < poles.size(); ++i) {
        // Divide the wire into pieces of at least 0.75 m. A lamp or a lantern hangs from each joint.
        const Vector3 start = poles[i - 1], end = poles[i];
        const int pieces = std::max(2, static_cast<int>(Distance(start, end) / 0.75f));
        std::vector<Vector3> wire;
        for (int joint = 0; joint <= pieces; ++joint) {
            const float t = static_cast<float>(joint) / pieces;
            const float drop = sag * 4 * t * (1 - t);  // 0 at the poles, `sag` in the middle
            const Vector3 position = Lerp(start, end, t) - Vector3{0, drop, 0};
            wire.push_back(position);
            // Nothing hangs from the wire's ends.
            const bool isAtPole = joint == 0 || joint == pieces;
            if (isAtPole) continue;

            const bool isLantern = joint % 5 == 3;
            if (isLantern) {
                const Colour papers[] = {
                    {1.0f, 0.46f, 0.27f, 1}, {1.0f, 0.84f, 0.56f, 1}, {1.0f, 0.66f, 0.36f, 1}};
                const Prop lantern =
                    PaperLantern(/*radius=*/0.17f, 0.15f + 0.04f * (joint % 2), papers[(joint + i) % 3]);
                const Vector3 middle = position - Vector3{0, 0.24f, 0};
                lights.Add(lantern, Matrix::Compose(middle, {}, Vector3::One()));
                // Add() leaves out colliders. Add the lantern's own one, which lets it fade when it hides the
                // player.
                lights.colliders.push_back(lantern.colliders[0]);
                lights.colliders.back().middle += middle;
            } else {
                lights.AddUnlit(
                    Lathe({{0, -0.085f}, {0.029f, -0.055f}, {0, -0.018f}}, /*sides=*/4, /*creaseDegrees=*/180)
                        .Move(position),
                    WarmGlass);
            }
        }
        lights.Add("Smooth", Rod(wire, 0.008f, /*sides=*/3), Iron);
    }
    return lights;
}

namespace {

constexpr Colour StillWater{0.36f, 0.54f, 0.60f, 1};

/// The path of a thin jet of water, seen from the side: distances from the fountain's middle, and heights.
struct JetPath {
    float startDistance, startHeight, endDistance, endHeight;
};

/// Adds a thin jet of water. `angle`: the direction in which it falls, in radians. `radius`: its radius at
/// the top, in metres.
void AddJet(Prop& fountain, float angle, const JetPath& jetPath, float radius) {
    const auto [startDistance, startHeight, endDistance, endHeight] = jetPath;
    // The path is a parabola. `Lift` makes it rise a little at first.
    constexpr float Lift = 0.16f;
    std::vector<Vector3> path;
    constexpr int Pieces = 7;
    for (int i = 0; i <= Pieces; ++i) {
        const float t = static_cast<float>(i) / Pieces, distance = Lerp(startDistance, endDistance, t);
        path.push_back({std::sin(angle) * distance,
                        startHeight + Lift * t - (startHeight - endHeight + Lift) * t * t,
                        std::cos(angle) * distance});
    }

    // The jet gets thicker on its way down.
    const auto halfSize = [=](float t) { return Vector2{radius * (1 + 0.7f * t), radius * (1 + 0.7f * t)}; };
    // SectionsAlong() needs a direction that is never parallel to the path.
    const auto sideways = [=](Vector3) { return Vector3{std::cos(angle), 0, -std::sin(angle)}; };
    constexpr int Sides = 4;
    Surface jet = Sweep(SectionsAlong(path, halfSize, sideways), Sides);
    jet.coordinates.clear();  // the material has no texture
    fountain.Add("Water", jet.Paint(Colour::White()));
}

/// Adds the water in the two bowls, and thin jets that fall from the top into the upper bowl, from there into
/// the lower one, and on into the basin.
void AddWater(Prop& fountain) {
    fountain.Add("Water", Lathe({{0.99f, 1.405f}, {0, 1.405f}}, /*sides=*/24), StillWater);
    fountain.Add("Water", Lathe({{0.47f, 2.12f}, {0, 2.12f}}, /*sides=*/16), StillWater);

    // From the lower bowl into the basin, from the upper bowl into the lower one, and from the top.
    constexpr JetPath LowerJet{1.02f, 1.42f, 1.62f, 0.46f}, UpperJet{0.50f, 2.12f, 0.80f, 1.41f},
        TopJet{0.01f, 2.45f, 0.30f, 2.13f};
    for (int i = 0; i < 12; ++i) AddJet(fountain, FullCircle * i / 12, LowerJet, /*radius=*/0.016f);
    for (int i = 0; i < 8; ++i) AddJet(fountain, FullCircle * (i + 0.5f) / 8, UpperJet, /*radius=*/0.012f);
    for (int i = 0; i < 6; ++i) AddJet(fountain, FullCircle * i / 6, TopJet, /*radius=*/0.010f);
}

}  // namespace

/// Returns the fountain's basin. FountainBowls() has the rest of the fountain.
Prop Fountain() {
    Prop fountain{.name = "Fountain"};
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
                       /*sides=*/40, /*creaseDegrees=*/35),
                 Limestone);
    // Do this before adding the water, so that the water doesn't shade the stone.
    fountain.BakeOcclusion(/*reach=*/1.5f);

    // Lamps below the surface light the water from within, and the bowls from below.
    Surface shine = Lathe({{2.22f, 0.21f}, {1.5f, 0.21f}, {0.7f, 0.21f}}, /*sides=*/24);
    shine.Paint([](Vector3 position, Vector3) {
        constexpr float BrightestRadius = 1.5f;
        const float brightness = 1 - 0.45f * std::fabs(std::hypot(position.x, position.z) - BrightestRadius);
        return Colour{0.42f * brightness, 0.78f * brightness, 0.80f * brightness, 1};
    });
    fountain.AddUnlit(std::move(shine));
    // The light is pale, since faces would look ill in a stronger blue.
    fountain.lamps.push_back(
        {.position = {0, 0.62f, 0}, .colour = {0.78f, 0.90f, 1.0f, 1}, .intensity = 3, .range = 5});
    fountain.Add("Water", Lathe({{2.225f, 0.46f}, {0, 0.46f}}, /*sides=*/36), StillWater);

    // An invisible pillar keeps people from jumping into the fountain.
    fountain.AddPillarCollider(/*foot=*/{}, /*radius=*/2.65f, /*height=*/6);
    fountain.colliders.back().isIgnoredByCamera = true;
    return fountain;
}

/// Returns the column in the middle of the fountain, with its two bowls and the water in them.
Prop FountainBowls() {
    Prop bowls{.name = "FountainBowls"};
    const auto addStone = [&](const std::vector<Vector2>& outline, int sides, float creaseDegrees = 40) {
        bowls.Add("Rough", Lathe(outline, sides, creaseDegrees), Limestone);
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
             /*sides=*/32);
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
             /*sides=*/24);
    addStone({{0.07f, 2.06f}, {0.09f, 2.16f}, {0.05f, 2.24f}, {0.08f, 2.32f}, {0.05f, 2.42f}, {0, 2.45f}},
             /*sides=*/14, /*creaseDegrees=*/60);

    bowls.BakeOcclusion(/*reach=*/1.5f);  // before adding the water, which mustn't shade the stone
    AddWater(bowls);
    bowls.AddPillarCollider({0, 0.2f, 0}, /*radius=*/0.9f, /*height=*/2.3f);
    return bowls;
}

/// Returns `count` steps, which are `width` metres wide along x and rise from the origin towards z > 0.
Prop Stairs(const std::string& name, float width, int count) {
    Prop stairs{.name = name};
    constexpr float StepDepth = 0.34f, StepHeight = 0.15f;
    // Each step consists of stones that are about 2 m wide.
    const int stones = std::max(1, static_cast<int>(width / 2));
    for (int i = 0; i < count; ++i) {
        // Each step continues below the next one. The last step is shorter, since the upper floor begins
        // there.
        const bool isLast = i + 1 == count;
        const float z = StepDepth * i, y = StepHeight * i, depth = isLast ? 0.24f : 0.40f;
        for (int stone = 0; stone < stones; ++stone) {
            const float left = -width / 2 + width * stone / stones, right = left + width / stones;
            // The outer stones reach down to the ground, since people see them from the side.
            const bool isOuter = stone == 0 || stone + 1 == stones;
            const float foot = isOuter ? 0 : y;
            stairs.Add(
                "Rough",
                Plank({left + 0.004f, foot, z}, {right - 0.004f, y + StepHeight, z + depth},
                      /*bevel=*/0.012f),
                VaryColour(Limestone, /*seed=*/static_cast<uint32_t>(i * 37 + stone * 5), /*amount=*/0.05f));
        }
    }

    // The collider is a slope, so that people glide up and don't stumble at each step. Its upper side leads
    // from the foot of the steps to their head.
    constexpr float Thickness = 0.2f;
    const float length = StepDepth * count, height = StepHeight * count, slope = std::atan2(height, length);
    const Vector3 euler{-slope * engine::RadiansToDegrees, 0, 0};
    stairs.colliders.push_back({.middle = Vector3{0, height / 2, length / 2} -
                                          Quaternion::Euler(euler) * Vector3{0, Thickness / 2, 0},
                                .size = {width, Thickness, std::hypot(height, length)},
                                .isFloor = true,
                                .euler = euler});
    return stairs.BakeOcclusion(/*reach=*/0.6f);
}

/// Returns a stone railing along x, with its middle at the origin.
Prop Balustrade(const std::string& name, float length) {
    Prop railing{.name = name};
    const float halfLength = length / 2;
    // Each rail has a short piece at both posts and a long one in the middle. Shade is stored for each
    // vertex, so in a single piece, the posts' shade would spread along the whole rail.
    const float ends[] = {0.17f - halfLength, 0.55f - halfLength, halfLength - 0.55f, halfLength - 0.17f};
    for (int i = 0; i < 3; ++i) {
        const float from = ends[i], to = ends[i + 1];
        railing.Add("Rough", Slab({from, 0, -0.13f}, {to, 0.14f, 0.13f}), Limestone);
        railing.Add("Rough", Slab({from, 0.84f, -0.14f}, {to, 0.96f, 0.14f}), Limestone);
    }

    // The small pillars, and the posts at both ends.
    const int count = static_cast<int>(length / 0.40f);
    for (int i = 0; i < count; ++i) {
        const float x = -halfLength + length * (i + 0.5f) / count;
        railing.Add("Rough",
                    Lathe({{0.055f, 0.14f}, {0.085f, 0.34f}, {0.038f, 0.66f}, {0.060f, 0.84f}}, /*sides=*/6,
                          /*creaseDegrees=*/60)
                        .Move({x, 0, 0}),
                    Limestone);
    }
    for (const float x : {-halfLength, halfLength}) {
        railing.Add("Rough", Slab({x - 0.17f, 0, -0.17f}, {x + 0.17f, 1.02f, 0.17f}, /*bevel=*/0.02f),
                    Limestone);
        railing.Add("Rough", Slab({x - 0.21f, 1.02f, -0.21f}, {x + 0.21f, 1.10f, 0.21f}), Limestone);
    }

    // Begin the collider at the foot of the terrace. At the terrace's edge, the railing must also stop people
    // who come from below.
    constexpr float TerraceHeight = 0.75f;
    railing.AddBoxCollider({-halfLength - 0.2f, -TerraceHeight, -0.2f}, {halfLength + 0.2f, 1.1f, 0.2f});
    return railing.BakeOcclusion(/*reach=*/0.6f);
}

}  // namespace content
