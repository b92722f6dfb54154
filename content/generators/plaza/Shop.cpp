// Ground floors with a shop: the wooden front, the board with the name, and the room behind the windows.

#include <algorithm>
#include <cmath>

#include "content/generators/plaza/Facade.h"
#include "content/generators/plaza/Room.h"
#include "content/generators/shape/Noise.h"

namespace content {

namespace {

/// Heights of the lower and the upper edge of the windows, in metres.
constexpr float Sill = 0.52f, Lintel = 2.72f;

/// Returns the windows on both sides of the door. They fill the front, in panes of about 2.5 m.
std::vector<Opening> Panes(float half, const Opening& door) {
    std::vector<Opening> panes;
    const auto addPanes = [&](float from, float to) {
        const bool isTooNarrow = to - from < 0.8f;
        if (isTooNarrow) return;
        const float gap = 0.16f;
        const int count = std::max(1, static_cast<int>(std::lround((to - from) / 2.5f)));
        const float wide = (to - from - gap * (count - 1)) / count;
        for (int i = 0; i < count; ++i) panes.push_back({from + i * (wide + gap), Sill, wide, Lintel - Sill});
    };
    addPanes(-half + 0.42f, door.left - 0.26f);
    addPanes(door.Right() + 0.26f, half - 0.42f);
    return panes;
}

/// Adds a panel and a sill below each window, and a post at each end of the front.
void AddWoodwork(Prop& prop, float half, float height, const std::vector<Opening>& panes, Colour wood) {
    for (const Opening& pane : panes) {
        AddBar(prop, "Flat", {pane.left + 0.06f, 0.16f, -0.03f}, {pane.Right() - 0.06f, Sill - 0.14f, 0},
               wood * 1.12f, 0.012f);
        AddBar(prop, "Flat", {pane.left - 0.05f, Sill - 0.06f, -0.09f}, {pane.Right() + 0.05f, Sill, 0.05f},
               wood * 1.2f, 0.01f);
    }

    for (const float x : {-half + 0.04f, half - 0.30f}) {
        AddBar(prop, "Flat", {x, 0, -0.07f}, {x + 0.26f, height - 0.12f, 0}, wood * 1.06f, 0.012f);
        AddBar(prop, "Flat", {x - 0.03f, 0, -0.10f}, {x + 0.29f, 0.22f, 0}, wood * 0.95f, 0.012f);
    }

    // A low step of stone along the front.
    AddBar(prop, "Rough", {-half, 0, -0.05f}, {half, 0.06f, WallDepth}, {0.60f, 0.57f, 0.54f, 1});
}

/// Adds a small lamp on an arm, above the shop's name.
void AddSignLamp(Prop& prop, float x, float y) {
    const Colour iron{0.18f, 0.17f, 0.17f, 1};
    AddBar(prop, "Flat", {x - 0.010f, y, -0.36f}, {x + 0.010f, y + 0.02f, 0}, iron);
    prop.Add("Flat", Lathe({{0.085f, -0.07f}, {0.02f, 0.01f}, {0, 0.02f}}, 7, 50).Move({x, y, -0.36f}), iron);
    prop.AddUnlit(Lathe({{0.07f, -0.065f}, {0, -0.065f}}, 7, 50).Flip().Move({x, y, -0.36f}),
                  {1.0f, 0.90f, 0.70f, 1});
}

/// Adds a clipped bush in a pot.
void AddBush(Prop& prop, float x, uint32_t seed) {
    // `middle`, `radius`: height of the bush's middle, and its radius.
    const float z = -0.42f, middle = 0.82f, radius = 0.27f;

    // The pot, and a dark core that closes the gaps between the leaves.
    prop.Add(
        "Rough",
        Lathe({{0.15f, 0}, {0.22f, 0.40f}, {0.24f, 0.40f}, {0.24f, 0.46f}, {0.18f, 0.46f}, {0, 0.42f}}, 8, 40)
            .Move({x, 0, z}),
        {0.56f, 0.48f, 0.42f, 1});
    prop.Add("Soft",
             Lathe({{0, -0.9f}, {0.85f, -0.4f}, {0.9f, 0.3f}, {0, 0.9f}}, 7, 180)
                 .Transform(Matrix::Compose({x, middle, z}, {}, Vector3::One() * radius)),
             {0.24f, 0.35f, 0.18f, 1});

    // The leaves. Each faces outwards, more or less.
    Dice dice(seed);
    for (int i = 0; i < 48; ++i) {
        const Vector3 out = dice.Direction();
        const Quaternion turned =
            Quaternion::FromTo({0, 0, -1}, (out + dice.Direction() * 0.4f).Normalised());
        Surface leaf = Panel({-0.07f, -0.05f, 0}, {0, 0.10f, 0}, {0.14f, 0, 0});
        leaf.Transform(Matrix::Compose(Vector3{x, middle, z} + out * radius, turned, Vector3::One()));
        leaf.normals.assign(4, (out + Vector3{0, 0.4f, 0}).Normalised());
        prop.Add("Soft", leaf, VaryColour({0.40f, 0.56f, 0.29f, 1}, seed + static_cast<uint32_t>(i), 0.2f));
    }

    prop.AddBoxCollider({x - 0.24f, 0, z - 0.24f}, {x + 0.24f, 1.05f, z + 0.24f});
}

/// Adds steps full of flowers, 1.5 m wide.
void AddFlowerSteps(Prop& prop, float x, uint32_t seed) {
    for (int step = 0; step < 3; ++step) {
        Prop row;
        AddFlowerBox(row, {-0.75f, 0.22f + 0.24f * step, 1.5f, 0}, seed + static_cast<uint32_t>(step));
        prop.Add(row, Matrix::Compose({x, 0, -0.62f + 0.28f * step}, {}, Vector3::One()));
        AddBar(prop, "Flat", {x - 0.72f, 0, -0.88f + 0.28f * step},
               {x + 0.72f, 0.08f + 0.24f * step, -0.72f + 0.28f * step}, {0.46f, 0.34f, 0.26f, 1});
    }
    prop.AddBoxCollider({x - 0.75f, 0, -0.95f}, {x + 0.75f, 0.9f, 0});
}

/// Adds a cart with cheap books, which stands outside the shop.
void AddBookCart(Prop& prop, float x) {
    const Colour oak{0.62f, 0.45f, 0.30f, 1};
    Dice dice(5);
    for (const float y : {0.32f, 0.72f}) {
        // A shelf, and a row of books on it.
        AddBar(prop, "Flat", {x - 0.60f, y, -0.82f}, {x + 0.60f, y + 0.03f, -0.38f}, oak, 0.005f);
        for (float at = x - 0.56f; at < x + 0.50f;) {
            const float thick = dice.Next(0.03f, 0.07f), high = dice.Next(0.18f, 0.28f);
            const Colour covers[] = {{0.66f, 0.28f, 0.22f, 1},
                                     {0.28f, 0.42f, 0.48f, 1},
                                     {0.86f, 0.76f, 0.56f, 1},
                                     {0.36f, 0.46f, 0.32f, 1}};
            prop.Add("Flat", Slab({at, y + 0.03f, -0.76f}, {at + thick - 0.004f, y + 0.03f + high, -0.56f}),
                     covers[dice.Pick(4)]);
            at += thick;
        }
    }

    for (const float side : {-0.58f, 0.55f})
        AddBar(prop, "Flat", {x + side, 0.10f, -0.82f}, {x + side + 0.03f, 1.05f, -0.38f}, oak, 0.005f);
    prop.AddBoxCollider({x - 0.62f, 0, -0.84f}, {x + 0.62f, 1.05f, -0.36f});
}

/// Adds the things that stand on the pavement in front of a shop.
void AddPavementItems(Prop& prop, const ShopPlan& plan, const Opening& door, float half) {
    if (plan.trade == Trade::Flowers) {
        AddFlowerSteps(prop, door.left - 1.6f, 3);
        AddFlowerSteps(prop, door.Right() + 1.6f, 9);
    } else if (plan.trade == Trade::Books) {
        AddBookCart(prop, half * 0.5f);
    } else if (plan.trade != Trade::Tea) {
        AddBush(prop, std::max(door.left - 0.32f, -half + 0.28f), plan.seed * 7);
        AddBush(prop, std::min(door.Right() + 0.32f, half - 0.28f), plan.seed * 7 + 1);
    }
}

}  // namespace

void AddShop(Prop& prop, float width, float height, const ShopPlan& plan) {
    const float half = width / 2, wide = 1.24f, middle = plan.door * (half - 0.95f);
    const Opening door{middle - wide / 2, 0.06f, wide, Lintel - 0.06f};
    const std::vector<Opening> panes = Panes(half, door);

    // The wooden front, with its windows and the door.
    AddWoodwork(prop, half, height, panes, plan.wood);
    for (const Opening& pane : panes) {
        const int columns = std::max(1, static_cast<int>(std::lround(pane.width / 1.1f)));
        AddFrame(prop, pane, plan.wood * 1.1f, columns, 1);
    }
    AddDoor(prop, door, plan.wood * 0.9f);

    // AddWall() needs all openings from left to right.
    std::vector<Opening> openings = panes;
    openings.insert(std::ranges::lower_bound(openings, door.left, {}, &Opening::left), door);
    AddWall(prop, "Smooth", -half, half, 0, height, openings, plan.wood);

    // The board with the shop's name, between two lamps.
    const float board = std::min(width * 0.42f, 3.3f), name = Lintel + 0.42f;
    AddNameBoard(prop, plan.trade, {0, name, -0.07f}, board);
    for (const float x : {-0.36f, 0.36f}) AddSignLamp(prop, board * x, name + 0.42f);

    // The hanging sign and the awnings fade without the house, so they are a separate part.
    Prop front{prop.name + "Front", {}};
    AddHangingSign(front, plan.trade, plan.door < 0 ? half - 0.17f : -half + 0.17f, 2.62f);
    const bool hasAwnings = plan.awning.a > 0;
    if (hasAwnings) {
        for (const Opening& pane : panes)
            AddAwning(front, pane.left - 0.08f, pane.Right() + 0.08f, Lintel + 0.08f, plan.awning);
    }
    prop.separateParts.push_back(std::move(front));

    AddPavementItems(prop, plan, door, half);

    // The room behind the windows.
    const Colour wall = Lerp(plan.wood, Colour{0.95f, 0.82f, 0.69f, 1}, 0.78f);
    Room room(-half + 0.25f, half - 0.25f, 3.0f, 2.5f, wall, {0.52f, 0.36f, 0.24f, 1});
    Furnish(room, plan.trade, plan.seed);
    room.BakeInto(prop, {0, 0.05f, WallDepth - 0.02f});
}

}  // namespace content
