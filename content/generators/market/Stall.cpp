#include "content/generators/market/Stall.h"

#include <cmath>
#include <functional>

#include "content/generators/plaza/Furniture.h"
#include "content/generators/shape/Noise.h"
#include "content/generators/shape/Sweep.h"

namespace content {

namespace {

const Colour Pine{0.66f, 0.47f, 0.30f, 1}, DarkWood{0.30f, 0.20f, 0.15f, 1}, Cream{0.95f, 0.90f, 0.80f, 1},
    Bulb{1.0f, 0.88f, 0.62f, 1}, Iron{0.20f, 0.22f, 0.24f, 1}, Clay{0.66f, 0.36f, 0.24f, 1},
    Porcelain{0.93f, 0.94f, 0.95f, 1}, Leaf{0.32f, 0.48f, 0.25f, 1};

/// Half of the stall's width, height of the counter, and the front and the back of the stall (z).
constexpr float HalfWidth = 1.30f, CounterHeight = 0.92f, FrontZ = -0.62f, BackZ = 0.92f;

/// Returns a ball that lies on something, so it is open at the bottom. `stretch`: its height, relative to
/// that of a real ball.
Surface Globe(Vector3 foot, float radius, float stretch = 1) {
    return Lathe({{0.80f, 0.36f}, {1, 1}, {0.80f, 1.62f}, {0, 1.96f}}, /*sides=*/7, /*creaseDegrees=*/180)
        .Transform(Matrix::Compose(foot, {}, {radius, radius * stretch, radius}));
}

/// Returns a coarse ball, for places where other balls hide most of it.
Surface CoarseBall(Vector3 foot, float radius) {
    return Lathe({{0.97f, 0.74f}, {0.90f, 1.44f}, {0, 1.96f}}, /*sides=*/6, /*creaseDegrees=*/180)
        .Transform(Matrix::Compose(foot, {}, {radius, radius, radius}));
}

/// Returns a coarse ball for things that are no larger than a fingertip.
Surface TinyBall(Vector3 foot, float radius, float stretch = 1) {
    return Lathe({{0.92f, 0.5f}, {0.86f, 1.5f}, {0, 1.96f}}, /*sides=*/6, /*creaseDegrees=*/180)
        .Transform(Matrix::Compose(foot, {}, {radius, radius * stretch, radius}));
}

/// Adds a flat wooden box without a lid. Its front is a little lower than its other sides.
void AddCrate(Prop& prop, Vector3 foot, float width, float depth, uint32_t seed) {
    const float height = 0.13f, board = 0.015f;  // `board`: thickness of the boards
    const Colour wood = VaryColour(Pine, seed, 0.2f);
    const auto addBoard = [&](Vector3 low, Vector3 size) {
        prop.Add("Smooth", Slab(foot + low, foot + low + size), wood);
    };

    // The bottom, the front, the back and the two sides.
    addBoard({-width / 2, 0, -depth / 2}, {width, board, depth});
    addBoard({-width / 2, 0, -depth / 2}, {width, height * 0.8f, board});
    addBoard({-width / 2, 0, depth / 2 - board}, {width, height, board});
    for (const float x : {-width / 2, width / 2 - board})
        addBoard({x, 0, -depth / 2}, {board, height, depth});
}

/// Paints a surface behind the counter as if the lamp below the awning lit it. It is brightest near the lamp,
/// in the middle of the stall.
Surface PaintInLamplight(Surface surface, Colour colour) {
    return surface.Paint([=](Vector3 p, Vector3 normal) {
        const float distance = std::hypot(p.x * 0.75f, p.y - 1.9f);  // from the lamp
        // Surfaces that face the customers get the most light, then those that face upwards.
        float shareOfLight = 0.5f;
        if (normal.y > 0.5f) shareOfLight = 0.85f;
        if (normal.z < -0.5f) shareOfLight = 1;
        const float light = (1.4f - 0.5f * distance) * shareOfLight;

        // The exponent makes the colour darker. For goods, ShelfColour() compensates for that.
        constexpr float LeastLight = 0.16f;
        const auto lit = [&](float channel) { return std::pow(channel, 2.2f) * std::max(light, LeastLight); };
        return Colour{lit(colour.r), lit(colour.g), lit(colour.b), 1};
    });
}

/// Returns the colour to pass to PaintInLamplight() for goods that have `colour` on the counter, so that they
/// look the same on the shelves.
Colour ShelfColour(Colour colour) {
    return {std::sqrt(colour.r), std::sqrt(colour.g) * 0.92f, std::sqrt(colour.b) * 0.80f, 1};
}

/// Heights of the shelves' lower sides, and their thickness.
constexpr float ShelfHeights[] = {1.10f, 1.60f}, ShelfThickness = 0.03f;

/// Adds a round thing on a shelf. People see only its front, so two flat sides are enough to make it look
/// round. The points of `outline` are (radius, height), from the bottom to the top.
void AddShelfItem(Prop& goods, const std::vector<Vector2>& outline, Vector3 foot, Colour colour) {
    // Each point of the outline gives a row of three vertices: left edge, middle, right edge. The middle
    // stands out towards the customers.
    Surface front;
    for (const Vector2 point : outline) {
        for (const float side : {-1.0f, 0.0f, 1.0f})
            front.Add(foot + Vector3{side * point.x, point.y, side == 0 ? -0.6f * point.x : 0});
    }
    for (uint32_t i = 0; i + 4 < front.VertexCount(); ++i) {
        const bool isRightEdge = i % 3 == 2;
        const uint32_t above = i + 3;
        if (!isRightEdge) front.AddQuad(above, above + 1, i + 1, i);
    }

    // Darken the edges, one more than the other, to make the thing look round.
    front.normals.assign(front.VertexCount(), {0, 0, -1});
    front = PaintInLamplight(std::move(front), ShelfColour(colour));
    for (size_t i = 0; i < front.VertexCount(); i += 3) {
        front.colours[i] = front.colours[i] * 0.4f;
        front.colours[i + 2] = front.colours[i + 2] * 0.6f;
    }
    goods.AddUnlit(std::move(front));
}

/// Calls `put` for six places on each shelf. `number` counts the places: 0 to 5 are on the lower shelf, 6 to
/// 11 on the upper one.
void ForEachShelfPlace(const std::function<void(Vector3 foot, uint32_t number)>& put) {
    for (uint32_t i = 0; i < 12; ++i) {
        const float disorder = 0.06f * (Random(i + 40) - 0.5f);  // so that the distances differ a little
        const float x = -1.0f + 0.4f * static_cast<float>(i % 6) + disorder;
        put({x, ShelfHeights[i / 6] + ShelfThickness, BackZ - 0.18f}, i);
    }
}

/// Adds a crate full of fruit. `x`: its middle; `number`: its index on the counter.
void AddFruitCrate(Prop& goods, float x, int number, Colour fruit) {
    AddCrate(goods, {x, CounterHeight, -0.22f}, 0.44f, 0.50f, 5 + number);

    // Two layers: rows of four at the bottom, and rows of three above.
    constexpr int LowerCount = 12, Count = 20;
    for (int i = 0; i < Count; ++i) {
        const bool isLower = i < LowerCount;
        const int layer = isLower ? 0 : 1, place = isLower ? i : i - LowerCount, columns = isLower ? 4 : 3;
        const float spacing = 0.098f;
        const Vector3 foot{x + (place % columns - (columns - 1) * 0.5f) * spacing,
                           CounterHeight + 0.04f + 0.075f * layer,
                           -0.22f + (place / columns - 1.0f + 0.3f * layer) * 0.13f};

        const uint32_t seed = static_cast<uint32_t>(number * 100 + i);
        const float size = 0.046f + 0.006f * Random(seed);
        const Colour skin = VaryColour(fruit, seed, 0.25f);
        // Fruit in the lower layer is mostly hidden, so it's coarser. Its material "Flat" casts no shadows.
        if (isLower)
            goods.Add("Flat", CoarseBall(foot, size), skin);
        else
            goods.Add("Smooth", Globe(foot, size), skin);
    }
}

// The next six functions add the goods of a stall, on the counter and on the shelves.

/// Adds fruit in crates, and jars of jam.
void AddFruit(Prop& goods) {
    const Colour kinds[] = {{0.86f, 0.30f, 0.20f, 1},
                            {0.96f, 0.60f, 0.18f, 1},
                            {0.58f, 0.68f, 0.24f, 1},
                            {0.93f, 0.78f, 0.30f, 1},
                            {0.60f, 0.22f, 0.34f, 1}};
    for (int crate = 0; crate < 5; ++crate) AddFruitCrate(goods, -0.96f + 0.48f * crate, crate, kinds[crate]);

    // The jars of jam, and their lids.
    ForEachShelfPlace([&](Vector3 foot, uint32_t i) {
        AddShelfItem(goods, {{0.08f, 0}, {0.085f, 0.15f}, {0.06f, 0.19f}}, foot,
                     VaryColour(kinds[i * 3 % 5], i, 0.2f));
        AddShelfItem(goods, {{0.07f, 0.19f}, {0.07f, 0.225f}}, foot, Cream);
    });
}

void AddLanterns(Prop& goods) {
    const Colour papers[] = {
        {1.0f, 0.44f, 0.26f, 1}, {1.0f, 0.82f, 0.52f, 1}, {1.0f, 0.62f, 0.32f, 1}, {0.96f, 0.52f, 0.48f, 1}};

    // Lanterns on the counter.
    for (int i = 0; i < 5; ++i) {
        const float radius = 0.13f + 0.03f * (i % 2), halfHeight = 0.15f + 0.03f * ((i + 1) % 2);
        goods.Add(
            PaperLantern(radius, halfHeight, papers[i % 4]),
            Matrix::Compose({-0.96f + 0.48f * i, CounterHeight + halfHeight, -0.26f}, {}, Vector3::One()));
    }

    // Lanterns that hang on cords above it.
    for (int i = 0; i < 6; ++i) {
        const float x = -1.0f + 0.4f * i, y = 1.72f + 0.10f * (i % 2);
        goods.Add(PaperLantern(0.12f, 0.14f, papers[(i + 1) % 4]),
                  Matrix::Compose({x, y, 0.42f}, {}, Vector3::One()));
        goods.Add("Smooth", Rod({{x, y + 0.14f, 0.42f}, {x, 2.36f, 0.42f}}, /*radius=*/0.004f, /*sides=*/3),
                  DarkWood);
    }

    ForEachShelfPlace([&](Vector3 foot, uint32_t i) {
        AddShelfItem(goods, {{0.05f, 0}, {0.125f, 0.07f}, {0.125f, 0.17f}, {0.05f, 0.24f}}, foot,
                     papers[i * 3 % 4]);
    });
}

/// Adds vases, bowls and tea pots.
void AddPottery(Prop& goods) {
    const Colour glazes[] = {Porcelain, {0.36f, 0.56f, 0.62f, 1}, Clay, {0.52f, 0.62f, 0.48f, 1}};
    // The outlines of a vase, a bowl and a tea pot.
    const std::vector<Vector2> outlines[] = {
        {{0.045f, 0},
         {0.085f, 0.07f},
         {0.095f, 0.15f},
         {0.04f, 0.25f},
         {0.035f, 0.29f},
         {0.055f, 0.32f},
         {0, 0.30f}},
        {{0.04f, 0}, {0.045f, 0.015f}, {0.10f, 0.075f}, {0.095f, 0.078f}, {0, 0.03f}},
        {{0.05f, 0},
         {0.095f, 0.045f},
         {0.10f, 0.09f},
         {0.05f, 0.14f},
         {0.015f, 0.145f},
         {0.016f, 0.17f},
         {0, 0.175f}}};
    for (int i = 0; i < 9; ++i) {
        const float x = -1.04f + 0.26f * i, z = i % 2 ? -0.10f : -0.34f, size = 0.9f + 0.3f * Random(70 + i);
        const Colour glaze = VaryColour(glazes[i % 4], 90 + i, 0.1f);
        goods.Add("Smooth",
                  Lathe(outlines[i % 3], /*sides=*/12, /*creaseDegrees=*/60)
                      .Transform(Matrix::Compose({x, CounterHeight, z}, {}, Vector3::One() * size)),
                  glaze);

        // Tea pots also have a spout.
        const bool isPot = i % 3 == 2;
        if (!isPot) continue;
        goods.Add("Smooth",
                  Rod(CurveThrough({{x + 0.08f * size, CounterHeight + 0.05f, z},
                                    {x + 0.14f * size, CounterHeight + 0.08f, z},
                                    {x + 0.16f * size, CounterHeight + 0.14f * size, z}},
                                   /*between=*/2),
                      /*radius=*/0.012f, /*sides=*/5),
                  glaze);
    }

    // Vases and bowls on the shelves, by turns.
    ForEachShelfPlace([&](Vector3 foot, uint32_t i) {
        const Colour glaze = VaryColour(glazes[i * 5 % 4], i, 0.15f);
        if (i % 2)
            AddShelfItem(goods, {{0.05f, 0}, {0.11f, 0.09f}, {0.04f, 0.2f}, {0.055f, 0.25f}}, foot, glaze);
        else
            AddShelfItem(goods, {{0.05f, 0}, {0.13f, 0.08f}, {0.135f, 0.11f}}, foot, glaze);
    });
}

/// Adds a loaf with floury cuts on a shelf.
void AddShelfLoaf(Prop& goods, Vector3 foot, uint32_t seed) {
    AddShelfItem(goods, {{0.14f, 0}, {0.165f, 0.06f}, {0.135f, 0.12f}, {0.07f, 0.145f}}, foot,
                 VaryColour({0.98f, 0.70f, 0.36f, 1}, seed, 0.1f));
    for (const float x : {-0.07f, -0.01f, 0.05f}) {
        const Surface cut =
            Panel(foot + Vector3{x, 0.05f, -0.11f}, /*along=*/{-0.02f, 0, 0}, /*up=*/{0.03f, 0.065f, 0});
        goods.AddUnlit(PaintInLamplight(cut, ShelfColour(Cream)));
    }
}

/// Adds an iced cake with a cherry on a shelf.
void AddShelfCake(Prop& goods, Vector3 foot, Colour icing) {
    AddShelfItem(goods, {{0.13f, 0}, {0.13f, 0.08f}}, foot, {0.92f, 0.74f, 0.46f, 1});
    AddShelfItem(goods, {{0.14f, 0.07f}, {0.14f, 0.125f}, {0.12f, 0.14f}}, foot, icing);
    AddShelfItem(goods, {{0.022f, 0.14f}, {0.022f, 0.18f}}, foot, {0.78f, 0.20f, 0.20f, 1});
}

/// Adds trays with round or with square pastries, and loaves and cakes on the shelves.
void AddPastries(Prop& goods) {
    const Colour crust{0.80f, 0.54f, 0.27f, 1};
    for (int tray = 0; tray < 4; ++tray) {
        const float x = -0.93f + 0.62f * tray;
        goods.Add("Smooth",
                  Slab({x - 0.28f, CounterHeight, -0.46f}, {x + 0.28f, CounterHeight + 0.018f, 0.02f},
                       /*bevel=*/0.004f),
                  {0.72f, 0.72f, 0.70f, 1});
        for (int i = 0; i < 12; ++i) {
            const Vector3 at{x - 0.20f + 0.135f * (i % 4), CounterHeight + 0.018f, -0.37f + 0.15f * (i / 4)};
            const uint32_t seed = static_cast<uint32_t>(300 + tray * 20 + i);
            const bool isRound = tray % 2 == 0;
            if (isRound) {
                goods.Add("Soft", Globe(at, 0.055f, /*stretch=*/0.62f),
                          VaryColour(tray == 0 ? crust : Cream, seed, 0.14f));
            } else {
                goods.Add("Soft",
                          Slab(at - Vector3{0.05f, 0, 0.055f}, at + Vector3{0.05f, 0.05f, 0.055f},
                               /*bevel=*/0.012f),
                          VaryColour(crust, seed, 0.2f));
                // A cherry on top.
                goods.Add("Smooth", TinyBall(at + Vector3{0, 0.045f, 0}, 0.018f), {0.78f, 0.20f, 0.20f, 1});
            }
        }
    }

    const Colour icings[] = {Cream, {0.94f, 0.62f, 0.64f, 1}, {0.42f, 0.24f, 0.16f, 1}};
    ForEachShelfPlace([&](Vector3 foot, uint32_t i) {
        const bool isLowerShelf = i < 6;
        if (isLowerShelf)
            AddShelfLoaf(goods, foot, i);
        else
            AddShelfCake(goods, foot, icings[i % 3]);
    });
}

/// Adds piles of books on the counter, and rows of books on the shelves.
void AddBooks(Prop& goods) {
    const Colour covers[] = {{0.48f, 0.20f, 0.18f, 1}, {0.22f, 0.36f, 0.42f, 1}, {0.78f, 0.62f, 0.34f, 1},
                             {0.34f, 0.42f, 0.30f, 1}, {0.86f, 0.82f, 0.74f, 1}, {0.30f, 0.26f, 0.42f, 1}};
    for (int pile = 0; pile < 7; ++pile) {
        const float x = -1.02f + 0.34f * pile;
        float y = CounterHeight;
        for (int i = 0; i < 3 + (pile * 5) % 4; ++i) {
            const uint32_t seed = static_cast<uint32_t>(500 + pile * 10 + i);
            const float thickness = 0.022f + 0.024f * Random(seed), turn = 24 * (Random(seed + 3) - 0.5f);
            const Matrix place =
                Matrix::Compose({x, y, -0.26f}, Quaternion::Euler({0, turn, 0}), Vector3::One());
            // The cover, and the pages, which show on two sides.
            goods.Add("Smooth", Slab({-0.11f, 0, -0.16f}, {0.11f, thickness, 0.16f}).Transform(place),
                      VaryColour(covers[seed % 6], seed, 0.16f));
            goods.Add("Smooth",
                      Slab({-0.112f, 0.004f, -0.15f}, {0.08f, thickness - 0.004f, 0.162f}).Transform(place),
                      Cream);
            y += thickness;
        }
    }

    // On the shelves, people see only the spines of the books.
    for (const float shelf : ShelfHeights) {
        uint32_t seed = static_cast<uint32_t>(shelf * 1000);  // other books on each shelf
        float x = -1.18f;
        while (x < 1.13f) {
            const float thickness = 0.035f + 0.03f * Random(seed), height = 0.22f + 0.10f * Random(seed + 9);
            const Surface spine = Panel({x + thickness, shelf + ShelfThickness, BackZ - 0.25f},
                                        /*along=*/{-thickness, 0, 0}, /*up=*/{0, height, 0});
            const Colour cover = VaryColour(covers[seed * 7 % 6], seed, 0.25f);
            goods.AddUnlit(PaintInLamplight(spine, ShelfColour(cover)));

            const bool isLastInGroup = seed % 9 == 0;
            x += thickness + (isLastInGroup ? 0.09f : 0.004f);
            ++seed;
        }
    }
}

/// Adds potted flowers.
void AddFlowers(Prop& goods) {
    const Colour petals[] = {{0.92f, 0.46f, 0.52f, 1},
                             {0.97f, 0.82f, 0.40f, 1},
                             {0.96f, 0.93f, 0.92f, 1},
                             {0.66f, 0.50f, 0.82f, 1},
                             {0.94f, 0.58f, 0.34f, 1}};
    for (int pot = 0; pot < 7; ++pot) {
        const Vector3 foot{-1.02f + 0.34f * pot, CounterHeight, pot % 2 ? -0.10f : -0.36f};
        // The pot, and the leaves.
        goods.Add("Rough",
                  Lathe({{0.07f, 0}, {0.105f, 0.15f}, {0.115f, 0.15f}, {0.115f, 0.18f}, {0, 0.17f}},
                        /*sides=*/10, /*creaseDegrees=*/35)
                      .Move(foot),
                  VaryColour(Clay, 600 + pot, 0.2f));
        goods.Add("Soft", Globe(foot + Vector3{0, 0.15f, 0}, 0.13f, /*stretch=*/0.9f),
                  VaryColour(Leaf, 620 + pot, 0.2f));

        // The blossoms, evenly distributed in a spiral from the middle to the edge. Each is turned by the
        // golden angle, 2.4 radians, from the one before.
        for (int i = 0; i < 12; ++i) {
            const uint32_t seed = static_cast<uint32_t>(640 + pot * 20 + i);
            const float turn = 2.4f * i, radius = 0.125f * std::sqrt((i + 0.5f) / 12);
            const Vector3 at =
                foot + Vector3{std::sin(turn) * radius, 0.41f - radius * 0.75f, std::cos(turn) * radius};
            goods.Add("Soft", TinyBall(at, 0.026f, /*stretch=*/0.7f),
                      VaryColour(petals[pot % 5], seed, 0.16f));
        }
    }

    // On the shelves: pot, leaves and blossoms.
    ForEachShelfPlace([&](Vector3 foot, uint32_t i) {
        AddShelfItem(goods, {{0.06f, 0}, {0.085f, 0.11f}}, foot, VaryColour(Clay, i, 0.2f));
        AddShelfItem(goods, {{0.08f, 0.11f}, {0.13f, 0.2f}}, foot, VaryColour(Leaf, i, 0.2f));
        AddShelfItem(goods, {{0.13f, 0.2f}, {0.12f, 0.27f}, {0.05f, 0.32f}}, foot,
                     VaryColour(petals[i * 3 % 5], i, 0.1f));
    });
}

/// Adds the back of the stall, for people who pass behind it: boards at the bottom, and above them a canvas
/// that hangs in folds.
void AddRear(Prop& frame) {
    constexpr int Folds = 10;
    constexpr float Left = 0.05f - HalfWidth, StripWidth = -2 * Left / Folds;
    constexpr float Rail = 1.04f;  // height at which the canvas begins

    // Adds the upright strip `number`. `depth` and `nextDepth`: how far its edges are from the stall's back,
    // at the smaller and at the larger x.
    const auto addStrip = [&](int number, float foot, float top, float depth, float nextDepth,
                              Colour colour) {
        const float x = Left + StripWidth * static_cast<float>(number);
        Surface strip;
        for (const float y : {foot, top}) {
            strip.Add({x, y, BackZ - depth});
            strip.Add({x + StripWidth, y, BackZ - nextDepth});
        }
        strip.AddQuad(0, 1, 3, 2);
        frame.Add("Soft", strip.ComputeNormals(/*creaseDegrees=*/10).Paint(Colour::White()), colour);
    };

    for (int i = 0; i < Folds; ++i) {
        const uint32_t seed = 200 + static_cast<uint32_t>(i);
        addStrip(i, 0.08f, Rail, 0.025f, 0.025f, VaryColour(Pine, seed, 0.3f) * 0.8f);

        // The canvas runs in a zigzag, in two colours by turns.
        const float depth = i % 2 ? 0.01f : 0.04f, nextDepth = 0.05f - depth;
        addStrip(i, Rail, 2.5f, depth, nextDepth, i % 2 ? Cream * 0.9f : Colour{0.80f, 0.64f, 0.48f, 1});
    }
    frame.Add("Smooth", Slab({Left, Rail - 0.03f, BackZ - 0.035f}, {-Left, Rail + 0.03f, BackZ}), DarkWood);
}

/// Adds the counter: boards in front and at the sides, and a worktop that sticks out a little.
void AddCounter(Prop& frame) {
    for (int i = 0; i < 11; ++i) {
        const float x = -HalfWidth + 0.02f + 0.232f * i;
        frame.Add(
            "Smooth",
            Plank({x, 0.08f, FrontZ}, {x + 0.224f, CounterHeight - 0.05f, FrontZ + 0.03f}, /*bevel=*/0.006f),
            VaryColour(Pine, 10 + i, 0.16f));
    }
    for (const float x : {-HalfWidth, HalfWidth - 0.03f})
        frame.Add("Smooth", Slab({x, 0.08f, FrontZ}, {x + 0.03f, CounterHeight - 0.05f, 0.14f}), Pine);
    frame.Add("Smooth",
              Plank({-HalfWidth - 0.07f, CounterHeight - 0.05f, FrontZ - 0.07f},
                    {HalfWidth + 0.07f, CounterHeight, 0.18f}, /*bevel=*/0.01f),
              VaryColour(Pine, 40, 0.1f) * 0.86f);
}

/// Adds the posts, and on each side a bar that follows the curve of the awning, close below it.
void AddPostsAndBars(Prop& frame) {
    for (const float x : {-HalfWidth + 0.03f, HalfWidth - 0.03f}) {
        frame.Add("Smooth", Slab({x - 0.035f, 0, FrontZ + 0.02f}, {x + 0.035f, 2.34f, FrontZ + 0.09f}),
                  DarkWood);
        frame.Add("Smooth", Slab({x - 0.035f, 0, BackZ - 0.07f}, {x + 0.035f, 2.66f, BackZ}), DarkWood);
        frame.Add("Smooth",
                  Rod({{x, 2.21f, FrontZ - 0.5f}, {x, 2.34f, -0.40f}, {x, 2.50f, 0.25f}, {x, 2.66f, BackZ}},
                      /*radius=*/0.022f, /*sides=*/4),
                  DarkWood);
    }
}

/// Adds a wire with bulbs below the awning's edge.
void AddBulbs(Prop& frame) {
    const float wireZ = FrontZ - 0.38f;
    std::vector<Vector3> wire;
    for (int i = 0; i <= 10; ++i) {
        // The wire sags at every other point, where a bulb hangs.
        const bool hasBulb = i % 2 == 1;
        const float x = -HalfWidth + 0.26f * i, y = 2.13f - 0.05f * static_cast<float>(hasBulb ? 1 : 0);
        wire.push_back({x, y, wireZ});
        if (hasBulb)
            frame.AddUnlit(
                Lathe({{0, -0.10f}, {0.036f, -0.06f}, {0, -0.012f}}, /*sides=*/5, /*creaseDegrees=*/180)
                    .Move({x, y, wireZ}),
                Bulb);
    }
    frame.Add("Smooth", Rod(wire, /*radius=*/0.006f, /*sides=*/3), Iron);
}

}  // namespace

Prop StallFrame() {
    Prop frame{"StallFrame", {}};
    AddCounter(frame);
    AddPostsAndBars(frame);

    // A back wall of cloth, with shelves along it.
    frame.AddUnlit(PaintInLamplight(
        Panel({HalfWidth - 0.05f, 0.3f, BackZ - 0.05f}, /*along=*/{0.1f - 2 * HalfWidth, 0, 0},
              /*up=*/{0, 2.2f, 0}, /*pieces=*/6, /*rows=*/5)
            .ComputeNormals(),
        {0.82f, 0.66f, 0.48f, 1}));
    AddRear(frame);
    for (const float y : ShelfHeights) {
        frame.AddUnlit(PaintInLamplight(Slab({-HalfWidth + 0.05f, y, BackZ - 0.33f},
                                             {HalfWidth - 0.05f, y + ShelfThickness, BackZ - 0.05f}),
                                        Pine));
    }

    AddBulbs(frame);

    // The lamp that lights the goods.
    frame.AddUnlit(
        Lathe({{0, 0}, {0.10f, 0.02f}, {0.12f, 0.10f}, {0, 0.13f}}, /*sides=*/10, /*creaseDegrees=*/180)
            .Move({0, 2.14f, 0.1f}),
        Bulb);

    // The board for the stall's name. The client writes the name on it later.
    const Vector2 half = StallBoardSize * 0.5f;
    frame.Add("Smooth",
              Plank(StallBoard + Vector3{-half.x, -half.y, 0.006f},
                    StallBoard + Vector3{half.x, half.y, 0.045f}, /*bevel=*/0.012f),
              {0.17f, 0.11f, 0.09f, 1});
    return frame.BakeOcclusion(/*reach=*/0.9f);
}

namespace {

/// Number of the awning's stripes, in both colours.
constexpr int StripeCount = 10;

/// Returns a stripe of the awning. The cloth runs from the back down to the front. At both ends, it hangs
/// over and has a scalloped edge.
Surface AwningStripe(int number) {
    const float width = 2 * (HalfWidth + 0.12f) / StripeCount;
    const float left = -HalfWidth - 0.12f + width * number, right = left + width;

    // Adds a row of three vertices across the stripe, where the cloth sags in the middle.
    Surface cloth;
    const auto addRow = [&](float z, float height, float middleHeight) {
        const uint32_t row = cloth.Add({left, height, z});
        cloth.Add({(left + right) / 2, middleHeight, z});
        cloth.Add({right, height, z});
        return row;
    };
    addRow(BackZ + 0.16f, 2.54f, 2.49f);
    addRow(BackZ + 0.14f, 2.76f, 2.76f);
    addRow(0.25f, 2.56f, 2.56f - 0.02f);
    addRow(-0.40f, 2.40f, 2.40f - 0.02f);
    addRow(FrontZ - 0.56f, 2.26f, 2.26f);
    const uint32_t lastRow = addRow(FrontZ - 0.58f, 2.10f, 2.05f);

    // Connect each row with the next one. `row`: index of the row's first vertex.
    constexpr uint32_t RowSize = 3;
    for (uint32_t row = 0; row < lastRow; row += RowSize) {
        for (uint32_t i = 0; i < 2; ++i) {
            const uint32_t a = row + i, below = a + RowSize;
            cloth.AddQuad(a, a + 1, below + 1, below);
        }
    }
    return cloth;
}

/// Returns every second stripe of the awning, beginning with the stripe `first`. Each of the two colours is a
/// prop of its own, because stalls tint only the white stripes.
Prop Awning(const char* name, int first, Colour colour) {
    constexpr Colour Shaded{0.82f, 0.80f, 0.76f, 0.6f};  // alpha: how much of the sky the underside sees
    Prop awning{name, {}};
    for (int i = first; i < StripeCount; i += 2) {
        // The underside is darker, and lies a little below the upper side.
        const Surface above = AwningStripe(i);
        Surface below = Surface(above).Flip();
        below.Move({0, -0.008f, 0.004f});
        awning.Add("Soft", Surface(above).ComputeNormals(/*creaseDegrees=*/40).Paint(Colour::White()),
                   colour);
        awning.Add("Soft", below.ComputeNormals(/*creaseDegrees=*/40).Paint(Shaded), colour);
    }
    return awning;
}

}  // namespace

Prop StallAwning() { return Awning("StallAwning", /*first=*/0, Cream); }
Prop StallStripes() { return Awning("StallStripes", /*first=*/1, Colour::White()); }

Prop StallGoods(int ware) {
    // In the order of the server's numbers for wares.
    static constexpr void (*AddWares[StallWares])(Prop&) = {AddFruit,    AddLanterns, AddPottery,
                                                            AddPastries, AddBooks,    AddFlowers};
    Prop goods{"StallGoods" + std::to_string(ware), {}};
    AddWares[ware](goods);
    return goods.BakeOcclusion(/*reach=*/0.3f, /*onGround=*/false);
}

Prop LanternPole() {
    Prop pole{"LanternPole", {}};
    pole.Add("Smooth",
             Lathe({{0, 0},
                    {0.20f, 0},
                    {0.20f, 0.05f},
                    {0.05f, 0.10f},
                    {0.036f, 0.16f},
                    {0.030f, 3.02f},
                    {0.05f, 3.04f},
                    {0.05f, 3.09f},
                    {0, 3.14f}},
                   /*sides=*/8, /*creaseDegrees=*/35),
             DarkWood);

    // The arms.
    for (const float side : {-1.0f, 1.0f}) {
        pole.Add("Smooth",
                 Rod(CurveThrough({{0, 2.66f, 0}, {0.30f * side, 2.92f, 0}, {0.66f * side, 2.88f, 0}},
                                  /*between=*/2),
                     /*radius=*/0.016f, /*sides=*/4),
                 DarkWood);
    }
    return pole;
}

Prop MarketLantern() {
    const Prop paper = PaperLantern(0.20f, 0.24f, {1.0f, 0.50f, 0.28f, 1});
    Prop lantern{"MarketLantern", {}};
    lantern.hangs = true;  // keeps its underside, which people can see
    lantern.Add(paper, Matrix::Compose({0, -0.44f, 0}, {}, Vector3::One()));
    lantern.Add("Smooth", Rod({{0, 0, 0}, {0, -0.20f, 0}}, /*radius=*/0.006f, /*sides=*/3), DarkWood);

    // A tassel of five threads.
    for (int i = 0; i < 5; ++i) {
        const float turn = 1.2566f * i;  // steps of a fifth of a circle
        lantern.Add("Soft",
                    Rod({{std::sin(turn) * 0.012f, -0.68f, std::cos(turn) * 0.012f},
                         {std::sin(turn) * 0.022f, -0.86f, std::cos(turn) * 0.022f}},
                        /*radius=*/0.006f, /*sides=*/3),
                    {0.86f, 0.26f, 0.20f, 1});
    }
    return lantern;
}

namespace {

/// Height of the posts at the back of the stage, and their z.
constexpr float StageTop = 3.7f, StageBackZ = StageDepth - 0.1f;

/// Adds the floor, the boards around it, and two steps in front.
void AddStageFloor(Prop& stage) {
    for (int i = 0; i < 13; ++i) {
        const float z = 0.02f + 0.2f * i;
        stage.Add("Smooth",
                  Slab({-StageHalfWidth, StageHeight - 0.04f, z}, {StageHalfWidth, StageHeight, z + 0.192f}),
                  VaryColour(Pine, 70 + i, 0.14f) * 0.9f);
    }

    // The boards in front, at the sides and at the back.
    for (int i = 0; i < 24; ++i) {
        const float x = -StageHalfWidth + 0.25f * i;
        stage.Add("Smooth", Slab({x, 0, 0.05f}, {x + 0.24f, StageHeight - 0.04f, 0.08f}),
                  VaryColour(DarkWood, 90 + i, 0.2f));
    }
    for (const float x : {-StageHalfWidth, StageHalfWidth - 0.04f})
        stage.Add("Smooth", Slab({x, 0, 0.05f}, {x + 0.04f, StageHeight - 0.04f, StageDepth}), DarkWood);
    stage.Add(
        "Smooth",
        Slab({-StageHalfWidth, 0, StageDepth - 0.04f}, {StageHalfWidth, StageHeight - 0.04f, StageDepth}),
        DarkWood);

    // The steps.
    for (int i = 0; i < 2; ++i) {
        const float y = 0.15f * (i + 1), z = -0.30f * (2 - i);
        stage.Add("Smooth", Plank({-0.9f, 0, z}, {0.9f, y, z + 0.32f}, /*bevel=*/0.008f),
                  VaryColour(Pine, 120 + i));
    }
}

/// Adds a loudspeaker beside a front post. `side`: 1 for the post at x > 0, -1 for the one at x < 0.
void AddLoudspeaker(Prop& posts, float side) {
    const float x = (StageHalfWidth - 0.55f) * side;
    posts.Add("Smooth",
              Slab({x - 0.24f, StageHeight, 0.42f}, {x + 0.24f, StageHeight + 0.95f, 0.82f}, /*bevel=*/0.02f),
              {0.13f, 0.13f, 0.15f, 1});

    // Two cones, given by their height on the box and their radius.
    for (const auto& [y, radius] : {std::pair{0.32f, 0.17f}, {0.70f, 0.10f}}) {
        Surface cone = Lathe({{0, 0}, {radius, 0.012f}, {radius, 0}, {radius * 1.1f, 0}}, /*sides=*/14,
                             /*creaseDegrees=*/40);
        cone.Transform(
            Matrix::Compose({x, StageHeight + y, 0.415f}, Quaternion::Euler({-90, 0, 0}), Vector3::One()));
        posts.Add("Smooth", cone, {0.34f, 0.34f, 0.37f, 1});
    }
}

/// Adds the frame of poles around the stage, with loudspeakers at its front posts. The posts at the back
/// belong to the curtain. The frame is in three props, so that each can fade alone when it hides the player.
void AddStageFrame(Prop& posts, Prop& beam, Prop& curtain) {
    for (const float side : {-1.0f, 1.0f}) {
        const float x = (StageHalfWidth - 0.08f) * side;
        curtain.Add("Smooth",
                    Slab({x - 0.05f, 0, StageBackZ - 0.05f}, {x + 0.05f, StageTop, StageBackZ + 0.05f}),
                    DarkWood);
        posts.Add("Smooth", Slab({x - 0.05f, 0, 0.20f}, {x + 0.05f, StageTop - 0.2f, 0.30f}), DarkWood);
        beam.Add("Smooth",
                 Rod({{x, StageTop - 0.24f, 0.25f}, {x, StageTop - 0.04f, StageBackZ}}, /*radius=*/0.03f,
                     /*sides=*/4),
                 DarkWood);
        AddLoudspeaker(posts, side);
    }
    curtain.Add("Smooth",
                Slab({-StageHalfWidth, StageTop - 0.09f, StageBackZ - 0.05f},
                     {StageHalfWidth, StageTop + 0.01f, StageBackZ + 0.05f}),
                DarkWood);
    beam.Add("Smooth",
             Slab({-StageHalfWidth, StageTop - 0.29f, 0.20f}, {StageHalfWidth, StageTop - 0.19f, 0.30f}),
             DarkWood);
}

/// Adds the cloth of the curtain, which hangs in folds.
void AddCurtainCloth(Prop& curtain) {
    const int folds = 30;
    const float halfWidth = StageHalfWidth - 0.14f;  // between the posts
    const float width = 2 * halfWidth / folds;
    for (int i = 0; i < folds; ++i) {
        // The cloth runs in a zigzag: `depth` and `nextDepth` are the positions of the fold's two edges.
        const float x = -halfWidth + width * i;
        const float depth = i % 2 ? 0.07f : 0, nextDepth = i % 2 ? 0 : 0.07f;
        Surface fold;
        for (const float y : {StageHeight, StageTop - 0.1f}) {
            fold.Add({x, y, StageBackZ - 0.12f + depth});
            fold.Add({x + width, y, StageBackZ - 0.12f + nextDepth});
        }
        fold.AddQuad(2, 3, 1, 0);

        const Colour cloth = VaryColour({0.50f, 0.15f, 0.17f, 1}, 140 + i, 0.08f);
        Surface rear = Surface(fold).Flip();
        curtain.Add("Soft", fold.ComputeNormals(/*creaseDegrees=*/10).Paint(Colour::White()), cloth);

        // Line the back of the curtain with awning canvas, in stripes of three folds. The sun never reaches
        // this side, so use pale colours to make up for the weak light.
        curtain.Add("Soft",
                    rear.Move({0, 0, 0.01f}).ComputeNormals(/*creaseDegrees=*/10).Paint(Colour::White()),
                    i / 3 % 2 ? Colour{0.96f, 0.88f, 0.74f, 1} : Colour{0.76f, 0.38f, 0.32f, 1});
    }
}

/// Adds a microphone and a stool for visitors.
void AddStageFurniture(Prop& stage) {
    constexpr Vector3 Microphone{0, StageHeight, 0.8f}, Stool{1.1f, StageHeight, 1.2f};
    stage.Add("Smooth",
              Lathe({{0, 0}, {0.14f, 0}, {0.14f, 0.02f}, {0.014f, 0.03f}, {0.012f, 1.42f}, {0, 1.42f}},
                    /*sides=*/10, /*creaseDegrees=*/35)
                  .Move(Microphone),
              Iron);
    stage.Add("Smooth", Globe(Microphone + Vector3{0, 1.40f, 0}, 0.036f), {0.5f, 0.5f, 0.52f, 1});

    // The stool, with three legs.
    stage.Add(
        "Smooth",
        Lathe({{0, 0.44f}, {0.17f, 0.44f}, {0.18f, 0.48f}, {0, 0.49f}}, /*sides=*/14, /*creaseDegrees=*/40)
            .Move(Stool),
        Pine);
    for (int i = 0; i < 3; ++i) {
        const float turn = 2.0944f * i;  // steps of a third of a circle
        stage.Add("Smooth",
                  Rod({{Stool.x + std::sin(turn) * 0.19f, Stool.y, Stool.z + std::cos(turn) * 0.19f},
                       {Stool.x + std::sin(turn) * 0.11f, Stool.y + 0.44f, Stool.z + std::cos(turn) * 0.11f}},
                      /*radius=*/0.016f, /*sides=*/5),
                  DarkWood);
    }
}

}  // namespace

Prop Stage() {
    Prop stage{"Stage", {}}, posts{"StagePosts", {}}, beam{"StageBeam", {}}, curtain{"StageCurtain", {}};
    AddStageFloor(stage);
    AddStageFrame(posts, beam, curtain);
    AddCurtainCloth(curtain);

    // Bulbs below the beam.
    for (int i = 0; i <= 24; ++i)
        beam.AddUnlit(Globe({-StageHalfWidth + 0.25f * i, StageTop - 0.36f, 0.25f}, 0.030f), Bulb);

    AddStageFurniture(stage);
    Prop::BakeOcclusion({&stage, &posts, &beam, &curtain}, /*reach=*/1.2f);
    stage.separateParts = {posts, beam, curtain};  // each fades alone when it hides the player
    return stage;
}

Prop StageLamp() {
    Prop lamp{"StageLamp", {}};
    lamp.hangs = true;  // keeps its underside, which people can see
    lamp.Add("Smooth",
             Lathe({{0, 0.24f}, {0.07f, 0.24f}, {0.09f, 0.20f}, {0.12f, 0.01f}, {0.11f, 0.01f}, {0, 0.10f}},
                   /*sides=*/12, /*creaseDegrees=*/40),
             Iron);
    lamp.AddUnlit(Lathe({{0, 0.0f}, {0.105f, 0.02f}, {0, 0.03f}}, /*sides=*/12, /*creaseDegrees=*/40),
                  Colour::White());
    return lamp;
}

}  // namespace content
