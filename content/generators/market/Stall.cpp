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

constexpr float Half = 1.30f, Counter = 0.92f, Front = -0.62f, Back = 0.92f;

/// Returns a ball that lies on something, so it is open at the bottom. `size` is its radius.
Surface Globe(Vector3 foot, float size, float high = 1) {
    return Lathe({{0.80f, 0.36f}, {1, 1}, {0.80f, 1.62f}, {0, 1.96f}}, 7, 180)
        .Transform(Matrix::Compose(foot, {}, {size, size * high, size}));
}

/// Returns a coarse ball, for places where other balls hide most of it.
Surface CoarseBall(Vector3 foot, float size) {
    return Lathe({{0.97f, 0.74f}, {0.90f, 1.44f}, {0, 1.96f}}, 6, 180)
        .Transform(Matrix::Compose(foot, {}, {size, size, size}));
}

/// Returns a coarse ball for things that are no larger than a fingertip.
Surface TinyBall(Vector3 foot, float size, float high = 1) {
    return Lathe({{0.92f, 0.5f}, {0.86f, 1.5f}, {0, 1.96f}}, 6, 180)
        .Transform(Matrix::Compose(foot, {}, {size, size * high, size}));
}

/// Adds a flat wooden box without a lid. Its front is a little lower than its other sides.
void AddCrate(Prop& prop, Vector3 foot, float wide, float deep, uint32_t seed) {
    const float high = 0.13f, board = 0.015f;
    const Colour wood = VaryColour(Pine, seed, 0.2f);
    const auto side = [&](Vector3 low, Vector3 size) {
        prop.Add("Smooth", Slab(foot + low, foot + low + size), wood);
    };
    side({-wide / 2, 0, -deep / 2}, {wide, 0.015f, deep});
    side({-wide / 2, 0, -deep / 2}, {wide, high * 0.8f, board});
    side({-wide / 2, 0, deep / 2 - board}, {wide, high, board});
    for (const float x : {-wide / 2, wide / 2 - board}) side({x, 0, -deep / 2}, {board, high, deep});
}

/// Paints a surface behind the counter as if the lamp below the awning lit it. It is brightest near the lamp,
/// in the middle of the stall.
Surface PaintInLamplight(Surface surface, Colour colour) {
    return surface.Paint([=](Vector3 p, Vector3 normal) {
        const float away = std::hypot(p.x * 0.75f, p.y - 1.9f);
        const float light = (1.4f - 0.5f * away) * (normal.z < -0.5f  ? 1
                                                    : normal.y > 0.5f ? 0.85f
                                                                      : 0.5f);
        // Convert the colour to linear. The unlit material doesn't convert it back, so the surface looks
        // darker than `colour`. ShelfColour() makes the colours of goods brighter to compensate for that.
        const auto part = [&](float value) { return std::pow(value, 2.2f) * std::max(light, 0.16f); };
        return Colour{part(colour.r), part(colour.g), part(colour.b), 1};
    });
}

/// Returns the colour to pass to PaintInLamplight() for goods that have `colour` on the counter, so that they
/// look the same on the shelves.
Colour ShelfColour(Colour colour) {
    return {std::sqrt(colour.r), std::sqrt(colour.g) * 0.92f, std::sqrt(colour.b) * 0.80f, 1};
}

constexpr float Shelves[] = {1.10f, 1.60f}, ShelfThick = 0.03f;

/// Adds a round thing on a shelf. People see only its front, so two flat sides are enough to make it look
/// round.
void AddShelfItem(Prop& goods, const std::vector<Vector2>& outline, Vector3 foot, Colour colour) {
    Surface front;
    for (const Vector2 at : outline) {
        for (const float side : {-1.0f, 0.0f, 1.0f})
            front.Add(foot + Vector3{side * at.x, at.y, side == 0 ? -0.6f * at.x : 0});
    }
    for (uint32_t i = 0; i + 4 < front.VertexCount(); ++i) {
        if (i % 3 < 2) front.AddQuad(i + 3, i + 4, i + 1, i);
    }
    front.normals.assign(front.VertexCount(), {0, 0, -1});
    front = PaintInLamplight(std::move(front), ShelfColour(colour));
    for (size_t i = 0; i < front.VertexCount(); ++i) {
        if (i % 3 != 1) front.colours[i] = front.colours[i] * (i % 3 == 0 ? 0.4f : 0.6f);
    }
    goods.AddUnlit(std::move(front));
}

