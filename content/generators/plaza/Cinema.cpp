#include "content/generators/plaza/Cinema.h"

#include "content/generators/plaza/Furniture.h"
#include "content/generators/plaza/Palette.h"
#include "content/generators/plaza/Timber.h"

namespace content {

Prop ScreenGate() {
    // `Post`: distance from the middle to the posts. `Foot`, `Head`: heights of the screen's edges.
    constexpr float Half = ScreenWidth / 2, High = ScreenHeight / 2, Post = Half + 0.30f, Eaves = 5.05f;
    constexpr float Foot = ScreenMiddle - High, Head = ScreenMiddle + High;
    Prop gate{"ScreenGate", {}};

    // A board behind the cinema's screen, a little larger than the screen.
    gate.Add("Smooth", Slab({-Half - 0.07f, Foot - 0.07f, 0.015f}, {Half + 0.07f, Head + 0.07f, 0.09f}),
             Board);
    // Planks on the back, which faces the lake.
    constexpr int Planks = 12;
    for (int i = 0; i < Planks; ++i) {
        const float wide = (ScreenWidth + 0.14f) / Planks, x = -Half - 0.07f + wide * static_cast<float>(i);
        gate.Add("Smooth", Slab({x + 0.01f, Foot - 0.07f, 0.09f}, {x + wide - 0.01f, Head + 0.07f, 0.115f}),
                 VaryColour({0.60f, 0.42f, 0.29f, 1}, 50 + static_cast<uint32_t>(i)));
    }

    for (const float side : {-1.0f, 1.0f}) {
        // A post on a stone.
        const float x = Post * side;
        const uint32_t postSeed = side > 0 ? 31 : 32;
        gate.Add("Rough", Slab({x - 0.26f, 0, -0.20f}, {x + 0.26f, 0.24f, 0.32f}, 0.03f), Stone);
        gate.Add("Smooth", Slab({x - 0.14f, 0.24f, -0.08f}, {x + 0.14f, Eaves, 0.20f}, 0.02f),
                 VaryColour(Timber, postSeed));
        // Braces to the back, and brackets below the roof.
        gate.Add("Smooth", Rod({{x, 0.05f, 1.0f}, {x, 2.9f, 0.1f}}, 0.065f, 6),
                 VaryColour(Timber, postSeed + 4));
        gate.Add("Smooth", Rod({{x, 4.45f, 0.06f}, {x + 0.52f * side, 4.98f, 0.06f}}, 0.05f, 6), Timber);
        // A lantern on a cord.
        const Prop lantern = PaperLantern(0.21f, 0.25f, {1.0f, 0.58f, 0.32f, 1});
        const Vector3 hook{x + 0.50f * side, 4.92f, 0.06f}, middle = hook - Vector3{0, 0.62f, 0};
        gate.Add("Smooth", Rod({hook, middle}, 0.008f, 3), Board);
        gate.Add(lantern, Matrix::Compose(middle, {}, Vector3::One()));
    }

    // Adds a beam from post to post. It extends past them by `reach`. `thick` is half its thickness.
    const auto addBeam = [&](float low, float high, float reach, float thick, uint32_t seed) {
        gate.Add("Smooth",
                 Slab({-Post - reach, low, 0.06f - thick}, {Post + reach, high, 0.06f + thick}, 0.02f),
                 VaryColour(Timber, seed));
    };
    addBeam(Foot - 0.30f, Foot - 0.08f, 0.24f, 0.09f, 41);
    // The board with the cinema's name is between the next two beams.
    addBeam(Head + 0.08f, Head + 0.20f, 0.10f, 0.09f, 42);
    addBeam(Eaves - 0.16f, Eaves, 0.42f, 0.11f, 43);
    gate.Add("Smooth", Slab({-Post, Head + 0.20f, 0.03f}, {Post, Eaves - 0.16f, 0.09f}),
             {0.23f, 0.13f, 0.11f, 1});

    Prop roof;
    AddRoof(roof, {.halfWidth = Post + 0.75f,
                   .halfDepth = 0.72f,
                   .ridge = Post + 0.15f,
                   .eaves = 0,
                   .rise = 0.52f,
                   .lift = 0.26f});
    gate.Add(roof, Matrix::Compose({0, Eaves, 0.06f}, {}, Vector3::One()));

    // The collider is high, so that nobody climbs over the gate into the lake.
    gate.AddBoxCollider({-Post - 0.26f, 0, -0.20f}, {Post + 0.26f, 6, 1.05f});
    return gate.BakeOcclusion(1.0f);
}

Prop FoldingChair(const std::string& name, Colour cloth) {
    Prop chair{name, {}};
    // On each side: the back with one leg, the other leg, the armrest and its support.
    for (const float x : {-0.235f, 0.235f}) {
        chair.Add("Smooth", Rod({{x, 0.02f, 0.24f}, {x, 0.44f, -0.17f}, {x, 0.88f, -0.29f}}, 0.016f, 4),
                  Beech);
        chair.Add("Smooth", Rod({{x * 0.92f, 0.02f, -0.26f}, {x * 0.92f, 0.445f, 0.20f}}, 0.016f, 4), Beech);
        chair.Add("Smooth", Slab({x - 0.028f, 0.645f, -0.25f}, {x + 0.028f, 0.667f, 0.17f}), Beech);
        chair.Add("Smooth", Rod({{x, 0.43f, 0.19f}, {x, 0.65f, 0.14f}}, 0.012f, 4), Beech);
    }
    for (const float z : {-0.24f, 0.22f})
        chair.Add("Smooth", Rod({{-0.235f, 0.04f, z}, {0.235f, 0.04f, z}}, 0.013f, 4), Beech);

    // Adds a piece of cloth between the edges `low` and `high`. In the middle, it sags by `sag`.
    const auto addCloth = [&](Vector3 low, Vector3 high, Vector3 sag) {
        Surface front;
        for (int i = 0; i <= 4; ++i) {
            const float across = static_cast<float>(i) / 4, deep = 4 * across * (1 - across);
            const float x = Lerp(-0.235f, 0.235f, across);
            front.Add(Vector3{x, low.y, low.z} + sag * deep);
            front.Add(Vector3{x, high.y, high.z} + sag * deep);
        }
        for (uint32_t i = 0; i < 8; i += 2) front.AddQuad(i, i + 1, i + 3, i + 2);
        Surface back = Surface(front).Flip();
        chair.Add("Soft", front.ComputeNormals(60).Paint(Colour::White()), cloth);
        chair.Add("Soft", back.ComputeNormals(60).Paint(Colour{0.85f, 0.85f, 0.85f, 0.7f}), cloth);
    };
    // The seat and the back.
    addCloth({0, 0.445f, 0.20f}, {0, 0.435f, -0.18f}, {0, -0.025f, 0});
    addCloth({0, 0.62f, -0.225f}, {0, 0.87f, -0.29f}, {0, 0, -0.02f});

    chair.AddBoxCollider({-0.26f, 0, -0.30f}, {0.26f, 0.88f, 0.24f});
    return chair.BakeOcclusion(0.4f);
}

Prop LanternPost() {
    Prop post{"LanternPost", {}};
    // A bamboo pole with its joints, on a stone.
    post.Add("Rough", Lathe({{0, 0}, {0.20f, 0}, {0.17f, 0.16f}, {0, 0.18f}}, 10, 40), Stone);
    post.Add("Smooth", Rod({{0, 0.1f, 0}, {0, LanternPostHeight, 0}}, 0.038f, 7), Bamboo);
    for (int i = 1; i < 7; ++i)
        post.Add("Smooth", Rod({{0, 0.42f * i, 0}, {0, 0.42f * i + 0.03f, 0}}, 0.045f, 7), Bamboo * 0.8f);

    // The lantern hangs from a short arm. It also has a collider and a light.
    post.Add("Smooth", Rod({{-0.04f, 2.80f, 0}, {0.34f, 2.86f, 0}}, 0.016f, 5), Bamboo);
    const Vector3 middle{0.30f, 2.38f, 0};
    post.Add("Smooth", Rod({middle, {0.30f, 2.85f, 0}}, 0.006f, 3), Board);
    const Prop lantern = PaperLantern(0.17f, 0.21f, {1.0f, 0.74f, 0.44f, 1});
    post.Add(lantern, Matrix::Compose(middle, {}, Vector3::One()));
    post.colliders.push_back(lantern.colliders[0]);
    post.colliders.back().middle += middle;
    post.lamps.push_back({.position = middle, .colour = {1.0f, 0.70f, 0.42f, 1}, .intensity = 4, .range = 6});

    post.AddBoxCollider({-0.12f, 0, -0.12f}, {0.12f, 4.4f, 0.12f});
    return post;
}

}  // namespace content
