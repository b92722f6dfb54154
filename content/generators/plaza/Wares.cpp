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

/// Height and depth of the step right behind the windows, on which the shop shows its best goods.
constexpr float DisplayHeight = 0.52f, DisplayDepth = 0.55f;

/// The space on one shelf. `foot`: y of the board on which the goods stand. `height`: height up to the next
/// board. `frontZ`: z of the goods.
struct Shelf {
    float left, right, foot, height, frontZ;
};

/// Adds shelves along the back wall, one above the other. `fillShelf` is called for each shelf, to put goods
/// on it. It also gets the shelf's number, counted from 0 at the bottom.
template <typename Fill>
void AddShelves(Room& room, float left, float right, float foot, float top, int count, Colour wood,
                Fill&& fillShelf) {
    const float shelfHeight = (top - foot) / count, boardFrontZ = room.depth - 0.34f;
    for (int number = 0; number <= count; ++number) {
        const float y = foot + shelfHeight * number;
        room.AddBox({left, y - 0.03f, boardFrontZ}, {right, y, room.depth}, wood);
        const bool isTopBoard = number == count;  // nothing stands on it
        if (isTopBoard) continue;
        fillShelf(Shelf{left + 0.05f, right - 0.05f, /*foot=*/y, /*height=*/shelfHeight - 0.03f,
                        /*frontZ=*/boardFrontZ + 0.04f},
                  number);
    }

    // The boards at both ends.
    for (const float x : {left, right - 0.04f})
        room.AddBox({x, foot, boardFrontZ}, {x + 0.04f, top, room.depth}, wood);
}

/// Adds a step right behind the windows, on which the shop shows its best goods.
void AddDisplayStep(Room& room, Colour wood) {
    room.AddBox({room.left, 0, 0.02f}, {room.right, DisplayHeight, DisplayDepth}, wood);
}

/// Returns a coarse ball, which looks round enough through the shop's windows.
Surface Ball(Vector3 middle, Vector3 radii, int sides = 5) {
    return Lathe({{0, -1}, {0.92f, -0.36f}, {0.92f, 0.36f}, {0, 1}}, sides, /*creaseDegrees=*/180)
        .Transform(Matrix::Compose(middle, {}, radii));
}

/// Adds a petal or a whole small flower: a square that stands on one corner and faces the shop's windows.
void AddPetal(Room& room, Vector3 middle, float size, Colour colour) {
    Surface petal = Panel({-1, -1, 0}, {0, 2, 0.8f}, {2, 0, 0});
    room.Add(petal.Transform(
                 Matrix::Compose(middle, Quaternion::Euler({0, 0, 45}), Vector3::One() * (size * 0.8f))),
             colour);
}

/// Adds a round teapot. `size`: about its height in metres.
void AddTeapot(Room& room, Vector3 foot, float size, Colour clay) {
    room.Add(Lathe({{0.5f, 0}, {0.80f, 0.45f}, {0.55f, 0.86f}, {0.14f, 0.97f}, {0, 1.14f}}, /*sides=*/8,
                   /*creaseDegrees=*/50)
                 .Transform(Matrix::Compose(foot, {}, Vector3::One() * size)),
             clay);
}

/// Adds a cup or, with a larger `size`, a bowl. `size`: radius in metres.
void AddCup(Room& room, Vector3 foot, Colour colour, float size = 0.05f) {
    room.Add(Lathe({{0.45f, 0}, {1, 1.1f}, {0, 0.8f}}, /*sides=*/6, /*creaseDegrees=*/50)
                 .Transform(Matrix::Compose(foot, {}, Vector3::One() * size)),
             colour);
}

/// Adds a plant in a clay pot. `size`: about its height in metres.
void AddPlant(Room& room, Vector3 foot, float size, uint32_t seed) {
    Dice dice(seed);
    room.Add(
        Lathe({{0.20f, 0}, {0.28f, 0.36f}, {0.22f, 0.36f}, {0, 0.32f}}, /*sides=*/7, /*creaseDegrees=*/50)
            .Transform(Matrix::Compose(foot, {}, Vector3::One() * size)),
        Clay);
    for (int i = 0; i < 5; ++i) {
        const Vector3 leaf{dice.Next(-0.25f, 0.25f), dice.Next(0.55f, 1.05f), dice.Next(-0.2f, 0.2f)};
        room.Add(Ball(foot + leaf * size, Vector3{0.24f, 0.20f, 0.24f} * size, /*sides=*/6),
                 VaryColour(Green, seed + i, /*amount=*/0.2f));
    }
}

/// Adds a paper lantern on a cord from the ceiling.
void AddLantern(Room& room, Vector3 middle, float radius, float halfHeight, Colour paper) {
    room.Add(PaperLantern(radius, halfHeight, paper), middle);
    room.AddCard(middle + Vector3{-0.006f, halfHeight, 0}, 0.012f,
                 std::max(room.height - middle.y - halfHeight, 0.01f), Ink);
}