/// Calls `put` for six places on each shelf.
void ForEachShelfPlace(const std::function<void(Vector3 foot, uint32_t number)>& put) {
    for (uint32_t i = 0; i < 12; ++i) {
        const float x = -1.0f + 0.4f * static_cast<float>(i % 6) + 0.06f * (Random(i + 40) - 0.5f);
        put({x, Shelves[i / 6] + ShelfThick, Back - 0.18f}, i);
    }
}

/// Adds fruit in crates on the counter, and jars of jam on the shelves.
void AddFruit(Prop& goods) {
    const Colour kinds[] = {{0.86f, 0.30f, 0.20f, 1},
                            {0.96f, 0.60f, 0.18f, 1},
                            {0.58f, 0.68f, 0.24f, 1},
                            {0.93f, 0.78f, 0.30f, 1},
                            {0.60f, 0.22f, 0.34f, 1}};
    for (int crate = 0; crate < 5; ++crate) {
        const float x = -0.96f + 0.48f * crate;
        AddCrate(goods, {x, Counter, -0.22f}, 0.44f, 0.50f, 5 + crate);
        for (int i = 0; i < 20; ++i) {
            const uint32_t seed = static_cast<uint32_t>(crate * 100 + i);
            const int layer = i < 12 ? 0 : 1, place = layer == 0 ? i : i - 12, columns = layer == 0 ? 4 : 3;
            const float apart = 0.098f;
            const Vector3 at{x + (place % columns - (columns - 1) * 0.5f) * apart,
                             Counter + 0.04f + 0.075f * layer,
                             -0.22f + (place / columns - 1.0f + 0.3f * layer) * 0.13f};
            const float size = 0.046f + 0.006f * Random(seed);
            const Colour skin = VaryColour(kinds[crate], seed, 0.25f);
            // Fruit in the lower layer is mostly hidden, so it's coarser and casts no shadows.
            if (layer == 0)
                goods.Add("Flat", CoarseBall(at, size), skin);
            else
                goods.Add("Smooth", Globe(at, size), skin);
        }
    }
    // The jars of jam.
    ForEachShelfPlace([&](Vector3 foot, uint32_t i) {
        AddShelfItem(goods, {{0.08f, 0}, {0.085f, 0.15f}, {0.06f, 0.19f}}, foot,
                     VaryColour(kinds[i * 3 % 5], i, 0.2f));
        AddShelfItem(goods, {{0.07f, 0.19f}, {0.07f, 0.225f}}, foot, Cream);
    });
}

void AddLanterns(Prop& goods) {
    const Colour papers[] = {
        {1.0f, 0.44f, 0.26f, 1}, {1.0f, 0.82f, 0.52f, 1}, {1.0f, 0.62f, 0.32f, 1}, {0.96f, 0.52f, 0.48f, 1}};
    for (int i = 0; i < 5; ++i) {
        const float radius = 0.13f + 0.03f * (i % 2), tall = 0.15f + 0.03f * ((i + 1) % 2);
        goods.Add(PaperLantern(radius, tall, papers[i % 4]),
                  Matrix::Compose({-0.96f + 0.48f * i, Counter + tall, -0.26f}, {}, Vector3::One()));
    }
    for (int i = 0; i < 6; ++i) {
        const float x = -1.0f + 0.4f * i, y = 1.72f + 0.10f * (i % 2);
        goods.Add(PaperLantern(0.12f, 0.14f, papers[(i + 1) % 4]),
                  Matrix::Compose({x, y, 0.42f}, {}, Vector3::One()));
        goods.Add("Smooth", Rod({{x, y + 0.14f, 0.42f}, {x, 2.36f, 0.42f}}, 0.004f, 3), DarkWood);
    }
    ForEachShelfPlace([&](Vector3 foot, uint32_t i) {
        AddShelfItem(goods, {{0.05f, 0}, {0.125f, 0.07f}, {0.125f, 0.17f}, {0.05f, 0.24f}}, foot,
                     papers[i * 3 % 4]);
    });
}

