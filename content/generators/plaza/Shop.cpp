// Ground floors with a shop: the wooden front, the board with the name, and the room behind the windows.

#include <algorithm>
#include <cmath>

#include "content/generators/plaza/Facade.h"
#include "content/generators/plaza/Room.h"
#include "content/generators/shape/Noise.h"

namespace content {

namespace {

/// Heights of the lower and the upper edge of the windows, in metres.
constexpr float SillHeight = 0.52f, LintelHeight = 2.72f;

/// Returns the windows on both sides of the door. They fill the front, and each is about 2.5 m wide.
/// `halfWidth` is half the width of the front.
std::vector<Opening> ShopWindows(float halfWidth, const Opening& door) {
    std::vector<Opening> windows;
    const auto addWindows = [&](float from, float to) {
        const bool isTooNarrow = to - from < 0.8f;
        if (isTooNarrow) return;
        const float gap = 0.16f;  // width of the wall between two windows
        const int count = std::max(1, static_cast<int>(std::lround((to - from) / 2.5f)));
        const float windowWidth = (to - from - gap * (count - 1)) / count;
        for (int i = 0; i < count; ++i)
            windows.push_back(
                {from + i * (windowWidth + gap), SillHeight, windowWidth, LintelHeight - SillHeight});
    };
    // Leave space for the posts at both ends of the front, and on both sides of the door.
    addWindows(-halfWidth + 0.42f, door.left - 0.26f);
    addWindows(door.Right() + 0.26f, halfWidth - 0.42f);
    return windows;
}

/// Adds a panel and a sill below each window, and a post at each end of the front. Also adds the step along
/// the front.
void AddWoodwork(Prop& prop, float halfWidth, float height, const std::vector<Opening>& windows,
                 Colour wood) {
    for (const Opening& window : windows) {
        AddBar(prop, "Flat", {window.left + 0.06f, 0.16f, -0.03f},
               {window.Right() - 0.06f, SillHeight - 0.14f, 0}, wood * 1.12f, /*bevel=*/0.012f);
        AddBar(prop, "Flat", {window.left - 0.05f, SillHeight - 0.06f, -0.09f},
               {window.Right() + 0.05f, SillHeight, 0.05f}, wood * 1.2f, /*bevel=*/0.01f);
    }

    // The posts, each with a base.
    for (const float x : {-halfWidth + 0.04f, halfWidth - 0.30f}) {
        AddBar(prop, "Flat", {x, 0, -0.07f}, {x + 0.26f, height - 0.12f, 0}, wood * 1.06f, /*bevel=*/0.012f);
        AddBar(prop, "Flat", {x - 0.03f, 0, -0.10f}, {x + 0.29f, 0.22f, 0}, wood * 0.95f, /*bevel=*/0.012f);
    }

    // A low step of stone along the front.
    AddBar(prop, "Rough", {-halfWidth, 0, -0.05f}, {halfWidth, 0.06f, WallDepth}, {0.60f, 0.57f, 0.54f, 1});
}

/// Adds a small lamp on an arm, above the shop's name.
void AddSignLamp(Prop& prop, float x, float y) {
    const Colour iron{0.18f, 0.17f, 0.17f, 1};
    AddBar(prop, "Flat", {x - 0.010f, y, -0.36f}, {x + 0.010f, y + 0.02f, 0}, iron);
    prop.Add("Flat",
             Lathe({{0.085f, -0.07f}, {0.02f, 0.01f}, {0, 0.02f}}, /*sides=*/7, /*creaseDegrees=*/50)
                 .Move({x, y, -0.36f}),
             iron);
    // The light: a disc in the opening of the shade. Lathe() makes it with its front upwards, so turn it
    // over.
    prop.AddUnlit(Lathe({{0.07f, -0.065f}, {0, -0.065f}}, /*sides=*/7, /*creaseDegrees=*/50)
                      .Flip()
                      .Move({x, y, -0.36f}),
                  {1.0f, 0.90f, 0.70f, 1});
}

/// Adds a clipped bush in a pot.
void AddBush(Prop& prop, float x, uint32_t seed) {
    const float z = -0.42f, middleHeight = 0.82f, radius = 0.27f;

    // The pot, and a dark core that closes the gaps between the leaves.
    prop.Add("Rough",
             Lathe({{0.15f, 0}, {0.22f, 0.40f}, {0.24f, 0.40f}, {0.24f, 0.46f}, {0.18f, 0.46f}, {0, 0.42f}},
                   /*sides=*/8, /*creaseDegrees=*/40)
                 .Move({x, 0, z}),
             {0.56f, 0.48f, 0.42f, 1});
    prop.Add("Soft",
             Lathe({{0, -0.9f}, {0.85f, -0.4f}, {0.9f, 0.3f}, {0, 0.9f}}, /*sides=*/7, /*creaseDegrees=*/180)
                 .Transform(Matrix::Compose({x, middleHeight, z}, {}, Vector3::One() * radius)),
             {0.24f, 0.35f, 0.18f, 1});

    // The leaves. Each faces outwards, more or less. Panel() makes them with their fronts towards z < 0.
    Dice dice(seed);
    for (int i = 0; i < 48; ++i) {
        const Vector3 outwards = dice.Direction();
        const Quaternion turned =
            Quaternion::FromTo({0, 0, -1}, (outwards + dice.Direction() * 0.4f).Normalised());
        Surface leaf = Panel({-0.07f, -0.05f, 0}, {0, 0.10f, 0}, {0.14f, 0, 0});
        leaf.Transform(
            Matrix::Compose(Vector3{x, middleHeight, z} + outwards * radius, turned, Vector3::One()));
        // The normals follow the shape of the whole bush, so that the light on it is soft.
        leaf.normals.assign(4, (outwards + Vector3{0, 0.4f, 0}).Normalised());
        prop.Add("Soft", leaf,
                 VaryColour({0.40f, 0.56f, 0.29f, 1}, seed + static_cast<uint32_t>(i), /*amount=*/0.2f));
    }

    prop.AddBoxCollider({x - 0.24f, 0, z - 0.24f}, {x + 0.24f, 1.05f, z + 0.24f});
}

/// Adds a stand with flowers, 1.5 m wide. It has three steps, with a flower box on each.
void AddFlowerSteps(Prop& prop, float middleX, uint32_t seed) {
    for (int step = 0; step < 3; ++step) {
        Prop row;
        // AddFlowerBox() puts a box below an opening in a wall, so describe the upper edge of the box as one.
        AddFlowerBox(row, {.left = -0.75f, .bottom = 0.22f + 0.24f * step, .width = 1.5f, .height = 0},
                     seed + static_cast<uint32_t>(step));
        prop.Add(row, Matrix::Compose({middleX, 0, -0.62f + 0.28f * step}, {}, Vector3::One()));
        AddBar(prop, "Flat", {middleX - 0.72f, 0, -0.88f + 0.28f * step},
               {middleX + 0.72f, 0.08f + 0.24f * step, -0.72f + 0.28f * step}, {0.46f, 0.34f, 0.26f, 1});
    }
    prop.AddBoxCollider({middleX - 0.75f, 0, -0.95f}, {middleX + 0.75f, 0.9f, 0});
}

/// Adds a cart with cheap books, which stands outside the shop.
void AddBookCart(Prop& prop, float middleX) {
    const Colour oak{0.62f, 0.45f, 0.30f, 1};
    Dice dice(/*seed=*/5);
    for (const float y : {0.32f, 0.72f}) {
        // A shelf, and a row of books on it.
        AddBar(prop, "Flat", {middleX - 0.60f, y, -0.82f}, {middleX + 0.60f, y + 0.03f, -0.38f}, oak,
               /*bevel=*/0.005f);
        for (float bookX = middleX - 0.56f; bookX < middleX + 0.50f;) {
            const float thickness = dice.Next(0.03f, 0.07f), bookHeight = dice.Next(0.18f, 0.28f);
            const Colour covers[] = {{0.66f, 0.28f, 0.22f, 1},
                                     {0.28f, 0.42f, 0.48f, 1},
                                     {0.86f, 0.76f, 0.56f, 1},
                                     {0.36f, 0.46f, 0.32f, 1}};
            // Leave a gap of 4 mm to the next book.
            prop.Add("Flat",
                     Slab({bookX, y + 0.03f, -0.76f},
                          {bookX + thickness - 0.004f, y + 0.03f + bookHeight, -0.56f}),
                     covers[dice.Pick(4)]);
            bookX += thickness;
        }
    }

    // The boards at both ends of the cart.
    for (const float x : {-0.58f, 0.55f})
        AddBar(prop, "Flat", {middleX + x, 0.10f, -0.82f}, {middleX + x + 0.03f, 1.05f, -0.38f}, oak,
               /*bevel=*/0.005f);
    prop.AddBoxCollider({middleX - 0.62f, 0, -0.84f}, {middleX + 0.62f, 1.05f, -0.36f});
}

/// Adds the things that stand on the pavement in front of a shop: flowers, books or, except at the tea house,
/// two bushes.
void AddPavementItems(Prop& prop, const ShopPlan& plan, const Opening& door, float halfWidth) {
    if (plan.trade == Trade::Flowers) {
        AddFlowerSteps(prop, door.left - 1.6f, /*seed=*/3);
        AddFlowerSteps(prop, door.Right() + 1.6f, /*seed=*/9);
    } else if (plan.trade == Trade::Books) {
        AddBookCart(prop, halfWidth * 0.5f);
    } else if (plan.trade != Trade::Tea) {
        // The bushes stand beside the door, but not beyond the ends of the front.
        AddBush(prop, std::max(door.left - 0.32f, -halfWidth + 0.28f), plan.seed * 7);
        AddBush(prop, std::min(door.Right() + 0.32f, halfWidth - 0.28f), plan.seed * 7 + 1);
    }
}

}  // namespace

/// Adds a ground floor with a shop: the wooden front, its signs, and the room behind the windows.
void AddShop(Prop& prop, float width, float height, const ShopPlan& plan) {
    // The middle of the door is at least 0.95 m away from the ends of the front.
    const float halfWidth = width / 2, doorWidth = 1.24f,
                doorMiddle = plan.doorPosition * (halfWidth - 0.95f);
    const Opening door{.left = doorMiddle - doorWidth / 2,
                       .bottom = 0.06f,
                       .width = doorWidth,
                       .height = LintelHeight - 0.06f};
    const std::vector<Opening> windows = ShopWindows(halfWidth, door);

    // The wooden front, with its windows and the door.
    AddWoodwork(prop, halfWidth, height, windows, plan.wood);
    for (const Opening& window : windows) {
        const int paneCount = std::max(1, static_cast<int>(std::lround(window.width / 1.1f)));
        AddFrame(prop, window, plan.wood * 1.1f, /*columns=*/paneCount, /*rows=*/1);
    }
    AddDoor(prop, door, plan.wood * 0.9f);

    // AddWall() needs all openings from left to right.
    std::vector<Opening> openings = windows;
    openings.insert(std::ranges::lower_bound(openings, door.left, {}, &Opening::left), door);
    AddWall(prop, "Smooth", -halfWidth, halfWidth, 0, height, openings, plan.wood);

    // The board with the shop's name, between two lamps.
    const float boardWidth = std::min(width * 0.42f, 3.3f), nameHeight = LintelHeight + 0.42f;
    AddNameBoard(prop, plan.trade, {0, nameHeight, -0.07f}, boardWidth);
    for (const float x : {-0.36f, 0.36f}) AddSignLamp(prop, boardWidth * x, nameHeight + 0.42f);

    // The hanging sign and the awnings fade without the house, so they are a separate part.
    Prop front{.name = prop.name + "Front"};
    const bool isDoorOnLeft = plan.doorPosition < 0;
    const float signX = isDoorOnLeft ? halfWidth - 0.17f : -halfWidth + 0.17f;  // at the other end
    AddHangingSign(front, plan.trade, signX, 2.62f);
    const bool hasAwnings = plan.awning.a > 0;
    if (hasAwnings) {
        for (const Opening& window : windows)
            AddAwning(front, window.left - 0.08f, window.Right() + 0.08f, LintelHeight + 0.08f, plan.awning);
    }
    prop.separateParts.push_back(std::move(front));

    AddPavementItems(prop, plan, door, halfWidth);

    // The room behind the windows. Its walls have a pale shade of the front's colour.
    const Colour wall = Lerp(plan.wood, Colour{0.95f, 0.82f, 0.69f, 1}, 0.78f), floor{0.52f, 0.36f, 0.24f, 1};
    Room room(-halfWidth + 0.25f, halfWidth - 0.25f, /*roomHeight=*/3.0f, /*roomDepth=*/2.5f, wall, floor);
    Furnish(room, plan.trade, plan.seed);
    room.BakeInto(prop, {0, 0.05f, WallDepth - 0.02f});
}

}  // namespace content