/// Fills a shelf with upright books. `thickness` is their average thickness, in metres.
void AddBooks(Room& room, const Shelf& shelf, Dice& dice, float thickness) {
    const Colour covers[] = {{0.62f, 0.20f, 0.16f, 1}, {0.20f, 0.34f, 0.40f, 1}, {0.86f, 0.74f, 0.50f, 1},
                             {0.28f, 0.38f, 0.26f, 1}, {0.90f, 0.86f, 0.78f, 1}, {0.30f, 0.22f, 0.34f, 1},
                             {0.80f, 0.46f, 0.22f, 1}};
    for (float x = shelf.left; x < shelf.right - thickness;) {
        const float bookWidth = dice.Next(0.7f, 1.3f) * thickness,
                    bookHeight = shelf.height * dice.Next(0.62f, 0.90f);
        // Leave a gap now and then, as if somebody had taken out a book.
        const bool isMissing = dice.Next(0, 1) <= 0.05f;
        if (!isMissing)
            room.AddCard({x, shelf.foot, shelf.frontZ + dice.Next(0, 0.04f)}, bookWidth * 0.94f, bookHeight,
                         covers[dice.Pick(7)]);
        x += bookWidth;
    }
}

// --- The trades

void FurnishTeaShop(Room& room, Dice& dice) {
    AddDisplayStep(room, Walnut);
    const Colour tinColours[] = {{0.70f, 0.22f, 0.16f, 1},
                                 {0.20f, 0.34f, 0.30f, 1},
                                 {0.88f, 0.72f, 0.42f, 1},
                                 {0.22f, 0.20f, 0.24f, 1}};
    // Tins of tea, each with a label.
    const auto addTins = [&](const Shelf& shelf, int) {
        for (float x = shelf.left; x < shelf.right - 0.2f; x += dice.Next(0.22f, 0.36f)) {
            const float tinHeight = shelf.height * dice.Next(0.5f, 0.78f);
            room.AddCard({x, shelf.foot, shelf.frontZ}, 0.17f, tinHeight, tinColours[dice.Pick(4)]);
            room.AddCard({x + 0.035f, shelf.foot + tinHeight * 0.25f, shelf.frontZ - 0.004f}, 0.09f,
                         tinHeight * 0.45f, Linen);
        }
    };
    AddShelves(room, room.left + 0.3f, room.right - 0.3f, /*foot=*/0.55f, /*top=*/2.65f, /*count=*/5, Walnut,
               addTins);

    // Teapots behind the window, each with two cups.
    for (float x = room.left + 0.6f; x < room.right - 0.4f; x += 1.15f) {
        AddTeapot(room, {x, DisplayHeight, 0.28f}, /*size=*/0.17f,
                  dice.Next(0, 1) > 0.5f ? Clay : Colour{0.26f, 0.36f, 0.34f, 1});
        for (const float cupDistance : {0.24f, 0.36f})
            AddCup(room, {x + cupDistance, DisplayHeight, 0.20f + cupDistance * 0.3f}, Porcelain);
    }
    AddPlant(room, {room.right - 0.45f, DisplayHeight, 0.32f}, /*size=*/0.6f, /*seed=*/3);
}

void FurnishBookshop(Room& room, Dice& dice) {
    AddDisplayStep(room, Oak);
    AddShelves(room, room.left + 0.15f, room.right - 0.15f, /*foot=*/0.35f, /*top=*/2.75f, /*count=*/6, Oak,
               [&](const Shelf& shelf, int) { AddBooks(room, shelf, dice, /*thickness=*/0.095f); });

    // Piles of books behind the window.
    for (float x = room.left + 0.4f; x < room.right - 0.5f; x += 0.85f) {
        float y = DisplayHeight;
        // The number of books is random. Each round picks the limit anew.
        for (int i = 0; i < 3 + static_cast<int>(dice.Pick(4)); ++i) {
            const float thickness = dice.Next(0.03f, 0.06f), shift = dice.Next(-0.03f, 0.03f);
            room.AddBox({x + shift, y, 0.14f}, {x + 0.26f + shift, y + thickness, 0.36f},
                        VaryColour({0.66f, 0.42f, 0.32f, 1}, static_cast<int>(x * 31 + i), /*amount=*/0.5f));
            y += thickness;
        }

        // One book stands on top of the pile, with its cover towards the street.
        Surface cover = Panel({-0.09f, 0, 0}, {0, 0.24f, 0.07f}, {0.18f, 0, 0});
        room.Add(cover.Move({x + 0.13f, y, 0.20f}),
                 VaryColour({0.80f, 0.62f, 0.44f, 1}, static_cast<int>(x * 77), /*amount=*/0.6f));
    }
}