void AddPottery(Prop& goods) {
    const Colour glazes[] = {Porcelain, {0.36f, 0.56f, 0.62f, 1}, Clay, {0.52f, 0.62f, 0.48f, 1}};
    for (int i = 0; i < 9; ++i) {
        const float x = -1.04f + 0.26f * i, z = i % 2 ? -0.10f : -0.34f, size = 0.9f + 0.3f * Random(70 + i);
        // Vases, bowls and tea pots by turns.
        const std::vector<Vector2> vase = {{0.045f, 0},     {0.085f, 0.07f}, {0.095f, 0.15f}, {0.04f, 0.25f},
                                           {0.035f, 0.29f}, {0.055f, 0.32f}, {0, 0.30f}},
                                   bowl = {{0.04f, 0},
                                           {0.045f, 0.015f},
                                           {0.10f, 0.075f},
                                           {0.095f, 0.078f},
                                           {0, 0.03f}},
                                   pot = {{0.05f, 0},       {0.095f, 0.045f}, {0.10f, 0.09f}, {0.05f, 0.14f},
                                          {0.015f, 0.145f}, {0.016f, 0.17f},  {0, 0.175f}};
        const Surface shape = Lathe(i % 3 == 0 ? vase : i % 3 == 1 ? bowl : pot, 12, 60);
        const Colour glaze = VaryColour(glazes[i % 4], 90 + i, 0.1f);
        goods.Add("Smooth",
                  Surface(shape).Transform(Matrix::Compose({x, Counter, z}, {}, Vector3::One() * size)),
                  glaze);
        if (i % 3 != 2) continue;
        goods.Add("Smooth",
                  Rod(CurveThrough({{x + 0.08f * size, Counter + 0.05f, z},
                                    {x + 0.14f * size, Counter + 0.08f, z},
                                    {x + 0.16f * size, Counter + 0.14f * size, z}},
                                   2),
                      0.012f, 5),
                  glaze);
    }
    ForEachShelfPlace([&](Vector3 foot, uint32_t i) {
        const Colour glaze = VaryColour(glazes[i * 5 % 4], i, 0.15f);
        if (i % 2)
            AddShelfItem(goods, {{0.05f, 0}, {0.11f, 0.09f}, {0.04f, 0.2f}, {0.055f, 0.25f}}, foot, glaze);
        else
            AddShelfItem(goods, {{0.05f, 0}, {0.13f, 0.08f}, {0.135f, 0.11f}}, foot, glaze);
    });
}

void AddPastries(Prop& goods) {
    const Colour crust{0.80f, 0.54f, 0.27f, 1};
    for (int tray = 0; tray < 4; ++tray) {
        const float x = -0.93f + 0.62f * tray;
        goods.Add("Smooth", Slab({x - 0.28f, Counter, -0.46f}, {x + 0.28f, Counter + 0.018f, 0.02f}, 0.004f),
                  {0.72f, 0.72f, 0.70f, 1});
        for (int i = 0; i < 12; ++i) {
            const Vector3 at{x - 0.20f + 0.135f * (i % 4), Counter + 0.018f, -0.37f + 0.15f * (i / 4)};
            const uint32_t seed = static_cast<uint32_t>(300 + tray * 20 + i);
            if (tray % 2 == 0) {
                goods.Add("Soft", Globe(at, 0.055f, 0.62f), VaryColour(tray ? Cream : crust, seed, 0.14f));
            } else {
                goods.Add("Soft",
                          Slab(at - Vector3{0.05f, 0, 0.055f}, at + Vector3{0.05f, 0.05f, 0.055f}, 0.012f),
                          VaryColour(crust, seed, 0.2f));
                goods.Add("Smooth", TinyBall(at + Vector3{0, 0.045f, 0}, 0.018f), {0.78f, 0.20f, 0.20f, 1});
            }
        }
    }
    // Loaves with floury cuts on the lower shelf, and iced cakes with a cherry on the upper one.
    const Colour icings[] = {Cream, {0.94f, 0.62f, 0.64f, 1}, {0.42f, 0.24f, 0.16f, 1}};
    ForEachShelfPlace([&](Vector3 foot, uint32_t i) {
        if (i < 6) {
            AddShelfItem(goods, {{0.14f, 0}, {0.165f, 0.06f}, {0.135f, 0.12f}, {0.07f, 0.145f}}, foot,
                         VaryColour({0.98f, 0.70f, 0.36f, 1}, i, 0.1f));
            for (const float x : {-0.07f, -0.01f, 0.05f}) {
                const Surface cut =
                    Panel(foot + Vector3{x, 0.05f, -0.11f}, {-0.02f, 0, 0}, {0.03f, 0.065f, 0});
                goods.AddUnlit(PaintInLamplight(cut, ShelfColour(Cream)));
            }
            return;
        }
        AddShelfItem(goods, {{0.13f, 0}, {0.13f, 0.08f}}, foot, {0.92f, 0.74f, 0.46f, 1});
        AddShelfItem(goods, {{0.14f, 0.07f}, {0.14f, 0.125f}, {0.12f, 0.14f}}, foot, icings[i % 3]);
        AddShelfItem(goods, {{0.022f, 0.14f}, {0.022f, 0.18f}}, foot, {0.78f, 0.20f, 0.20f, 1});
    });
}

