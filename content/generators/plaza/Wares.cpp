// The goods in the shops: a few simple things for each trade, as seen through the windows.

#include <algorithm>
#include <cmath>

#include "content/generators/plaza/Furniture.h"
#include "content/generators/plaza/Palette.h"
#include "content/generators/plaza/Room.h"
#include "content/generators/shape/Noise.h"
#include "content/generators/shape/Sweep.h"

namespace content {

namespace {

/// Height and depth of a step right behind the shop's windows. It is for the goods that people should see
/// first.
constexpr float StepHigh = 0.52f, StepDepth = 0.55f;

/// The space on one shelf. `foot`: y of the board on which the goods stand. `high`: height up to the next
/// board. `front`: z of the goods.
struct Row {
    float left, right, foot, high, front;
};

/// Adds shelves along the back wall. `fill` is called with each row and its number, to put something there.
template <typename Fill>
void AddShelves(Room& room, float left, float right, float foot, float top, int rows, Colour wood,
                Fill&& fill) {
    const float high = (top - foot) / rows, front = room.depth - 0.34f;
    for (int row = 0; row <= rows; ++row) {
        const float y = foot + high * row;
        room.AddBox({left, y - 0.03f, front}, {right, y, room.depth}, wood);
        // Nothing stands on the highest board.
        if (row < rows) fill(Row{left + 0.05f, right - 0.05f, y, high - 0.03f, front + 0.04f}, row);
    }

    // The boards at both ends.
    for (const float x : {left, right - 0.04f})
        room.AddBox({x, foot, front}, {x + 0.04f, top, room.depth}, wood);
}

/// Adds a step right behind the windows, on which the shop shows its goods.
void AddStep(Room& room, Colour wood) {
    room.AddBox({room.left, 0, 0.02f}, {room.right, StepHigh, StepDepth}, wood);
}

/// Returns a coarse ball, which looks round enough through the shop's windows.
Surface Ball(Vector3 middle, Vector3 radii, int sides = 5) {
    return Lathe({{0, -1}, {0.92f, -0.36f}, {0.92f, 0.36f}, {0, 1}}, sides, 180)
        .Transform(Matrix::Compose(middle, {}, radii));
}

/// Adds a petal or a whole small flower: one rectangle that faces the shop's windows.
void AddPetal(Room& room, Vector3 at, float size, Colour colour) {
    Surface petal = Panel({-1, -1, 0}, {0, 2, 0.8f}, {2, 0, 0});
    room.Add(
        petal.Transform(Matrix::Compose(at, Quaternion::Euler({0, 0, 45}), Vector3::One() * (size * 0.8f))),
        colour);
}

void AddPot(Room& room, Vector3 foot, float size, Colour clay) {
    room.Add(Lathe({{0.5f, 0}, {0.80f, 0.45f}, {0.55f, 0.86f}, {0.14f, 0.97f}, {0, 1.14f}}, 8, 50)
                 .Transform(Matrix::Compose(foot, {}, Vector3::One() * size)),
             clay);
}

void AddCup(Room& room, Vector3 foot, Colour colour, float size = 0.05f) {
    room.Add(Lathe({{0.45f, 0}, {1, 1.1f}, {0, 0.8f}}, 6, 50)
                 .Transform(Matrix::Compose(foot, {}, Vector3::One() * size)),
             colour);
}

void AddPlant(Room& room, Vector3 foot, float size, uint32_t seed) {
    Dice dice(seed);
    room.Add(Lathe({{0.20f, 0}, {0.28f, 0.36f}, {0.22f, 0.36f}, {0, 0.32f}}, 7, 50)
                 .Transform(Matrix::Compose(foot, {}, Vector3::One() * size)),
             Clay);
    for (int i = 0; i < 5; ++i) {
        const Vector3 at{dice.Next(-0.25f, 0.25f), dice.Next(0.55f, 1.05f), dice.Next(-0.2f, 0.2f)};
        room.Add(Ball(foot + at * size, Vector3{0.24f, 0.20f, 0.24f} * size, 6),
                 VaryColour(Green, seed + i, 0.2f));
    }
}

/// Adds a paper lantern on a cord from the ceiling.
void AddLantern(Room& room, Vector3 middle, float radius, float tall, Colour paper) {
    room.Add(PaperLantern(radius, tall, paper), middle);
    room.AddCard(middle + Vector3{-0.006f, tall, 0}, 0.012f, std::max(room.height - middle.y - tall, 0.01f),
                 Ink);
}

void AddBooks(Room& room, const Row& row, Dice& dice, float thick) {
    const Colour covers[] = {{0.62f, 0.20f, 0.16f, 1}, {0.20f, 0.34f, 0.40f, 1}, {0.86f, 0.74f, 0.50f, 1},
                             {0.28f, 0.38f, 0.26f, 1}, {0.90f, 0.86f, 0.78f, 1}, {0.30f, 0.22f, 0.34f, 1},
                             {0.80f, 0.46f, 0.22f, 1}};
    for (float x = row.left; x < row.right - thick;) {
        const float wide = dice.Next(0.7f, 1.3f) * thick, high = row.high * dice.Next(0.62f, 0.90f);
        // Leave a gap now and then, as if somebody had taken out a book.
        if (dice.Next(0, 1) > 0.05f)
            room.AddCard({x, row.foot, row.front + dice.Next(0, 0.04f)}, wide * 0.94f, high,
                         covers[dice.Pick(7)]);
        x += wide;
    }
}

// --- The trades

void FurnishTea(Room& room, Dice& dice) {
    AddStep(room, Walnut);
    const Colour tins[] = {{0.70f, 0.22f, 0.16f, 1},
                           {0.20f, 0.34f, 0.30f, 1},
                           {0.88f, 0.72f, 0.42f, 1},
                           {0.22f, 0.20f, 0.24f, 1}};
    AddShelves(room, room.left + 0.3f, room.right - 0.3f, 0.55f, 2.65f, 5, Walnut, [&](const Row& row, int) {
        for (float x = row.left; x < row.right - 0.2f; x += dice.Next(0.22f, 0.36f)) {
            const float high = row.high * dice.Next(0.5f, 0.78f);
            // A tin with a label.
            room.AddCard({x, row.foot, row.front}, 0.17f, high, tins[dice.Pick(4)]);
            room.AddCard({x + 0.035f, row.foot + high * 0.25f, row.front - 0.004f}, 0.09f, high * 0.45f,
                         Linen);
        }
    });

    // Tea pots, each with two cups.
    for (float x = room.left + 0.6f; x < room.right - 0.4f; x += 1.15f) {
        AddPot(room, {x, StepHigh, 0.28f}, 0.17f,
               dice.Next(0, 1) > 0.5f ? Clay : Colour{0.26f, 0.36f, 0.34f, 1});
        for (const float out : {0.24f, 0.36f})
            AddCup(room, {x + out, StepHigh, 0.20f + out * 0.3f}, Porcelain);
    }
    AddPlant(room, {room.right - 0.45f, StepHigh, 0.32f}, 0.6f, 3);
}

void FurnishBooks(Room& room, Dice& dice) {
    AddStep(room, Oak);
    AddShelves(room, room.left + 0.15f, room.right - 0.15f, 0.35f, 2.75f, 6, Oak,
               [&](const Row& row, int) { AddBooks(room, row, dice, 0.095f); });

    // Piles of books behind the window.
    for (float x = room.left + 0.4f; x < room.right - 0.5f; x += 0.85f) {
        float y = StepHigh;
        // The number of books is random. Each round picks the limit anew.
        for (int i = 0; i < 3 + static_cast<int>(dice.Pick(4)); ++i) {
            const float thick = dice.Next(0.03f, 0.06f), shift = dice.Next(-0.03f, 0.03f);
            room.AddBox({x + shift, y, 0.14f}, {x + 0.26f + shift, y + thick, 0.36f},
                        VaryColour({0.66f, 0.42f, 0.32f, 1}, static_cast<int>(x * 31 + i), 0.5f));
            y += thick;
        }

        // One book stands on top of the pile, with its cover towards the street.
        Surface cover = Panel({-0.09f, 0, 0}, {0, 0.24f, 0.07f}, {0.18f, 0, 0});
        room.Add(cover.Move({x + 0.13f, y, 0.20f}),
                 VaryColour({0.80f, 0.62f, 0.44f, 1}, static_cast<int>(x * 77), 0.6f));
    }
}

void FurnishLanterns(Room& room, Dice& dice) {
    AddStep(room, Walnut);
    const Colour papers[] = {{0.98f, 0.40f, 0.24f, 1},
                             {1.0f, 0.66f, 0.34f, 1},
                             {1.0f, 0.88f, 0.62f, 1},
                             {0.96f, 0.32f, 0.22f, 1},
                             {0.98f, 0.60f, 0.56f, 1}};

    const int count = static_cast<int>(room.Width() / 0.42f);
    for (int i = 0; i < count; ++i) {
        const float x = room.left + room.Width() * (i + 0.5f) / count, radius = dice.Next(0.13f, 0.24f);
        const bool isTall = dice.Next(0, 1) > 0.6f;
        AddLantern(room, {x, dice.Next(1.15f, 2.45f), 0.35f + 0.75f * (i % 3)}, radius * (isTall ? 0.8f : 1),
                   radius * (isTall ? 1.7f : 0.85f), papers[dice.Pick(5)]);
    }
    for (float x = room.left + 0.8f; x < room.right; x += 1.4f)
        room.AddLight({x, 1.8f, 0.9f}, {1.0f, 0.55f, 0.32f, 1});

    // Bamboo sticks, from which lanterns are made.
    for (float x = room.left + 0.5f; x < room.right - 0.4f; x += 1.3f) {
        for (int i = 0; i < 3; ++i)
            room.Add(Rod({{x + i * 0.05f, StepHigh + 0.03f, 0.15f},
                          {x + 0.7f, StepHigh + 0.03f + 0.04f * i, 0.35f}},
                         0.018f, 4),
                     {0.84f, 0.72f, 0.44f, 1});
    }
}

void FurnishBread(Room& room, Dice& dice) {
    AddStep(room, Oak);
    // Returns another brown for each loaf.
    const auto crustColour = [&] {
        return VaryColour({0.84f, 0.55f, 0.28f, 1}, static_cast<uint32_t>(dice.Next(0, 9999)), 0.22f);
    };
    AddShelves(
        room, room.left + 0.2f, room.right - 0.2f, 0.75f, 2.45f, 3, Oak, [&](const Row& row, int number) {
            for (float x = row.left + 0.14f; x < row.right - 0.15f; x += 0.40f) {
                // On the highest shelf, long loaves stand upright.
                const bool isUpright = number == 2;
                const Vector3 radii = isUpright ? Vector3{0.07f, 0.17f, 0.07f} : Vector3{0.14f, 0.09f, 0.12f};
                room.Add(Ball({x, row.foot + radii.y * 0.9f, row.front + 0.15f}, radii, 6), crustColour());
            }
        });

    for (float x = room.left + 0.5f; x < room.right - 0.4f; x += 1.05f) {
        // A cake on a stand, with a cherry on top.
        room.Add(
            Lathe({{0.10f, 0}, {0.02f, 0.04f}, {0.02f, 0.16f}, {0.19f, 0.18f}, {0.19f, 0.195f}, {0, 0.195f}},
                  8, 50)
                .Move({x, StepHigh, 0.28f}),
            Porcelain);
        const Colour icing[] = {{0.98f, 0.90f, 0.80f, 1}, {0.92f, 0.52f, 0.52f, 1}, {0.46f, 0.26f, 0.18f, 1}};
        room.Add(Lathe({{0.15f, 0}, {0.15f, 0.10f}, {0.13f, 0.12f}, {0, 0.12f}}, 8, 50)
                     .Move({x, StepHigh + 0.195f, 0.28f}),
                 icing[dice.Pick(3)]);
        room.Add(Ball({x, StepHigh + 0.335f, 0.28f}, {0.025f, 0.025f, 0.025f}, 5), Red);

        // A basket with four rolls.
        room.Add(Lathe({{0.16f, 0}, {0.20f, 0.12f}, {0.16f, 0.12f}, {0, 0.08f}}, 7, 50)
                     .Move({x + 0.52f, StepHigh, 0.28f}),
                 {0.66f, 0.48f, 0.28f, 1});
        for (int i = 0; i < 4; ++i)
            room.Add(
                Ball({x + 0.45f + 0.05f * i, StepHigh + 0.13f + 0.03f * (i % 2), 0.24f + 0.05f * (i % 2)},
                     {0.06f, 0.05f, 0.07f}, 5),
                crustColour());
    }
}

void FurnishFlowers(Room& room, Dice& dice) {
    const Colour petals[] = {{0.96f, 0.46f, 0.52f, 1}, {0.98f, 0.80f, 0.40f, 1}, {0.97f, 0.93f, 0.90f, 1},
                             {0.72f, 0.50f, 0.80f, 1}, {0.94f, 0.34f, 0.28f, 1}, {0.98f, 0.68f, 0.62f, 1}};

    // Three steps full of flowers in buckets.
    for (int tier = 0; tier < 3; ++tier) {
        const float foot = 0.30f + 0.38f * tier, z = 0.30f + 0.50f * tier;
        room.AddBox({room.left, 0, z - 0.22f}, {room.right, foot, z + 0.28f}, Walnut);
        for (float x = room.left + 0.28f + 0.2f * (tier % 2); x < room.right - 0.2f; x += 0.60f) {
            room.Add(Lathe({{0.09f, 0}, {0.13f, 0.26f}}, 6, 50).Move({x, foot, z}), {0.62f, 0.66f, 0.64f, 1});
            const size_t kind = dice.Pick(6);

            // The leaves, and a dome of blossoms in front of them.
            room.Add(Ball({x, foot + 0.36f, z}, {0.17f, 0.15f, 0.15f}),
                     VaryColour(Green, static_cast<uint32_t>(kind), 0.2f));
            for (int i = 0; i < 11; ++i) {
                const float turn = dice.Next(0, 6.28f), out = dice.Next(0.04f, 0.20f);
                AddPetal(room,
                         {x + out * std::cos(turn), foot + 0.43f + 0.8f * out * std::sin(turn),
                          z - 0.20f + 0.5f * out},
                         dice.Next(0.035f, 0.055f),
                         VaryColour(petals[kind], static_cast<uint32_t>(i), 0.14f));
            }
        }
    }

    // Green plants hang from the ceiling.
    for (float x = room.left + 0.6f; x < room.right; x += 1.3f) {
        for (int i = 0; i < 4; ++i) {
            room.Add(Ball({x + dice.Next(-0.15f, 0.15f), 2.45f - 0.14f * i, 0.7f}, {0.16f, 0.12f, 0.16f}),
                     VaryColour(Green, static_cast<uint32_t>(i), 0.2f));
        }
    }
}

void FurnishRecords(Room& room, Dice& dice) {
    AddStep(room, Ink * 1.6f);
    const Colour sleeves[] = {{0.92f, 0.40f, 0.34f, 1}, {0.96f, 0.80f, 0.46f, 1}, {0.24f, 0.46f, 0.52f, 1},
                              {0.92f, 0.88f, 0.80f, 1}, {0.30f, 0.24f, 0.40f, 1}, {0.52f, 0.64f, 0.46f, 1}};
    // Adds a record's sleeve: a square with a field in another colour.
    const auto addSleeve = [&](Vector3 low, float size) {
        const size_t colour = dice.Pick(6);
        room.AddCard(low, size, size, sleeves[colour]);
        const float in = size * dice.Next(0.12f, 0.3f);
        room.AddCard(low + Vector3{in, in, -0.004f}, size - 2 * in, size * dice.Next(0.2f, 0.5f),
                     sleeves[(colour + 1 + dice.Pick(5)) % 6]);
    };

    // Sleeves on the back wall, and in boxes behind the window.
    for (int row = 0; row < 4; ++row) {
        for (float x = room.left + 0.3f; x < room.right - 0.4f; x += 0.42f)
            addSleeve({x, 1.05f + row * 0.42f, room.depth - 0.03f}, 0.34f);
    }
    for (float x = room.left + 0.35f; x < room.right - 0.6f; x += 0.95f) {
        room.AddBox({x, StepHigh, 0.14f}, {x + 0.42f, StepHigh + 0.20f, 0.50f}, Oak);
        for (int i = 0; i < 5; ++i)
            addSleeve({x + 0.04f, StepHigh + 0.04f + 0.012f * i, 0.17f + 0.06f * i}, 0.34f);
    }

    // A gramophone with a big horn, which catches the eye.
    const float x = (room.left + room.right) / 2 + 0.9f;
    room.AddBox({x - 0.18f, 0.9f, 0.95f}, {x + 0.18f, 1.10f, 1.30f}, Walnut);
    room.AddBox({x - 0.30f, 0, 0.85f}, {x + 0.30f, 0.9f, 1.40f}, Walnut * 0.8f);
    room.Add(
        Lathe({{0.02f, 0}, {0.04f, 0.25f}, {0.10f, 0.42f}, {0.26f, 0.56f}, {0.20f, 0.55f}, {0.05f, 0.40f}},
              10, 180)
            .Transform(Matrix::Compose({x, 1.15f, 1.15f}, Quaternion::Euler({-58, 0, 0}), Vector3::One())),
        Brass);
}

void FurnishCoffee(Room& room, Dice& dice) {
    // The counter, and on it the coffee machine with cups on top.
    room.AddBox({room.left + 0.5f, 0, 1.20f}, {room.right - 0.5f, 1.05f, 1.75f}, Walnut);
    room.AddBox({room.left + 0.44f, 1.05f, 1.14f}, {room.right - 0.44f, 1.10f, 1.80f}, Oak);
    const float x = room.left + room.Width() * 0.38f;
    room.AddBox({x, 1.10f, 1.30f}, {x + 0.85f, 1.52f, 1.70f}, {0.80f, 0.78f, 0.74f, 1});
    room.AddBox({x + 0.06f, 1.18f, 1.27f}, {x + 0.79f, 1.34f, 1.30f}, Ink);
    for (int i = 0; i < 6; ++i) AddCup(room, {x + 0.1f + 0.13f * i, 1.52f, 1.45f}, Porcelain, 0.045f);

    // A board with today's coffee beans.
    room.AddCard({room.left + 0.6f, 1.75f, room.depth - 0.04f}, 1.7f, 0.95f, Oak);
    room.AddCard({room.left + 0.65f, 1.80f, room.depth - 0.05f}, 1.6f, 0.85f, Ink);
    for (int i = 0; i < 6; ++i)
        room.AddCard({room.left + 0.78f, 2.48f - 0.115f * i, room.depth - 0.06f}, dice.Next(0.6f, 1.3f),
                     0.035f, Linen);

    AddShelves(room, room.left + 2.6f, room.right - 0.4f, 1.45f, 2.55f, 3, Oak, [&](const Row& row, int) {
        for (float at = row.left + 0.1f; at < row.right - 0.1f; at += 0.27f)
            AddCup(room, {at, row.foot, row.front + 0.1f}, dice.Next(0, 1) > 0.6f ? Clay : Porcelain, 0.07f);
    });

    // Small round tables behind the window.
    for (float at = room.left + 0.7f; at < room.right - 0.3f; at += 0.95f) {
        room.Add(Lathe({{0.16f, 0.70f}, {0.17f, 0.74f}, {0, 0.75f}}, 8, 50).Move({at, 0, 0.60f}), Oak);
        room.Add(Rod({{at, 0, 0.60f}, {at, 0.70f, 0.60f}}, 0.03f, 4), Ink);
    }
}

void FurnishNoodles(Room& room, Dice& dice) {
    // The counter, with pots and piles of bowls.
    room.AddBox({room.left + 0.2f, 0, 0.95f}, {room.right - 0.2f, 1.00f, 1.45f}, {0.56f, 0.20f, 0.14f, 1});
    room.AddBox({room.left + 0.15f, 1.00f, 0.88f}, {room.right - 0.15f, 1.05f, 1.50f}, Oak);
    for (float x = room.left + 0.5f; x < room.right - 0.3f; x += 0.72f) {
        const bool isPot = dice.Next(0, 1) > 0.55f;
        if (isPot) {
            room.Add(Lathe({{0.20f, 0}, {0.22f, 0.30f}, {0.20f, 0.31f}, {0, 0.28f}}, 10, 50)
                         .Move({x, 1.05f, 1.22f}),
                     {0.70f, 0.69f, 0.67f, 1});
        } else {
            for (int i = 0; i < 4; ++i)
                AddCup(room, {x, 1.05f + 0.05f * i, 1.15f},
                       i % 2 ? Porcelain : Colour{0.30f, 0.42f, 0.56f, 1}, 0.11f);
        }
    }

    // The menu, on red strips of paper.
    for (float x = room.left + 0.35f; x < room.right - 0.3f; x += 0.26f) {
        const float high = dice.Next(0.48f, 0.56f);
        room.AddCard({x, 2.62f - high, room.depth - 0.05f}, 0.15f, high, Red);
        for (int i = 0; i < 3; ++i)
            room.AddCard({x + 0.045f, 2.50f - 0.13f * i, room.depth - 0.06f}, 0.06f, 0.07f,
                         {0.98f, 0.84f, 0.50f, 1});
    }

    // A short curtain behind the panes.
    for (float x = room.left + 0.05f; x < room.right - 0.3f; x += 0.62f) {
        room.AddCard({x, 2.05f, 0.10f}, 0.58f, 0.62f, {0.20f, 0.28f, 0.42f, 1});
        room.Add(Lathe({{0.13f, 0}, {0, 0}}, 12)
                     .Transform(Matrix::Compose({x + 0.29f, 2.36f, 0.09f}, Quaternion::Euler({-90, 0, 0}),
                                                Vector3::One())),
                 Linen);
    }
}

/// Adds a round clock that faces the windows and shows a random time.
void AddClock(Room& room, Vector3 middle, float radius, Dice& dice) {
    const auto addDisc = [&](float size, float out, Colour colour) {
        room.Add(Lathe({{size, 0}, {0, 0}}, 10)
                     .Transform(Matrix::Compose(middle - Vector3{0, 0, out}, Quaternion::Euler({-90, 0, 0}),
                                                Vector3::One())),
                 colour);
    };
    // The case, the dial, and two hands.
    addDisc(radius, 0, dice.Next(0, 1) > 0.5f ? Brass : Walnut);
    addDisc(radius * 0.84f, 0.006f, Porcelain);
    for (const float length : {0.5f, 0.74f}) {
        const float turn = dice.Next(0, 360);
        room.Add(Panel({-0.012f, 0, 0}, {0, radius * length, 0}, {0.024f, 0, 0})
                     .Transform(Matrix::Compose(middle - Vector3{0, 0, 0.012f},
                                                Quaternion::Euler({0, 0, turn}), Vector3::One())),
                 Ink);
    }
}

void FurnishClocks(Room& room, Dice& dice) {
    AddStep(room, Walnut);

    // Clocks on the back wall.
    for (int row = 0; row < 3; ++row) {
        for (float x = room.left + 0.45f + 0.25f * (row % 2); x < room.right - 0.35f; x += 0.62f)
            AddClock(room, {x, 1.05f + 0.58f * row, room.depth - 0.04f}, dice.Next(0.16f, 0.27f), dice);
    }

    // Two grandfather clocks: the case, a dark opening with the pendulum, and the dial.
    for (const float x : {room.left + room.Width() * 0.30f, room.left + room.Width() * 0.78f}) {
        room.AddBox({x - 0.24f, 0, 0.95f}, {x + 0.24f, 2.10f, 1.25f}, Walnut);
        room.AddCard({x - 0.13f, 0.55f, 0.945f}, 0.26f, 0.85f, Walnut * 0.5f);
        room.AddCard({x - 0.012f, 0.8f, 0.94f}, 0.024f, 0.55f, Brass);
        AddClock(room, {x, 0.78f, 0.93f}, 0.08f, dice);
        AddClock(room, {x, 1.78f, 0.94f}, 0.20f, dice);
    }

    // Small clocks behind the window.
    for (float x = room.left + 0.35f; x < room.right - 0.2f; x += 0.50f) {
        room.AddBox({x - 0.09f, StepHigh, 0.24f}, {x + 0.09f, StepHigh + 0.24f, 0.34f},
                    dice.Next(0, 1) > 0.5f ? Brass : Walnut);
        AddClock(room, {x, StepHigh + 0.13f, 0.235f}, 0.075f, dice);
    }
}

void FurnishPaper(Room& room, Dice& dice) {
    AddStep(room, Oak);
    const Colour silk[] = {{0.86f, 0.34f, 0.28f, 1},
                           {0.96f, 0.84f, 0.58f, 1},
                           {0.34f, 0.52f, 0.56f, 1},
                           {0.95f, 0.92f, 0.86f, 1},
                           {0.90f, 0.62f, 0.60f, 1}};

    // Rolls, seen from their ends.
    AddShelves(room, room.left + 0.2f, room.right - 0.2f, 0.5f, 2.0f, 4, Walnut, [&](const Row& row, int) {
        for (float x = row.left + 0.06f; x < row.right - 0.05f; x += 0.16f)
            room.Add(Lathe({{0.05f, 0}, {0, 0.001f}}, 6)
                         .Transform(Matrix::Compose({x, row.foot + 0.07f, row.front},
                                                    Quaternion::Euler({-90, 0, 0}), Vector3::One())),
                     VaryColour(silk[dice.Pick(5)], static_cast<int>(x * 55), 0.1f));
    });

    // Open umbrellas of oiled paper under the ceiling.
    for (float x = room.left + 0.55f; x < room.right - 0.4f; x += 0.95f) {
        room.Add(Lathe({{0.52f, 0}, {0.30f, 0.13f}, {0, 0.20f}}, 10, 20)
                     .Transform(Matrix::Compose(
                         {x, 2.30f + 0.12f * dice.Next(-1, 1), 0.85f},
                         Quaternion::Euler({dice.Next(200, 235), dice.Next(-25, 25), 0}), Vector3::One())),
                 silk[dice.Pick(5)]);
    }

    for (float x = room.left + 0.3f; x < room.right - 0.3f; x += 0.62f) {
        // Brushes hang from a small frame over an ink stone.
        room.AddBox({x, StepHigh + 0.34f, 0.28f}, {x + 0.34f, StepHigh + 0.36f, 0.31f}, Walnut);
        for (const float leg : {0.0f, 0.32f})
            room.AddBox({x + leg, StepHigh, 0.28f}, {x + leg + 0.02f, StepHigh + 0.34f, 0.31f}, Walnut);
        for (int i = 0; i < 4; ++i) {
            const float at = x + 0.06f + 0.07f * i;
            room.AddCard({at, StepHigh + 0.13f, 0.285f}, 0.014f, 0.20f, {0.84f, 0.70f, 0.44f, 1});
            room.AddCard({at - 0.003f, StepHigh + 0.07f, 0.285f}, 0.020f, 0.065f, i % 2 ? Ink : Linen);
        }
        // The ink stone.
        room.AddBox({x + 0.08f, StepHigh, 0.14f}, {x + 0.26f, StepHigh + 0.03f, 0.25f}, Ink);
    }
}

void FurnishTailor(Room& room, Dice& dice) {
    AddStep(room, Oak);
    const Colour cloth[] = {{0.72f, 0.22f, 0.24f, 1}, {0.22f, 0.36f, 0.48f, 1}, {0.90f, 0.80f, 0.62f, 1},
                            {0.32f, 0.44f, 0.34f, 1}, {0.86f, 0.56f, 0.52f, 1}, {0.36f, 0.26f, 0.40f, 1}};

    // Piles of folded cloth.
    AddShelves(room, room.left + 0.2f, room.right - 0.2f, 0.6f, 2.6f, 6, Oak, [&](const Row& row, int) {
        for (float x = row.left; x < row.right - 0.3f; x += 0.52f) {
            for (int i = 0; i < 3; ++i)
                room.AddCard({x, row.foot + 0.085f * i, row.front + 0.01f * i}, 0.48f, 0.078f,
                             cloth[dice.Pick(6)]);
        }
    });

    // Dresses on dummies behind the window.
    for (float x = room.left + 0.65f; x < room.right - 0.4f; x += 1.10f) {
        const Colour dress = cloth[dice.Pick(6)];
        room.Add(Rod({{x, StepHigh, 0.32f}, {x, StepHigh + 0.5f, 0.32f}}, 0.02f, 4), Walnut);
        room.Add(Lathe({{0.20f, 0.25f},
                        {0.15f, 0.70f},
                        {0.105f, 0.92f},
                        {0.155f, 1.16f},
                        {0.13f, 1.32f},
                        {0.05f, 1.38f},
                        {0.04f, 1.47f}},
                       8, 60)
                     .Transform(Matrix::Compose({x, StepHigh, 0.32f}, {}, {1, 1, 0.72f})),
                 dress);
        room.Add(Ball({x, StepHigh + 1.49f, 0.32f}, {0.045f, 0.05f, 0.045f}, 6), Walnut);
    }
}

void FurnishInn(Room& room, Dice& dice) {
    // The reception desk, with a bell.
    const float desk = room.left + room.Width() * 0.40f, end = desk + 2.6f;
    room.AddBox({desk, 0, 1.10f}, {end, 1.08f, 1.55f}, Walnut);
    room.AddBox({desk - 0.05f, 1.08f, 1.05f}, {end + 0.05f, 1.12f, 1.60f}, Oak);
    room.Add(Lathe({{0.06f, 0}, {0.055f, 0.03f}, {0, 0.06f}}, 8, 60).Move({desk + 0.5f, 1.12f, 1.25f}),
             Brass);

    // The board with the room keys. Some of the keys are missing.
    room.AddCard({desk + 0.5f, 1.40f, room.depth - 0.04f}, 1.5f, 1.05f, Oak);
    for (int i = 0; i < 18; ++i) {
        if (dice.Next(0, 1) < 0.25f) continue;
        room.AddCard(
            {desk + 0.62f + 0.22f * (i % 6), 1.54f + 0.32f * static_cast<float>(i / 6), room.depth - 0.05f},
            0.05f, 0.14f, Brass);
    }

    // Stairs lead up to the rooms, and a trunk waits at their foot.
    for (int step = 0; step < 9; ++step) {
        const float x = end + 0.55f + 0.27f * step;
        room.AddBox({x, 0, 1.35f}, {std::min(x + 0.28f, room.right), 0.28f * (step + 1.0f), room.depth},
                    step % 2 ? Oak : Oak * 0.93f);
        room.AddCard({x + 0.12f, 0.28f * (step + 1.0f), 1.36f}, 0.03f, 0.75f, Walnut);
    }
    room.AddBox({end + 0.35f, 0, 0.55f}, {end + 1.15f, 0.46f, 1.0f}, {0.50f, 0.30f, 0.20f, 1});
    for (const float x : {0.5f, 0.92f}) room.AddCard({end + x, 0, 0.545f}, 0.05f, 0.46f, Brass);

    // Two armchairs near the window, and a plant on a small table between them.
    for (const float x : {room.left + 0.9f, room.left + 2.1f}) {
        const Colour cover{0.34f, 0.46f, 0.44f, 1};
        room.AddBox({x - 0.32f, 0, 0.55f}, {x + 0.32f, 0.66f, 1.05f}, cover);
        room.AddBox({x - 0.32f, 0.66f, 0.95f}, {x + 0.32f, 1.12f, 1.10f}, cover);
        for (const float side : {-0.38f, 0.26f})
            room.AddBox({x + side, 0, 0.55f}, {x + side + 0.12f, 0.84f, 1.05f}, cover * 0.9f);
    }
    AddPlant(room, {room.left + 1.5f, 0.55f, 0.80f}, 0.8f, 5);
    room.AddBox({room.left + 1.3f, 0, 0.62f}, {room.left + 1.7f, 0.55f, 1.0f}, Walnut);

    // A picture of the lake in the evening.
    room.AddCard({room.left + 0.6f, 1.35f, room.depth - 0.04f}, 1.3f, 0.95f, Brass);
    room.AddCard({room.left + 0.66f, 1.41f, room.depth - 0.05f}, 1.18f, 0.45f, {0.34f, 0.46f, 0.54f, 1});
    room.AddCard({room.left + 0.66f, 1.86f, room.depth - 0.05f}, 1.18f, 0.38f, {0.92f, 0.66f, 0.46f, 1});
}

void FurnishPost(Room& room, Dice& dice) {
    // The counter.
    const Colour paint{0.24f, 0.42f, 0.32f, 1};
    room.AddBox({room.left + 0.2f, 0, 1.15f}, {room.right - 0.2f, 1.05f, 1.55f}, paint);
    room.AddBox({room.left + 0.15f, 1.05f, 1.10f}, {room.right - 0.15f, 1.10f, 1.60f}, Oak);

    // Pigeonholes, most of them with letters.
    AddShelves(room, room.left + 0.3f, room.right - 0.3f, 1.20f, 2.60f, 5, Oak, [&](const Row& row, int) {
        for (float x = row.left; x < row.right - 0.2f; x += 0.26f) {
            room.AddCard({x, row.foot, row.front - 0.03f}, 0.02f, row.high, Oak);
            if (dice.Next(0, 1) > 0.3f)
                room.AddCard({x + 0.05f, row.foot, row.front + 0.05f}, 0.17f,
                             row.high * dice.Next(0.2f, 0.8f), Linen);
        }
    });

    // Parcels on the counter, each with a red ribbon.
    for (float x = room.left + 0.5f; x < room.right - 0.6f; x += 0.8f) {
        const float wide = dice.Next(0.25f, 0.45f), high = dice.Next(0.16f, 0.32f);
        room.AddBox({x, 1.10f, 1.22f}, {x + wide, 1.10f + high, 1.48f}, {0.76f, 0.58f, 0.38f, 1});
        room.AddCard({x + wide * 0.45f, 1.10f, 1.215f}, 0.03f, high, Red);
    }
}

}  // namespace

void Furnish(Room& room, Trade trade, uint32_t seed) {
    // In the order of Trade.
    constexpr void (*Furnishers[])(Room&, Dice&) = {
        FurnishTea,     FurnishBooks,  FurnishLanterns, FurnishBread,  FurnishFlowers,
        FurnishRecords, FurnishCoffee, FurnishNoodles,  FurnishClocks, FurnishPaper,
        FurnishTailor,  FurnishInn,    FurnishPost};
    static_assert(std::size(Furnishers) == static_cast<size_t>(Trade::None));
    Dice dice(seed);
    Furnishers[static_cast<size_t>(trade)](room, dice);

    // The shop with lanterns is lit by its goods.
    if (trade == Trade::Lanterns) return;

    const bool hasDarkShades = trade == Trade::Coffee || trade == Trade::Records;
    const Colour shade = hasDarkShades ? Ink : Colour{0.30f, 0.40f, 0.36f, 1};
    const int lamps = std::max(2, static_cast<int>(room.Width() / 1.9f));
    for (int i = 0; i < lamps; ++i) {
        room.AddLamp(room.left + room.Width() * (i + 0.5f) / lamps, 0.95f, 2.30f, shade);
    }
}

}  // namespace content