void FurnishLanternShop(Room& room, Dice& dice) {
    AddDisplayStep(room, Walnut);
    const Colour papers[] = {{0.98f, 0.40f, 0.24f, 1},
                             {1.0f, 0.66f, 0.34f, 1},
                             {1.0f, 0.88f, 0.62f, 1},
                             {0.96f, 0.32f, 0.22f, 1},
                             {0.98f, 0.60f, 0.56f, 1}};

    // The lanterns. They only glow, so add a few lights that shine on the room.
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
            room.Add(Rod({{x + i * 0.05f, DisplayHeight + 0.03f, 0.15f},
                          {x + 0.7f, DisplayHeight + 0.03f + 0.04f * i, 0.35f}},
                         0.018f, /*sides=*/4),
                     {0.84f, 0.72f, 0.44f, 1});
    }
}

void FurnishBakery(Room& room, Dice& dice) {
    AddDisplayStep(room, Oak);
    // Returns another shade of brown for each loaf and roll.
    const auto crustColour = [&] {
        return VaryColour({0.84f, 0.55f, 0.28f, 1}, static_cast<uint32_t>(dice.Next(0, 9999)),
                          /*amount=*/0.22f);
    };
    constexpr int Shelves = 3;
    const auto addLoaves = [&](const Shelf& shelf, int number) {
        // On the highest shelf, long loaves stand upright.
        const bool isHighest = number == Shelves - 1;
        const Vector3 radii = isHighest ? Vector3{0.07f, 0.17f, 0.07f} : Vector3{0.14f, 0.09f, 0.12f};
        for (float x = shelf.left + 0.14f; x < shelf.right - 0.15f; x += 0.40f)
            room.Add(Ball({x, shelf.foot + radii.y * 0.9f, shelf.frontZ + 0.15f}, radii, /*sides=*/6),
                     crustColour());
    };
    AddShelves(room, room.left + 0.2f, room.right - 0.2f, /*foot=*/0.75f, /*top=*/2.45f, Shelves, Oak,
               addLoaves);

    // Cakes and baskets take turns behind the window.
    for (float x = room.left + 0.5f; x < room.right - 0.4f; x += 1.05f) {
        // A cake on a stand, with a cherry on top.
        room.Add(
            Lathe({{0.10f, 0}, {0.02f, 0.04f}, {0.02f, 0.16f}, {0.19f, 0.18f}, {0.19f, 0.195f}, {0, 0.195f}},
                  /*sides=*/8, /*creaseDegrees=*/50)
                .Move({x, DisplayHeight, 0.28f}),
            Porcelain);
        const Colour icing[] = {{0.98f, 0.90f, 0.80f, 1}, {0.92f, 0.52f, 0.52f, 1}, {0.46f, 0.26f, 0.18f, 1}};
        room.Add(
            Lathe({{0.15f, 0}, {0.15f, 0.10f}, {0.13f, 0.12f}, {0, 0.12f}}, /*sides=*/8, /*creaseDegrees=*/50)
                .Move({x, DisplayHeight + 0.195f, 0.28f}),
            icing[dice.Pick(3)]);
        room.Add(Ball({x, DisplayHeight + 0.335f, 0.28f}, {0.025f, 0.025f, 0.025f}, /*sides=*/5), Red);

        // A basket with four rolls.
        room.Add(
            Lathe({{0.16f, 0}, {0.20f, 0.12f}, {0.16f, 0.12f}, {0, 0.08f}}, /*sides=*/7, /*creaseDegrees=*/50)
                .Move({x + 0.52f, DisplayHeight, 0.28f}),
            {0.66f, 0.48f, 0.28f, 1});
        for (int i = 0; i < 4; ++i)
            room.Add(Ball({x + 0.45f + 0.05f * i, DisplayHeight + 0.13f + 0.03f * (i % 2),
                           0.24f + 0.05f * (i % 2)},
                          {0.06f, 0.05f, 0.07f}, /*sides=*/5),
                     crustColour());
    }
}