void AddBooks(Prop& goods) {
    const Colour covers[] = {{0.48f, 0.20f, 0.18f, 1}, {0.22f, 0.36f, 0.42f, 1}, {0.78f, 0.62f, 0.34f, 1},
                             {0.34f, 0.42f, 0.30f, 1}, {0.86f, 0.82f, 0.74f, 1}, {0.30f, 0.26f, 0.42f, 1}};
    for (int pile = 0; pile < 7; ++pile) {
        const float x = -1.02f + 0.34f * pile;
        float y = Counter;
        for (int i = 0; i < 3 + (pile * 5) % 4; ++i) {
            const uint32_t seed = static_cast<uint32_t>(500 + pile * 10 + i);
            const float thick = 0.022f + 0.024f * Random(seed), turn = 24 * (Random(seed + 3) - 0.5f);
            const Matrix place =
                Matrix::Compose({x, y, -0.26f}, Quaternion::Euler({0, turn, 0}), Vector3::One());
            goods.Add("Smooth", Slab({-0.11f, 0, -0.16f}, {0.11f, thick, 0.16f}).Transform(place),
                      VaryColour(covers[seed % 6], seed, 0.16f));
            goods.Add("Smooth",
                      Slab({-0.112f, 0.004f, -0.15f}, {0.08f, thick - 0.004f, 0.162f}).Transform(place),
                      Cream);
            y += thick;
        }
    }
    // On the shelves, people see the spines of the books.
    for (const float shelf : Shelves) {
        uint32_t seed = static_cast<uint32_t>(shelf * 1000);
        for (float x = -1.18f; x < 1.13f; ++seed) {
            const float thick = 0.035f + 0.03f * Random(seed), high = 0.22f + 0.10f * Random(seed + 9);
            const Surface back =
                Panel({x + thick, shelf + ShelfThick, Back - 0.25f}, {-thick, 0, 0}, {0, high, 0});
            goods.AddUnlit(
                PaintInLamplight(back, ShelfColour(VaryColour(covers[seed * 7 % 6], seed, 0.25f))));
            x += thick + (seed % 9 == 0 ? 0.09f : 0.004f);
        }
    }
}

