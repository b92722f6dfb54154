#include "content/generators/plaza/Cinema.h"

#include "content/generators/plaza/Furniture.h"
#include "content/generators/plaza/Palette.h"
#include "content/generators/plaza/Timber.h"

namespace content {

namespace {

/// Dimensions of the screen, and heights of its edges, in metres.
constexpr float ScreenHalfWidth = ScreenWidth / 2, ScreenHalfHeight = ScreenHeight / 2,
                ScreenFoot = ScreenMiddle - ScreenHalfHeight, ScreenTop = ScreenMiddle + ScreenHalfHeight;
/// Position and height of the gate's right post. The left one is at -GatePostX.
constexpr float GatePostX = ScreenHalfWidth + 0.30f, GatePostZ = 0.06f, GatePostHeight = 5.05f;

/// Adds one of the gate's posts with its brace and a lantern. `side`: -1 for the left post, 1 for the right
/// one.
void AddGatePost(Prop& gate, float side) {
    // The post, on a stone.
    const float x = GatePostX * side;
    const uint32_t postSeed = side > 0 ? 31 : 32;
    gate.Add("Rough", Slab({x - 0.26f, 0, -0.20f}, {x + 0.26f, 0.24f, 0.32f}, /*bevel=*/0.03f), Stone);
    gate.Add("Smooth", Slab({x - 0.14f, 0.24f, -0.08f}, {x + 0.14f, GatePostHeight, 0.20f}, /*bevel=*/0.02f),
             VaryColour(Timber, postSeed));
    // A brace to the back, and a bracket below the roof.
    gate.Add("Smooth", Rod({{x, 0.05f, 1.0f}, {x, 2.9f, 0.1f}}, 0.065f, /*sides=*/6),
             VaryColour(Timber, postSeed + 4));
    gate.Add("Smooth", Rod({{x, 4.45f, GatePostZ}, {x + 0.52f * side, 4.98f, GatePostZ}}, 0.05f, /*sides=*/6),
             Timber);
    // A lantern on a cord, which hangs from the bracket.
    const Prop lantern = PaperLantern(/*radius=*/0.21f, /*halfHeight=*/0.25f, {1.0f, 0.58f, 0.32f, 1});
    const Vector3 hook{x + 0.50f * side, 4.92f, GatePostZ}, middle = hook - Vector3{0, 0.62f, 0};
    gate.Add("Smooth", Rod({hook, middle}, 0.008f, /*sides=*/3), Board);
    gate.Add(lantern, Matrix::Compose(middle, {}, Vector3::One()));
}

/// Adds the beams from post to post, and the board for the cinema's name. The component "cinema-screen"
/// writes the name on it.
void AddGateBeams(Prop& gate) {
    // Adds a beam from post to post, between the heights `low` and `high`. It extends past the posts by
    // `overhang`.
    const auto addBeam = [&](float low, float high, float overhang, float halfThickness, uint32_t seed) {
        gate.Add("Smooth",
                 Slab({-GatePostX - overhang, low, GatePostZ - halfThickness},
                      {GatePostX + overhang, high, GatePostZ + halfThickness}, /*bevel=*/0.02f),
                 VaryColour(Timber, seed));
    };
    addBeam(ScreenFoot - 0.30f, ScreenFoot - 0.08f, /*overhang=*/0.24f, /*halfThickness=*/0.09f, /*seed=*/41);
    // The board for the name is between the next two beams.
    addBeam(ScreenTop + 0.08f, ScreenTop + 0.20f, /*overhang=*/0.10f, /*halfThickness=*/0.09f, /*seed=*/42);
    addBeam(GatePostHeight - 0.16f, GatePostHeight, /*overhang=*/0.42f, /*halfThickness=*/0.11f, /*seed=*/43);
    gate.Add("Smooth",
             Slab({-GatePostX, ScreenTop + 0.20f, 0.03f}, {GatePostX, GatePostHeight - 0.16f, 0.09f}),
             {0.23f, 0.13f, 0.11f, 1});
}

}  // namespace

/// Returns the gate that frames the cinema's screen: two posts, beams and a small roof.
Prop ScreenGate() {
    Prop gate{.name = "ScreenGate"};

    // A board behind the cinema's screen, a little larger than the screen.
    gate.Add("Smooth",
             Slab({-ScreenHalfWidth - 0.07f, ScreenFoot - 0.07f, 0.015f},
                  {ScreenHalfWidth + 0.07f, ScreenTop + 0.07f, 0.09f}),
             Board);
    // Planks on the back, which faces the lake.
    constexpr int Planks = 12;
    for (int i = 0; i < Planks; ++i) {
        const float plankWidth = (ScreenWidth + 0.14f) / Planks,
                    x = -ScreenHalfWidth - 0.07f + plankWidth * static_cast<float>(i);
        gate.Add(
            "Smooth",
            Slab({x + 0.01f, ScreenFoot - 0.07f, 0.09f}, {x + plankWidth - 0.01f, ScreenTop + 0.07f, 0.115f}),
            VaryColour({0.60f, 0.42f, 0.29f, 1}, /*seed=*/50 + static_cast<uint32_t>(i)));
    }

    for (const float side : {-1.0f, 1.0f}) AddGatePost(gate, side);
    AddGateBeams(gate);

    Prop roof;
    AddRoof(roof, {.halfWidth = GatePostX + 0.75f,
                   .halfDepth = 0.72f,
                   .halfRidge = GatePostX + 0.15f,
                   .eavesHeight = 0,
                   .rise = 0.52f,
                   .lift = 0.26f});
    gate.Add(roof, Matrix::Compose({0, GatePostHeight, GatePostZ}, {}, Vector3::One()));

    // The collider includes the braces. It is high, so that nobody climbs over the gate into the lake.
    gate.AddBoxCollider({-GatePostX - 0.26f, 0, -0.20f}, {GatePostX + 0.26f, 6, 1.05f});
    return gate.BakeOcclusion(/*reach=*/1.0f);
}

/// Returns a folding chair with a cloth seat. People on it look towards z > 0.
Prop FoldingChair(const std::string& name, Colour cloth) {
    Prop chair{.name = name};
    constexpr float HalfWidth = 0.235f;
    // On each side: the backrest with one leg, the other leg, the armrest and its support. The legs cross, so
    // one is closer to the middle.
    for (const float x : {-HalfWidth, HalfWidth}) {
        chair.Add("Smooth",
                  Rod({{x, 0.02f, 0.24f}, {x, 0.44f, -0.17f}, {x, 0.88f, -0.29f}}, 0.016f, /*sides=*/4),
                  Beech);
        chair.Add("Smooth",
                  Rod({{x * 0.92f, 0.02f, -0.26f}, {x * 0.92f, 0.445f, 0.20f}}, 0.016f, /*sides=*/4), Beech);
        chair.Add("Smooth", Slab({x - 0.028f, 0.645f, -0.25f}, {x + 0.028f, 0.667f, 0.17f}), Beech);
        chair.Add("Smooth", Rod({{x, 0.43f, 0.19f}, {x, 0.65f, 0.14f}}, 0.012f, /*sides=*/4), Beech);
    }
    for (const float z : {-0.24f, 0.22f})
        chair.Add("Smooth", Rod({{-HalfWidth, 0.04f, z}, {HalfWidth, 0.04f, z}}, 0.013f, /*sides=*/4), Beech);

    // Adds a piece of cloth between the edges `from` and `to`, whose x has no effect. In the middle, the
    // cloth sags by `sag`.
    const auto addCloth = [&](Vector3 from, Vector3 to, Vector3 sag) {
        Surface front;
        for (int i = 0; i <= 4; ++i) {
            // `sagShare` is 0 at both sides of the cloth, and 1 in the middle.
            const float across = static_cast<float>(i) / 4, sagShare = 4 * across * (1 - across);
            const float x = Lerp(-HalfWidth, HalfWidth, across);
            front.Add(Vector3{x, from.y, from.z} + sag * sagShare);
            front.Add(Vector3{x, to.y, to.z} + sag * sagShare);
        }
        // Each pair of points forms a quad with the next pair.
        for (uint32_t i = 0; i < 8; i += 2) front.AddQuad(i, i + 1, i + 3, i + 2);
        // The rear is a little darker, and sees less of the sky: the alpha of a vertex colour says how much.
        Surface rear = Surface(front).Flip();
        chair.Add("Soft", front.ComputeNormals(/*creaseDegrees=*/60).Paint(Colour::White()), cloth);
        chair.Add("Soft", rear.ComputeNormals(/*creaseDegrees=*/60).Paint(Colour{0.85f, 0.85f, 0.85f, 0.7f}),
                  cloth);
    };
    // The seat and the backrest.
    addCloth({0, 0.445f, 0.20f}, {0, 0.435f, -0.18f}, {0, -0.025f, 0});
    addCloth({0, 0.62f, -0.225f}, {0, 0.87f, -0.29f}, {0, 0, -0.02f});

    chair.AddBoxCollider({-0.26f, 0, -0.30f}, {0.26f, 0.88f, 0.24f});
    return chair.BakeOcclusion(/*reach=*/0.4f);
}

/// Returns a bamboo pole with a lantern on a short arm.
Prop LanternPost() {
    Prop post{.name = "LanternPost"};
    // A bamboo pole with its joints, on a stone.
    post.Add("Rough",
             Lathe({{0, 0}, {0.20f, 0}, {0.17f, 0.16f}, {0, 0.18f}}, /*sides=*/10, /*creaseDegrees=*/40),
             Stone);
    post.Add("Smooth", Rod({{0, 0.1f, 0}, {0, LanternPostHeight, 0}}, 0.038f, /*sides=*/7), Bamboo);
    for (int i = 1; i < 7; ++i)
        post.Add("Smooth", Rod({{0, 0.42f * i, 0}, {0, 0.42f * i + 0.03f, 0}}, 0.045f, /*sides=*/7),
                 Bamboo * 0.8f);

    // The lantern hangs from a short arm.
    post.Add("Smooth", Rod({{-0.04f, 2.80f, 0}, {0.34f, 2.86f, 0}}, 0.016f, /*sides=*/5), Bamboo);
    const Vector3 middle{0.30f, 2.38f, 0};
    post.Add("Smooth", Rod({middle, {0.30f, 2.85f, 0}}, 0.006f, /*sides=*/3), Board);
    const Prop lantern = PaperLantern(/*radius=*/0.17f, /*halfHeight=*/0.21f, {1.0f, 0.74f, 0.44f, 1});
    post.Add(lantern, Matrix::Compose(middle, {}, Vector3::One()));
    // Add() leaves out colliders. Add the lantern's own one, which lets the post fade when the lantern hides
    // the player.
    post.colliders.push_back(lantern.colliders[0]);
    post.colliders.back().middle += middle;
    post.lamps.push_back({.position = middle, .colour = {1.0f, 0.70f, 0.42f, 1}, .intensity = 4, .range = 6});

    post.AddBoxCollider({-0.12f, 0, -0.12f}, {0.12f, 4.4f, 0.12f});
    return post;
}

}  // namespace content