void FurnishFlowerShop(Room& room, Dice& dice) {
    const Colour blossomColours[] = {{0.96f, 0.46f, 0.52f, 1}, {0.98f, 0.80f, 0.40f, 1},
                                     {0.97f, 0.93f, 0.90f, 1}, {0.72f, 0.50f, 0.80f, 1},
                                     {0.94f, 0.34f, 0.28f, 1}, {0.98f, 0.68f, 0.62f, 1}};

    // Three steps full of flowers in buckets.
    for (int tier = 0; tier < 3; ++tier) {
        const float foot = 0.30f + 0.38f * tier, z = 0.30f + 0.50f * tier;
        room.AddBox({room.left, 0, z - 0.22f}, {room.right, foot, z + 0.28f}, Walnut);
        for (float x = room.left + 0.28f + 0.2f * (tier % 2); x < room.right - 0.2f; x += 0.60f) {
            // The bucket, the leaves, and a dome of blossoms in front of them.
            room.Add(
                Lathe({{0.09f, 0}, {0.13f, 0.26f}}, /*sides=*/6, /*creaseDegrees=*/50).Move({x, foot, z}),
                {0.62f, 0.66f, 0.64f, 1});
            const size_t kind = dice.Pick(6);
            room.Add(Ball({x, foot + 0.36f, z}, {0.17f, 0.15f, 0.15f}),
                     VaryColour(Green, static_cast<uint32_t>(kind), /*amount=*/0.2f));
            for (int i = 0; i < 11; ++i) {
                const float angle = dice.Next(0, 6.28f), distance = dice.Next(0.04f, 0.20f);
                AddPetal(room,
                         {x + distance * std::cos(angle), foot + 0.43f + 0.8f * distance * std::sin(angle),
                          z - 0.20f + 0.5f * distance},
                         dice.Next(0.035f, 0.055f),
                         VaryColour(blossomColours[kind], static_cast<uint32_t>(i), /*amount=*/0.14f));
            }
        }
    }

    // Green plants hang from the ceiling.
    for (float x = room.left + 0.6f; x < room.right; x += 1.3f) {
        for (int i = 0; i < 4; ++i) {
            room.Add(Ball({x + dice.Next(-0.15f, 0.15f), 2.45f - 0.14f * i, 0.7f}, {0.16f, 0.12f, 0.16f}),
                     VaryColour(Green, static_cast<uint32_t>(i), /*amount=*/0.2f));
        }
    }
}

void FurnishRecordShop(Room& room, Dice& dice) {
    AddDisplayStep(room, Ink * 1.6f);
    const Colour sleeveColours[] = {{0.92f, 0.40f, 0.34f, 1}, {0.96f, 0.80f, 0.46f, 1},
                                    {0.24f, 0.46f, 0.52f, 1}, {0.92f, 0.88f, 0.80f, 1},
                                    {0.30f, 0.24f, 0.40f, 1}, {0.52f, 0.64f, 0.46f, 1}};
    // Adds a record's sleeve: a square with a picture, which is a rectangle in another colour.
    const auto addSleeve = [&](Vector3 lowerLeft, float size) {
        const size_t colour = dice.Pick(6);
        room.AddCard(lowerLeft, size, size, sleeveColours[colour]);
        const float margin = size * dice.Next(0.12f, 0.3f);
        room.AddCard(lowerLeft + Vector3{margin, margin, -0.004f}, size - 2 * margin,
                     size * dice.Next(0.2f, 0.5f), sleeveColours[(colour + 1 + dice.Pick(5)) % 6]);
    };

    // Sleeves on the back wall, and in boxes behind the window.
    for (int row = 0; row < 4; ++row) {
        for (float x = room.left + 0.3f; x < room.right - 0.4f; x += 0.42f)
            addSleeve({x, 1.05f + row * 0.42f, room.depth - 0.03f}, 0.34f);
    }
    for (float x = room.left + 0.35f; x < room.right - 0.6f; x += 0.95f) {
        room.AddBox({x, DisplayHeight, 0.14f}, {x + 0.42f, DisplayHeight + 0.20f, 0.50f}, Oak);
        for (int i = 0; i < 5; ++i)
            addSleeve({x + 0.04f, DisplayHeight + 0.04f + 0.012f * i, 0.17f + 0.06f * i}, 0.34f);
    }

    // A gramophone with a big horn, which catches the eye.
    const float x = (room.left + room.right) / 2 + 0.9f;
    room.AddBox({x - 0.18f, 0.9f, 0.95f}, {x + 0.18f, 1.10f, 1.30f}, Walnut);
    room.AddBox({x - 0.30f, 0, 0.85f}, {x + 0.30f, 0.9f, 1.40f}, Walnut * 0.8f);
    room.Add(
        Lathe({{0.02f, 0}, {0.04f, 0.25f}, {0.10f, 0.42f}, {0.26f, 0.56f}, {0.20f, 0.55f}, {0.05f, 0.40f}},
              /*sides=*/10, /*creaseDegrees=*/180)
            .Transform(Matrix::Compose({x, 1.15f, 1.15f}, Quaternion::Euler({-58, 0, 0}), Vector3::One())),
        Brass);
}