void AddFlowers(Prop& goods) {
    const Colour petals[] = {{0.92f, 0.46f, 0.52f, 1},
                             {0.97f, 0.82f, 0.40f, 1},
                             {0.96f, 0.93f, 0.92f, 1},
                             {0.66f, 0.50f, 0.82f, 1},
                             {0.94f, 0.58f, 0.34f, 1}};
    for (int pot = 0; pot < 7; ++pot) {
        const Vector3 foot{-1.02f + 0.34f * pot, Counter, pot % 2 ? -0.10f : -0.36f};
        goods.Add("Rough",
                  Lathe({{0.07f, 0}, {0.105f, 0.15f}, {0.115f, 0.15f}, {0.115f, 0.18f}, {0, 0.17f}}, 10, 35)
                      .Move(foot),
                  VaryColour(Clay, 600 + pot, 0.2f));
        goods.Add("Soft", Globe(foot + Vector3{0, 0.15f, 0}, 0.13f, 0.9f), VaryColour(Leaf, 620 + pot, 0.2f));
        for (int i = 0; i < 12; ++i) {
            const uint32_t seed = static_cast<uint32_t>(640 + pot * 20 + i);
            const float turn = 2.4f * i, out = 0.125f * std::sqrt((i + 0.5f) / 12);
            const Vector3 at =
                foot + Vector3{std::sin(turn) * out, 0.41f - out * 0.75f, std::cos(turn) * out};
            goods.Add("Soft", TinyBall(at, 0.026f, 0.7f), VaryColour(petals[pot % 5], seed, 0.16f));
        }
    }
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
    constexpr float Left = 0.05f - Half, Wide = -2 * Left / Folds, Rail = 1.04f;
    const auto strip = [&](int i, float foot, float top, float in, float next, Colour colour) {
        const float x = Left + Wide * static_cast<float>(i);
        Surface strip;
        for (const float y : {foot, top}) {
            strip.Add({x, y, Back - in});
            strip.Add({x + Wide, y, Back - next});
        }
        strip.AddQuad(0, 1, 3, 2);
        frame.Add("Soft", strip.ComputeNormals(10).Paint(Colour::White()), colour);
    };
    for (int i = 0; i < Folds; ++i) {
        const uint32_t seed = 200 + static_cast<uint32_t>(i);
        strip(i, 0.08f, Rail, 0.025f, 0.025f, VaryColour(Pine, seed, 0.3f) * 0.8f);
        const float in = i % 2 ? 0.01f : 0.04f;
        strip(i, Rail, 2.5f, in, 0.05f - in, i % 2 ? Cream * 0.9f : Colour{0.80f, 0.64f, 0.48f, 1});
    }
    frame.Add("Smooth", Slab({Left, Rail - 0.03f, Back - 0.035f}, {-Left, Rail + 0.03f, Back}), DarkWood);
}

}  // namespace

Prop StallFrame() {
    Prop frame{"StallFrame", {}};
    // Boards in front, and a worktop that sticks out a little.
    for (int i = 0; i < 11; ++i) {
        const float x = -Half + 0.02f + 0.232f * i;
        frame.Add("Smooth", Plank({x, 0.08f, Front}, {x + 0.224f, Counter - 0.05f, Front + 0.03f}, 0.006f),
                  VaryColour(Pine, 10 + i, 0.16f));
    }
    for (const float x : {-Half, Half - 0.03f})
        frame.Add("Smooth", Slab({x, 0.08f, Front}, {x + 0.03f, Counter - 0.05f, 0.14f}), Pine);
    frame.Add("Smooth",
              Plank({-Half - 0.07f, Counter - 0.05f, Front - 0.07f}, {Half + 0.07f, Counter, 0.18f}, 0.01f),
              VaryColour(Pine, 40, 0.1f) * 0.86f);
    for (const float x : {-Half + 0.03f, Half - 0.03f}) {
        frame.Add("Smooth", Slab({x - 0.035f, 0, Front + 0.02f}, {x + 0.035f, 2.34f, Front + 0.09f}),
                  DarkWood);
        frame.Add("Smooth", Slab({x - 0.035f, 0, Back - 0.07f}, {x + 0.035f, 2.66f, Back}), DarkWood);
        // A bar that follows the curve of the awning, close below it.
        frame.Add("Smooth",
                  Rod({{x, 2.21f, Front - 0.5f}, {x, 2.34f, -0.40f}, {x, 2.50f, 0.25f}, {x, 2.66f, Back}},
                      0.022f, 4),
                  DarkWood);
    }
    // Shelves along a back wall of cloth.
    frame.AddUnlit(PaintInLamplight(
        Panel({Half - 0.05f, 0.3f, Back - 0.05f}, {0.1f - 2 * Half, 0, 0}, {0, 2.2f, 0}, 6, 5)
            .ComputeNormals(),
        {0.82f, 0.66f, 0.48f, 1}));
    AddRear(frame);
    for (const float y : Shelves) {
        frame.AddUnlit(PaintInLamplight(
            Slab({-Half + 0.05f, y, Back - 0.33f}, {Half - 0.05f, y + ShelfThick, Back - 0.05f}), Pine));
    }
    // Bulbs on a wire below the awning's edge.
    const float wireZ = Front - 0.38f;
    std::vector<Vector3> wire;
    for (int i = 0; i <= 10; ++i) {
        const float x = -Half + 0.26f * i, y = 2.13f - 0.05f * static_cast<float>(i % 2 == 0 ? 0 : 1);
        wire.push_back({x, y, wireZ});
        if (i % 2 == 1)
            frame.AddUnlit(Lathe({{0, -0.10f}, {0.036f, -0.06f}, {0, -0.012f}}, 5, 180).Move({x, y, wireZ}),
                           Bulb);
    }
    frame.Add("Smooth", Rod(wire, 0.006f, 3), Iron);
    // The lamp that lights the goods.
    frame.AddUnlit(
        Lathe({{0, 0}, {0.10f, 0.02f}, {0.12f, 0.10f}, {0, 0.13f}}, 10, 180).Move({0, 2.14f, 0.1f}), Bulb);
    // The board for the stall's name. The client writes the name on it later.
    const Vector2 half = StallBoardSize * 0.5f;
    frame.Add("Smooth",
              Plank(StallBoard + Vector3{-half.x, -half.y, 0.006f},
                    StallBoard + Vector3{half.x, half.y, 0.045f}, 0.012f),
              {0.17f, 0.11f, 0.09f, 1});
    return frame.BakeOcclusion(0.9f);
}

namespace {

constexpr int Stripes = 10;

/// Returns a stripe of the awning. The cloth runs from the back down to the front, and has a scalloped edge
/// at both ends.
Surface AwningStripe(int number) {
    const float wide = 2 * (Half + 0.12f) / Stripes, left = -Half - 0.12f + wide * number,
                right = left + wide;
    Surface cloth;
    const Vector2 line[] = {{Back + 0.14f, 2.76f}, {0.25f, 2.56f}, {-0.40f, 2.40f}, {Front - 0.56f, 2.26f}};
    cloth.Add({left, 2.54f, Back + 0.16f});
    cloth.Add({(left + right) / 2, 2.49f, Back + 0.16f});
    cloth.Add({right, 2.54f, Back + 0.16f});
    for (const Vector2 at : line) {
        const float sag = at.y < 2.7f && at.y > 2.3f ? 0.02f : 0;
        cloth.Add({left, at.y, at.x});
        cloth.Add({(left + right) / 2, at.y - sag, at.x});
        cloth.Add({right, at.y, at.x});
    }
    const uint32_t edge = cloth.Add({left, 2.10f, Front - 0.58f});
    cloth.Add({(left + right) / 2, 2.05f, Front - 0.58f});
    cloth.Add({right, 2.10f, Front - 0.58f});
    for (uint32_t row = 0; row < edge; row += 3) {
        for (uint32_t i = 0; i < 2; ++i) {
            const uint32_t a = row + i;
            cloth.AddQuad(a, a + 1, a + 4, a + 3);
        }
    }
    return cloth;
}

Prop Awning(const char* name, int first, Colour colour) {
    Prop awning{name, {}};
    for (int i = first; i < Stripes; i += 2) {
        const Surface above = AwningStripe(i);
        Surface below = Surface(above).Flip();
        below.Move({0, -0.008f, 0.004f});
        awning.Add("Soft", Surface(above).ComputeNormals(40).Paint(Colour::White()), colour);
        awning.Add("Soft", below.ComputeNormals(40).Paint(Colour{0.82f, 0.80f, 0.76f, 0.6f}), colour);
    }
    return awning;
}

}  // namespace

Prop StallAwning() { return Awning("StallAwning", 0, Cream); }
Prop StallStripes() { return Awning("StallStripes", 1, Colour::White()); }