void FurnishCoffeeShop(Room& room, Dice& dice) {
    // The counter, and on it the coffee machine with cups on top.
    room.AddBox({room.left + 0.5f, 0, 1.20f}, {room.right - 0.5f, 1.05f, 1.75f}, Walnut);
    room.AddBox({room.left + 0.44f, 1.05f, 1.14f}, {room.right - 0.44f, 1.10f, 1.80f}, Oak);
    const float machineX = room.left + room.Width() * 0.38f;
    room.AddBox({machineX, 1.10f, 1.30f}, {machineX + 0.85f, 1.52f, 1.70f}, {0.80f, 0.78f, 0.74f, 1});
    room.AddBox({machineX + 0.06f, 1.18f, 1.27f}, {machineX + 0.79f, 1.34f, 1.30f}, Ink);
    for (int i = 0; i < 6; ++i)
        AddCup(room, {machineX + 0.1f + 0.13f * i, 1.52f, 1.45f}, Porcelain, /*size=*/0.045f);

    // A blackboard in a wooden frame, with six lines of writing.
    room.AddCard({room.left + 0.6f, 1.75f, room.depth - 0.04f}, 1.7f, 0.95f, Oak);
    room.AddCard({room.left + 0.65f, 1.80f, room.depth - 0.05f}, 1.6f, 0.85f, Ink);
    for (int i = 0; i < 6; ++i)
        room.AddCard({room.left + 0.78f, 2.48f - 0.115f * i, room.depth - 0.06f}, dice.Next(0.6f, 1.3f),
                     0.035f, Linen);

    const auto addCups = [&](const Shelf& shelf, int) {
        for (float x = shelf.left + 0.1f; x < shelf.right - 0.1f; x += 0.27f)
            AddCup(room, {x, shelf.foot, shelf.frontZ + 0.1f}, dice.Next(0, 1) > 0.6f ? Clay : Porcelain,
                   /*size=*/0.07f);
    };
    AddShelves(room, room.left + 2.6f, room.right - 0.4f, /*foot=*/1.45f, /*top=*/2.55f, /*count=*/3, Oak,
               addCups);

    // Small round tables behind the window.
    for (float x = room.left + 0.7f; x < room.right - 0.3f; x += 0.95f) {
        room.Add(Lathe({{0.16f, 0.70f}, {0.17f, 0.74f}, {0, 0.75f}}, /*sides=*/8, /*creaseDegrees=*/50)
                     .Move({x, 0, 0.60f}),
                 Oak);
        room.Add(Rod({{x, 0, 0.60f}, {x, 0.70f, 0.60f}}, 0.03f, /*sides=*/4), Ink);
    }
}

void FurnishNoodleShop(Room& room, Dice& dice) {
    // The counter, with pots and piles of bowls.
    room.AddBox({room.left + 0.2f, 0, 0.95f}, {room.right - 0.2f, 1.00f, 1.45f}, {0.56f, 0.20f, 0.14f, 1});
    room.AddBox({room.left + 0.15f, 1.00f, 0.88f}, {room.right - 0.15f, 1.05f, 1.50f}, Oak);
    for (float x = room.left + 0.5f; x < room.right - 0.3f; x += 0.72f) {
        const bool isPot = dice.Next(0, 1) > 0.55f;
        if (isPot) {
            room.Add(Lathe({{0.20f, 0}, {0.22f, 0.30f}, {0.20f, 0.31f}, {0, 0.28f}}, /*sides=*/10,
                           /*creaseDegrees=*/50)
                         .Move({x, 1.05f, 1.22f}),
                     {0.70f, 0.69f, 0.67f, 1});
        } else {
            for (int i = 0; i < 4; ++i)
                AddCup(room, {x, 1.05f + 0.05f * i, 1.15f},
                       i % 2 ? Porcelain : Colour{0.30f, 0.42f, 0.56f, 1}, /*size=*/0.11f);
        }
    }

    // The menu: red strips of paper, each with three golden characters.
    for (float x = room.left + 0.35f; x < room.right - 0.3f; x += 0.26f) {
        const float stripHeight = dice.Next(0.48f, 0.56f);
        room.AddCard({x, 2.62f - stripHeight, room.depth - 0.05f}, 0.15f, stripHeight, Red);
        for (int i = 0; i < 3; ++i)
            room.AddCard({x + 0.045f, 2.50f - 0.13f * i, room.depth - 0.06f}, 0.06f, 0.07f,
                         {0.98f, 0.84f, 0.50f, 1});
    }

    // A short curtain behind the panes: pieces of blue cloth, each with a white disc.
    for (float x = room.left + 0.05f; x < room.right - 0.3f; x += 0.62f) {
        room.AddCard({x, 2.05f, 0.10f}, 0.58f, 0.62f, {0.20f, 0.28f, 0.42f, 1});
        room.Add(Lathe({{0.13f, 0}, {0, 0}}, /*sides=*/12)
                     .Transform(Matrix::Compose({x + 0.29f, 2.36f, 0.09f}, Quaternion::Euler({-90, 0, 0}),
                                                Vector3::One())),
                 Linen);
    }
}