Prop StallGoods(int ware) {
    static constexpr void (*Wares[StallWares])(Prop&) = {AddFruit,    AddLanterns, AddPottery,
                                                         AddPastries, AddBooks,    AddFlowers};
    Prop goods{"StallGoods" + std::to_string(ware), {}};
    Wares[ware](goods);
    return goods.BakeOcclusion(0.3f, false);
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
                   8, 35),
             DarkWood);
    for (const float side : {-1.0f, 1.0f}) {
        pole.Add("Smooth",
                 Rod(CurveThrough({{0, 2.66f, 0}, {0.30f * side, 2.92f, 0}, {0.66f * side, 2.88f, 0}}, 2),
                     0.016f, 4),
                 DarkWood);
    }
    return pole;
}

Prop MarketLantern() {
    Prop lantern = PaperLantern(0.20f, 0.24f, {1.0f, 0.50f, 0.28f, 1});
    Prop hung{"MarketLantern", {}};
    hung.hangs = true;
    hung.Add(lantern, Matrix::Compose({0, -0.44f, 0}, {}, Vector3::One()));
    hung.Add("Smooth", Rod({{0, 0, 0}, {0, -0.20f, 0}}, 0.006f, 3), DarkWood);
    for (int i = 0; i < 5; ++i) {
        const float turn = 1.2566f * i;
        hung.Add("Soft",
                 Rod({{std::sin(turn) * 0.012f, -0.68f, std::cos(turn) * 0.012f},
                      {std::sin(turn) * 0.022f, -0.86f, std::cos(turn) * 0.022f}},
                     0.006f, 3),
                 {0.86f, 0.26f, 0.20f, 1});
    }
    return hung;
}

Prop Stage() {
    Prop stage{"Stage", {}}, posts{"StagePosts", {}}, beam{"StageBeam", {}}, curtain{"StageCurtain", {}};
    for (int i = 0; i < 13; ++i) {
        const float z = 0.02f + 0.2f * i;
        stage.Add("Smooth", Slab({-StageHalf, StageHeight - 0.04f, z}, {StageHalf, StageHeight, z + 0.192f}),
                  VaryColour(Pine, 70 + i, 0.14f) * 0.9f);
    }
    for (int i = 0; i < 24; ++i) {
        const float x = -StageHalf + 0.25f * i;
        stage.Add("Smooth", Slab({x, 0, 0.05f}, {x + 0.24f, StageHeight - 0.04f, 0.08f}),
                  VaryColour(DarkWood, 90 + i, 0.2f));
    }
    for (const float x : {-StageHalf, StageHalf - 0.04f})
        stage.Add("Smooth", Slab({x, 0, 0.05f}, {x + 0.04f, StageHeight - 0.04f, StageDepth}), DarkWood);
    stage.Add("Smooth",
              Slab({-StageHalf, 0, StageDepth - 0.04f}, {StageHalf, StageHeight - 0.04f, StageDepth}),
              DarkWood);
    for (int i = 0; i < 2; ++i) {
        const float y = 0.15f * (i + 1), z = -0.30f * (2 - i);
        stage.Add("Smooth", Plank({-0.9f, 0, z}, {0.9f, y, z + 0.32f}, 0.008f), VaryColour(Pine, 120 + i));
    }
    // A frame of poles, with a cloth behind and bulbs along its edge.
    const float high = 3.7f, back = StageDepth - 0.1f;
    for (const float side : {-1.0f, 1.0f}) {
        const float x = (StageHalf - 0.08f) * side;
        curtain.Add("Smooth", Slab({x - 0.05f, 0, back - 0.05f}, {x + 0.05f, high, back + 0.05f}), DarkWood);
        posts.Add("Smooth", Slab({x - 0.05f, 0, 0.20f}, {x + 0.05f, high - 0.2f, 0.30f}), DarkWood);
        beam.Add("Smooth", Rod({{x, high - 0.24f, 0.25f}, {x, high - 0.04f, back}}, 0.03f, 4), DarkWood);
        // Loudspeakers.
        const float out = (StageHalf - 0.55f) * side;
        posts.Add("Smooth",
                  Slab({out - 0.24f, StageHeight, 0.42f}, {out + 0.24f, StageHeight + 0.95f, 0.82f}, 0.02f),
                  {0.13f, 0.13f, 0.15f, 1});
        for (const auto& [y, radius] : {std::pair{0.32f, 0.17f}, {0.70f, 0.10f}}) {
            Surface cone = Lathe({{0, 0}, {radius, 0.012f}, {radius, 0}, {radius * 1.1f, 0}}, 14, 40);
            cone.Transform(Matrix::Compose({out, StageHeight + y, 0.415f}, Quaternion::Euler({-90, 0, 0}),
                                           Vector3::One()));
            posts.Add("Smooth", cone, {0.34f, 0.34f, 0.37f, 1});
        }
    }
    curtain.Add("Smooth",
                Slab({-StageHalf, high - 0.09f, back - 0.05f}, {StageHalf, high + 0.01f, back + 0.05f}),
                DarkWood);
    beam.Add("Smooth", Slab({-StageHalf, high - 0.29f, 0.20f}, {StageHalf, high - 0.19f, 0.30f}), DarkWood);
    const int folds = 30;
    const float wide = 2 * (StageHalf - 0.14f) / folds;
    for (int i = 0; i < folds; ++i) {
        const float x = -StageHalf + 0.14f + wide * i, in = i % 2 ? 0.07f : 0, next = i % 2 ? 0 : 0.07f;
        Surface fold;
        for (const float y : {StageHeight, high - 0.1f}) {
            fold.Add({x, y, back - 0.12f + in});
            fold.Add({x + wide, y, back - 0.12f + next});
        }
        fold.AddQuad(2, 3, 1, 0);
        const Colour cloth = VaryColour({0.50f, 0.15f, 0.17f, 1}, 140 + i, 0.08f);
        Surface rear = Surface(fold).Flip();
        curtain.Add("Soft", fold.ComputeNormals(10).Paint(Colour::White()), cloth);
        // Line the back of the curtain with awning canvas. The sun never reaches this side, so use pale
        // colours to make up for the weak light.
        curtain.Add("Soft", rear.Move({0, 0, 0.01f}).ComputeNormals(10).Paint(Colour::White()),
                    i / 3 % 2 ? Colour{0.96f, 0.88f, 0.74f, 1} : Colour{0.76f, 0.38f, 0.32f, 1});
    }
    for (int i = 0; i <= 24; ++i)
        beam.AddUnlit(Globe({-StageHalf + 0.25f * i, high - 0.36f, 0.25f}, 0.030f), Bulb);
    // A microphone and a stool for visitors.
    stage.Add(
        "Smooth",
        Lathe({{0, 0}, {0.14f, 0}, {0.14f, 0.02f}, {0.014f, 0.03f}, {0.012f, 1.42f}, {0, 1.42f}}, 10, 35)
            .Move({0, StageHeight, 0.8f}),
        Iron);
    stage.Add("Smooth", Globe({0, StageHeight + 1.40f, 0.8f}, 0.036f), {0.5f, 0.5f, 0.52f, 1});
    stage.Add("Smooth",
              Lathe({{0, 0.44f}, {0.17f, 0.44f}, {0.18f, 0.48f}, {0, 0.49f}}, 14, 40)
                  .Move({1.1f, StageHeight, 1.2f}),
              Pine);
    for (int i = 0; i < 3; ++i) {
        const float turn = 2.0944f * i;
        stage.Add("Smooth",
                  Rod({{1.1f + std::sin(turn) * 0.19f, StageHeight, 1.2f + std::cos(turn) * 0.19f},
                       {1.1f + std::sin(turn) * 0.11f, StageHeight + 0.44f, 1.2f + std::cos(turn) * 0.11f}},
                      0.016f, 5),
                  DarkWood);
    }
    Prop::BakeOcclusion({&stage, &posts, &beam, &curtain}, 1.2f);
    stage.separateParts = {posts, beam, curtain};
    return stage;
}

Prop StageLamp() {
    Prop lamp{"StageLamp", {}};
    lamp.hangs = true;
    lamp.Add("Smooth",
             Lathe({{0, 0.24f}, {0.07f, 0.24f}, {0.09f, 0.20f}, {0.12f, 0.01f}, {0.11f, 0.01f}, {0, 0.10f}},
                   12, 40),
             Iron);
    lamp.AddUnlit(Lathe({{0, 0.0f}, {0.105f, 0.02f}, {0, 0.03f}}, 12, 40), Colour::White());
    return lamp;
}

}  // namespace content