/// Adds a round clock that faces the windows and shows a random time.
void AddClock(Room& room, Vector3 middle, float radius, Dice& dice) {
    // Adds a disc that faces the windows, `distance` metres in front of `middle`.
    const auto addDisc = [&](float discRadius, float distance, Colour colour) {
        room.Add(Lathe({{discRadius, 0}, {0, 0}}, /*sides=*/10)
                     .Transform(Matrix::Compose(middle - Vector3{0, 0, distance},
                                                Quaternion::Euler({-90, 0, 0}), Vector3::One())),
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

void FurnishClockShop(Room& room, Dice& dice) {
    AddDisplayStep(room, Walnut);

    // Clocks on the back wall.
    for (int row = 0; row < 3; ++row) {
        for (float x = room.left + 0.45f + 0.25f * (row % 2); x < room.right - 0.35f; x += 0.62f)
            AddClock(room, {x, 1.05f + 0.58f * row, room.depth - 0.04f}, dice.Next(0.16f, 0.27f), dice);
    }

    // Two grandfather clocks: the case, a dark opening, the pendulum with a small clock as its weight, and
    // the dial.
    for (const float x : {room.left + room.Width() * 0.30f, room.left + room.Width() * 0.78f}) {
        room.AddBox({x - 0.24f, 0, 0.95f}, {x + 0.24f, 2.10f, 1.25f}, Walnut);
        room.AddCard({x - 0.13f, 0.55f, 0.945f}, 0.26f, 0.85f, Walnut * 0.5f);
        room.AddCard({x - 0.012f, 0.8f, 0.94f}, 0.024f, 0.55f, Brass);
        AddClock(room, {x, 0.78f, 0.93f}, 0.08f, dice);
        AddClock(room, {x, 1.78f, 0.94f}, 0.20f, dice);
    }

    // Small clocks behind the window.
    for (float x = room.left + 0.35f; x < room.right - 0.2f; x += 0.50f) {
        room.AddBox({x - 0.09f, DisplayHeight, 0.24f}, {x + 0.09f, DisplayHeight + 0.24f, 0.34f},
                    dice.Next(0, 1) > 0.5f ? Brass : Walnut);
        AddClock(room, {x, DisplayHeight + 0.13f, 0.235f}, 0.075f, dice);
    }
}

void FurnishPaperShop(Room& room, Dice& dice) {
    AddDisplayStep(room, Oak);
    const Colour papers[] = {{0.86f, 0.34f, 0.28f, 1},
                             {0.96f, 0.84f, 0.58f, 1},
                             {0.34f, 0.52f, 0.56f, 1},
                             {0.95f, 0.92f, 0.86f, 1},
                             {0.90f, 0.62f, 0.60f, 1}};

    // Rolls of paper, of which people see only the ends: small discs.
    const auto addRolls = [&](const Shelf& shelf, int) {
        for (float x = shelf.left + 0.06f; x < shelf.right - 0.05f; x += 0.16f)
            room.Add(Lathe({{0.05f, 0}, {0, 0.001f}}, /*sides=*/6)
                         .Transform(Matrix::Compose({x, shelf.foot + 0.07f, shelf.frontZ},
                                                    Quaternion::Euler({-90, 0, 0}), Vector3::One())),
                     VaryColour(papers[dice.Pick(5)], static_cast<int>(x * 55), /*amount=*/0.1f));
    };
    AddShelves(room, room.left + 0.2f, room.right - 0.2f, /*foot=*/0.5f, /*top=*/2.0f, /*count=*/4, Walnut,
               addRolls);

    // Open umbrellas of oiled paper hang under the ceiling, with their tops towards the window.
    for (float x = room.left + 0.55f; x < room.right - 0.4f; x += 0.95f) {
        room.Add(Lathe({{0.52f, 0}, {0.30f, 0.13f}, {0, 0.20f}}, /*sides=*/10, /*creaseDegrees=*/20)
                     .Transform(Matrix::Compose(
                         {x, 2.30f + 0.12f * dice.Next(-1, 1), 0.85f},
                         Quaternion::Euler({dice.Next(200, 235), dice.Next(-25, 25), 0}), Vector3::One())),
                 papers[dice.Pick(5)]);
    }

    // Brushes behind the window. They hang from small frames, each with an ink stone in front of it.
    for (float x = room.left + 0.3f; x < room.right - 0.3f; x += 0.62f) {
        room.AddBox({x, DisplayHeight + 0.34f, 0.28f}, {x + 0.34f, DisplayHeight + 0.36f, 0.31f}, Walnut);
        for (const float legX : {0.0f, 0.32f})
            room.AddBox({x + legX, DisplayHeight, 0.28f}, {x + legX + 0.02f, DisplayHeight + 0.34f, 0.31f},
                        Walnut);
        for (int i = 0; i < 4; ++i) {
            const float brushX = x + 0.06f + 0.07f * i;
            room.AddCard({brushX, DisplayHeight + 0.13f, 0.285f}, 0.014f, 0.20f, {0.84f, 0.70f, 0.44f, 1});
            room.AddCard({brushX - 0.003f, DisplayHeight + 0.07f, 0.285f}, 0.020f, 0.065f,
                         i % 2 ? Ink : Linen);
        }
        room.AddBox({x + 0.08f, DisplayHeight, 0.14f}, {x + 0.26f, DisplayHeight + 0.03f, 0.25f}, Ink);
    }
}

void FurnishTailorShop(Room& room, Dice& dice) {
    AddDisplayStep(room, Oak);
    const Colour cloths[] = {{0.72f, 0.22f, 0.24f, 1}, {0.22f, 0.36f, 0.48f, 1}, {0.90f, 0.80f, 0.62f, 1},
                             {0.32f, 0.44f, 0.34f, 1}, {0.86f, 0.56f, 0.52f, 1}, {0.36f, 0.26f, 0.40f, 1}};

    // Piles of folded cloth.
    const auto addPiles = [&](const Shelf& shelf, int) {
        for (float x = shelf.left; x < shelf.right - 0.3f; x += 0.52f) {
            for (int i = 0; i < 3; ++i)
                room.AddCard({x, shelf.foot + 0.085f * i, shelf.frontZ + 0.01f * i}, 0.48f, 0.078f,
                             cloths[dice.Pick(6)]);
        }
    };
    AddShelves(room, room.left + 0.2f, room.right - 0.2f, /*foot=*/0.6f, /*top=*/2.6f, /*count=*/6, Oak,
               addPiles);

    // Dresses on dummies behind the window: the stand, the dress, and the dummy's neck.
    for (float x = room.left + 0.65f; x < room.right - 0.4f; x += 1.10f) {
        const Colour dress = cloths[dice.Pick(6)];
        room.Add(Rod({{x, DisplayHeight, 0.32f}, {x, DisplayHeight + 0.5f, 0.32f}}, 0.02f, /*sides=*/4),
                 Walnut);
        room.Add(Lathe({{0.20f, 0.25f},
                        {0.15f, 0.70f},
                        {0.105f, 0.92f},
                        {0.155f, 1.16f},
                        {0.13f, 1.32f},
                        {0.05f, 1.38f},
                        {0.04f, 1.47f}},
                       /*sides=*/8, /*creaseDegrees=*/60)
                     .Transform(Matrix::Compose({x, DisplayHeight, 0.32f}, {}, {1, 1, 0.72f})),
                 dress);
        room.Add(Ball({x, DisplayHeight + 1.49f, 0.32f}, {0.045f, 0.05f, 0.045f}, /*sides=*/6), Walnut);
    }
}

void FurnishInn(Room& room, Dice& dice) {
    // The reception desk, with a bell.
    const float deskLeft = room.left + room.Width() * 0.40f, deskRight = deskLeft + 2.6f;
    room.AddBox({deskLeft, 0, 1.10f}, {deskRight, 1.08f, 1.55f}, Walnut);
    room.AddBox({deskLeft - 0.05f, 1.08f, 1.05f}, {deskRight + 0.05f, 1.12f, 1.60f}, Oak);
    room.Add(Lathe({{0.06f, 0}, {0.055f, 0.03f}, {0, 0.06f}}, /*sides=*/8, /*creaseDegrees=*/60)
                 .Move({deskLeft + 0.5f, 1.12f, 1.25f}),
             Brass);

    // The board with the room keys. Some of the keys are missing.
    room.AddCard({deskLeft + 0.5f, 1.40f, room.depth - 0.04f}, 1.5f, 1.05f, Oak);
    for (int i = 0; i < 18; ++i) {
        const bool isMissing = dice.Next(0, 1) < 0.25f;
        if (isMissing) continue;
        room.AddCard({deskLeft + 0.62f + 0.22f * (i % 6), 1.54f + 0.32f * static_cast<float>(i / 6),
                      room.depth - 0.05f},
                     0.05f, 0.14f, Brass);
    }

    // The stairs to the rooms. Each step has a bar of the banister.
    for (int step = 0; step < 9; ++step) {
        const float x = deskRight + 0.55f + 0.27f * step, stepTop = 0.28f * (step + 1.0f);
        room.AddBox({x, 0, 1.35f}, {std::min(x + 0.28f, room.right), stepTop, room.depth},
                    step % 2 ? Oak : Oak * 0.93f);
        room.AddCard({x + 0.12f, stepTop, 1.36f}, 0.03f, 0.75f, Walnut);
    }

    // A trunk with two brass straps, at the foot of the stairs.
    room.AddBox({deskRight + 0.35f, 0, 0.55f}, {deskRight + 1.15f, 0.46f, 1.0f}, {0.50f, 0.30f, 0.20f, 1});
    for (const float x : {0.5f, 0.92f}) room.AddCard({deskRight + x, 0, 0.545f}, 0.05f, 0.46f, Brass);

    // Two armchairs near the window, and a plant on a small table between them.
    for (const float x : {room.left + 0.9f, room.left + 2.1f}) {
        const Colour cover{0.34f, 0.46f, 0.44f, 1};
        room.AddBox({x - 0.32f, 0, 0.55f}, {x + 0.32f, 0.66f, 1.05f}, cover);
        room.AddBox({x - 0.32f, 0.66f, 0.95f}, {x + 0.32f, 1.12f, 1.10f}, cover);
        for (const float side : {-0.38f, 0.26f})
            room.AddBox({x + side, 0, 0.55f}, {x + side + 0.12f, 0.84f, 1.05f}, cover * 0.9f);
    }
    AddPlant(room, {room.left + 1.5f, 0.55f, 0.80f}, /*size=*/0.8f, /*seed=*/5);
    room.AddBox({room.left + 1.3f, 0, 0.62f}, {room.left + 1.7f, 0.55f, 1.0f}, Walnut);

    // A picture of the lake in the evening.
    room.AddCard({room.left + 0.6f, 1.35f, room.depth - 0.04f}, 1.3f, 0.95f, Brass);
    room.AddCard({room.left + 0.66f, 1.41f, room.depth - 0.05f}, 1.18f, 0.45f, {0.34f, 0.46f, 0.54f, 1});
    room.AddCard({room.left + 0.66f, 1.86f, room.depth - 0.05f}, 1.18f, 0.38f, {0.92f, 0.66f, 0.46f, 1});
}

void FurnishPostOffice(Room& room, Dice& dice) {
    // The counter.
    constexpr float CounterHeight = 1.10f;
    const Colour paint{0.24f, 0.42f, 0.32f, 1};
    room.AddBox({room.left + 0.2f, 0, 1.15f}, {room.right - 0.2f, 1.05f, 1.55f}, paint);
    room.AddBox({room.left + 0.15f, 1.05f, 1.10f}, {room.right - 0.15f, CounterHeight, 1.60f}, Oak);

    // Pigeonholes: upright boards divide the shelves. Most pigeonholes have a pile of letters.
    const auto addPigeonholes = [&](const Shelf& shelf, int) {
        for (float x = shelf.left; x < shelf.right - 0.2f; x += 0.26f) {
            room.AddCard({x, shelf.foot, shelf.frontZ - 0.03f}, 0.02f, shelf.height, Oak);
            const bool hasLetters = dice.Next(0, 1) > 0.3f;
            if (hasLetters)
                room.AddCard({x + 0.05f, shelf.foot, shelf.frontZ + 0.05f}, 0.17f,
                             shelf.height * dice.Next(0.2f, 0.8f), Linen);
        }
    };
    AddShelves(room, room.left + 0.3f, room.right - 0.3f, /*foot=*/1.20f, /*top=*/2.60f, /*count=*/5, Oak,
               addPigeonholes);

    // Parcels on the counter, each with a red ribbon.
    for (float x = room.left + 0.5f; x < room.right - 0.6f; x += 0.8f) {
        const float width = dice.Next(0.25f, 0.45f), height = dice.Next(0.16f, 0.32f);
        room.AddBox({x, CounterHeight, 1.22f}, {x + width, CounterHeight + height, 1.48f},
                    {0.76f, 0.58f, 0.38f, 1});
        room.AddCard({x + width * 0.45f, CounterHeight, 1.215f}, 0.03f, height, Red);
    }
}

}  // namespace

/// Fills the room with lamps and with the goods of a trade.
void Furnish(Room& room, Trade trade, uint32_t seed) {
    // In the order of Trade.
    constexpr void (*Furnishers[])(Room&, Dice&) = {
        FurnishTeaShop,    FurnishBookshop,   FurnishLanternShop, FurnishBakery,    FurnishFlowerShop,
        FurnishRecordShop, FurnishCoffeeShop, FurnishNoodleShop,  FurnishClockShop, FurnishPaperShop,
        FurnishTailorShop, FurnishInn,        FurnishPostOffice};
    static_assert(std::size(Furnishers) == static_cast<size_t>(Trade::None));
    Dice dice(seed);
    Furnishers[static_cast<size_t>(trade)](room, dice);

    // The shop with lanterns is lit by its goods.
    if (trade == Trade::Lanterns) return;

    // Lamps in a row along the windows.
    const bool hasDarkShades = trade == Trade::Coffee || trade == Trade::Records;
    const Colour shade = hasDarkShades ? Ink : Colour{0.30f, 0.40f, 0.36f, 1};
    const int lamps = std::max(2, static_cast<int>(room.Width() / 1.9f));
    for (int i = 0; i < lamps; ++i) {
        room.AddLamp(room.left + room.Width() * (i + 0.5f) / lamps, /*z=*/0.95f, /*y=*/2.30f, shade);
    }
}

}  // namespace content
