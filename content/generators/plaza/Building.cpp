#include "content/generators/plaza/Building.h"

#include <algorithm>
#include <cmath>

#include "content/generators/plaza/Facade.h"
#include "content/generators/shape/Noise.h"

namespace content {

namespace {

/// Heights of the ground floor and of each other floor, in metres.
constexpr float GroundHeight = 3.9f, FloorHeight = 3.0f;
/// Height of a row of roof tiles along the slope, in metres.
constexpr float TileHeight = 0.42f;

/// One floor of a wall, with a row of windows. All lengths are in metres.
struct Storey {
    float halfWidth, bottom, top;
    int windows;
    /// Whether the windows reach down to the floor. Every second one then has a balcony.
    bool hasFrenchWindows = false;
};

/// Adds the wall of one floor with its windows. `seed` decides which pictures the windows show.
void AddWindows(Prop& prop, const BuildingPlan& plan, const Storey& storey, uint32_t seed) {
    // French windows begin close to the floor.
    const float sill = storey.hasFrenchWindows ? 0.22f : 0.85f,
                height = storey.hasFrenchWindows ? 2.2f : 1.60f;
    std::vector<Opening> holes;
    for (int window = 0; window < storey.windows; ++window) {
        const float middle = storey.halfWidth * (2 * (window + 0.5f) / storey.windows - 1);
        holes.push_back({middle - 0.50f, storey.bottom + sill, 1.0f, height});
    }
    AddWall(prop, "Rough", -storey.halfWidth, storey.halfWidth, storey.bottom, storey.top, holes, plan.wall);

    for (int window = 0; window < storey.windows; ++window) {
        const Opening& hole = holes[window];
        const uint32_t windowSeed = seed * 131 + window;
        // Random() can return 1, but the index must stay below WindowCount.
        const int picture = static_cast<int>(Random(windowSeed) * (WindowCount - 0.01f));
        AddWindow(prop, hole, picture, plan.trim);

        // The lintel above the window, and the sill below it.
        prop.Add("Rough",
                 Bar({hole.left - 0.10f, hole.Top(), -0.07f}, {hole.Right() + 0.10f, hole.Top() + 0.12f, 0}),
                 plan.trim);
        prop.Add(
            "Rough",
            Bar({hole.left - 0.08f, hole.bottom - 0.09f, -0.10f}, {hole.Right() + 0.08f, hole.bottom, 0}),
            plan.trim);

        if (storey.hasFrenchWindows) {
            const bool isEverySecond = window % 2 == 1;
            if (isEverySecond) AddBalcony(prop, hole, plan.trim);
        } else {
            if (plan.hasShutters) AddShutters(prop, hole, plan.wood);
            const bool hasFlowers = Random(windowSeed + 5) < 0.35f;
            if (hasFlowers) AddFlowerBox(prop, hole, windowSeed);
        }
    }
}

/// Adds the ground floor of a house without a shop.
void AddPlainGroundFloor(Prop& prop, const BuildingPlan& plan) {
    const float halfWidth = plan.width / 2;
    // The door is at the left end of the front, and a window in each of the other bays.
    const Opening door{.left = -halfWidth + 0.55f, .bottom = 0.06f, .width = 1.15f, .height = 2.75f};
    std::vector<Opening> holes{door};
    constexpr float WindowWidth = 1.10f;
    for (int i = 1; i < plan.bays; ++i)
        holes.push_back({.left = -halfWidth + plan.width * (i + 0.5f) / plan.bays - WindowWidth / 2,
                         .bottom = 0.95f,
                         .width = WindowWidth,
                         .height = 1.85f});
    AddWall(prop, "Rough", -halfWidth, halfWidth, 0, GroundHeight, holes, plan.wall * 0.92f);

    AddDoor(prop, door, plan.wood);
    // Show the light from the staircase behind the glass of the door.
    prop.AddUnlit(Panel({door.left, 0.06f, WallDepth - 0.01f}, {0, door.height, 0}, {door.width, 0, 0}),
                  {0.86f, 0.62f, 0.36f, 1});
    for (size_t i = 1; i < holes.size(); ++i) {
        const int litPicture = static_cast<int>((plan.seed * 3 + i) % FirstDarkWindow);
        AddWindow(prop, holes[i], litPicture, plan.trim, /*columns=*/2, /*rows=*/2);
    }

    // A low step of stone along the front.
    AddBar(prop, "Rough", {-halfWidth, 0, -0.06f}, {halfWidth, 0.06f, WallDepth}, {0.60f, 0.57f, 0.54f, 1});
    AddWallLamp(prop, door.Right() + 0.25f, 2.35f);
}

/// Adds the front wall: the ground floor, with or without a shop, and the floors above.
void AddFront(Prop& prop, const BuildingPlan& plan) {
    const float halfWidth = plan.width / 2;
    if (plan.trade == Trade::None)
        AddPlainGroundFloor(prop, plan);
    else
        AddShop(prop, plan.width, GroundHeight,
                {plan.trade, plan.doorPosition, plan.wood, plan.awning, plan.seed});

    // A band above the ground floor.
    AddBar(prop, "Rough", {-halfWidth - 0.04f, GroundHeight - 0.08f, -0.14f},
           {halfWidth + 0.04f, GroundHeight + 0.08f, 0.02f}, plan.trim, /*bevel=*/0.02f);

    for (int floor = 1; floor < plan.floors; ++floor) {
        const float bottom = GroundHeight + (floor - 1) * FloorHeight;
        // Only the first upper floor can have balconies.
        const bool hasBalconies = plan.hasBalconies && floor == 1;
        AddWindows(prop, plan,
                   {halfWidth, bottom, bottom + FloorHeight, plan.bays, /*hasFrenchWindows=*/hasBalconies},
                   /*seed=*/plan.seed * 57 + floor);
    }
}

/// Adds a side or back wall that no other house hides, with windows, a band above the ground floor, and ivy.
void AddVisibleSide(Prop& prop, const BuildingPlan& plan, float width, uint32_t seed) {
    const float halfWidth = width / 2;
    for (int floor = 0; floor < plan.floors; ++floor) {
        const float top = GroundHeight + floor * FloorHeight;
        AddWindows(prop, plan,
                   {.halfWidth = halfWidth,
                    .bottom = top - FloorHeight,
                    .top = top,
                    .windows = std::max(2, plan.bays - 1)},
                   seed + floor);

        // The ground floor is higher than the others. Close the gap below its row of windows with plain wall,
        // and add the band above it.
        if (floor == 0) {
            AddWall(prop, "Rough", -halfWidth, halfWidth, 0, top - FloorHeight, {}, plan.wall * 0.92f);
            AddBar(prop, "Rough", {-halfWidth, top - 0.08f, -0.10f}, {halfWidth, top + 0.08f, 0.02f},
                   plan.trim, /*bevel=*/0.02f);
        }
    }

    // Corner stones, alternately long and short.
    for (const float side : {-1.0f, 1.0f}) {
        const float corner = side * halfWidth;
        int row = 0;
        for (float y = 0; y < GroundHeight + (plan.floors - 1) * FloorHeight - 0.3f; y += 0.42f) {
            const bool isLong = row % 2 == 0;
            const float inner = corner - side * (isLong ? 0.52f : 0.34f);
            prop.Add(
                "Rough",
                Bar({std::min(corner, inner), y + 0.01f, -0.04f}, {std::max(corner, inner), y + 0.41f, 0}),
                plan.trim * 0.94f);
            ++row;
        }
    }

    AddIvy(prop, -halfWidth + 0.2f, halfWidth * 0.35f, /*height=*/7.5f, seed);
}

/// Adds the side and back walls of a house. Walls that people can see get windows, like the front. Walls that
/// other houses hide are plain.
void AddOtherSides(Prop& prop, const BuildingPlan& plan, float top) {
    const float halfWidth = plan.width / 2, depth = plan.depth;
    // Builds a wall that faces z < 0, turns it by `turn` degrees and moves it to `middle`. Each `number`
    // gives other windows and other ivy.
    const auto addSide = [&](bool isVisible, Vector3 middle, float turn, float width, uint32_t number) {
        Prop side;
        if (isVisible)
            AddVisibleSide(side, plan, width, /*seed=*/plan.seed * 91 + number);
        else
            side.Add("Rough", Panel({-width / 2, 0, 0}, {0, top, 0}, {width, 0, 0}, /*pieces=*/2),
                     plan.wall * 0.95f);
        prop.Add(side, Matrix::Compose(middle, Quaternion::Euler({0, turn, 0}), Vector3::One()));
    };
    addSide(plan.showsLeft, {-halfWidth, 0, depth / 2}, /*turn=*/90, depth, /*number=*/1);
    addSide(plan.showsRight, {halfWidth, 0, depth / 2}, /*turn=*/-90, depth, /*number=*/2);
    addSide(plan.showsBack, {0, 0, depth}, /*turn=*/180, plan.width, /*number=*/3);

    // The cornice below the roof, on all sides.
    AddBar(prop, "Rough", {-halfWidth - 0.14f, top - 0.10f, -0.30f},
           {halfWidth + 0.14f, top + 0.16f, depth + 0.14f}, plan.trim, /*bevel=*/0.03f);
}

/// Adds a chimney with its foot at the height `y`.
void AddChimney(Prop& prop, float x, float y, float z) {
    // The shaft, its cap, and two pots on top.
    AddBar(prop, "Rough", {x - 0.35f, y, z - 0.28f}, {x + 0.35f, y + 1.5f, z + 0.28f},
           {0.62f, 0.42f, 0.34f, 1});
    AddBar(prop, "Rough", {x - 0.42f, y + 1.5f, z - 0.35f}, {x + 0.42f, y + 1.62f, z + 0.35f},
           {0.70f, 0.66f, 0.62f, 1});
    for (const float dx : {-0.16f, 0.16f})
        prop.Add("Rough",
                 Lathe({{0.09f, 0}, {0.10f, 0.35f}}, /*sides=*/6, /*creaseDegrees=*/50)
                     .Move({x + dx, y + 1.62f, z}),
                 {0.66f, 0.40f, 0.31f, 1});
}

/// Covers a slope of a roof with overlapping rows of tiles. `eaves` is the slope's lower left corner. From
/// there, `along` and `up` lead to the two neighbouring corners.
void AddTiles(Prop& prop, Vector3 eaves, Vector3 along, Vector3 up, Colour colour) {
    const int rows = std::max(3, static_cast<int>(up.Length() / TileHeight)),
              pieces = std::max(2, static_cast<int>(along.Length() / 1.7f));
    // The lower edge of each row stands out by 5 cm, over the row below it.
    const Vector3 overlap = Unit(Cross(up, along)) * 0.05f;
    for (int row = 0; row < rows; ++row) {
        const Vector3 from = eaves + up * (static_cast<float>(row) / rows);
        // Each row consists of pieces in slightly different colours.
        for (int piece = 0; piece < pieces; ++piece) {
            const Vector3 corner = from + along * (static_cast<float>(piece) / pieces);
            prop.Add(
                "Rough",
                Panel(corner + overlap, up * (1.0f / rows) - overlap, along / static_cast<float>(pieces)),
                VaryColour(colour, static_cast<uint32_t>(row * 57 + piece * 7), /*amount=*/0.14f));
        }
        // The lower edges of the tiles.
        prop.Add("Rough", Panel(from, overlap, along), colour);
    }
}

/// Adds a dormer: a window with walls and a small roof of its own, which stands out of the roof. `position`:
/// middle of the lower edge of the dormer's front.
void AddDormer(Prop& prop, const BuildingPlan& plan, Vector3 position, int picture) {
    Prop dormer;
    const Opening hole{.left = -0.45f, .bottom = 0.35f, .width = 0.90f, .height = 1.15f};
    AddWall(dormer, "Rough", -0.65f, 0.65f, 0, 1.60f, {hole}, plan.trim);
    AddWindow(dormer, hole, picture, plan.trim);

    // The walls on both sides, and the roof.
    for (const float side : {-0.65f, 0.65f}) {
        // Flip the left wall, so that both walls face outwards.
        Surface wall = Panel({side, 0, 0}, {0, 1.6f, 0}, {0, 0, 1.8f});
        dormer.Add("Rough", side > 0 ? wall : wall.Flip(), plan.trim * 0.9f);
    }
    dormer.Add("Rough",
               Extrude({{-0.85f, 1.55f}, {0, 2.15f}, {0.85f, 1.55f}}, /*back=*/-0.18f, /*front=*/2.2f),
               plan.tiles);

    prop.Add(dormer, Matrix::Compose(position, {}, Vector3::One()));
}

/// Adds a round, lit window. It faces z < 0 if `turn`, its direction in degrees, is 0.
void AddAtticWindow(Prop& prop, Vector3 middle, float turn, Colour frame) {
    Prop window;
    // Lathe() makes discs that lie on the ground. This puts them up, so that they face z < 0.
    const auto upright = Matrix::Compose({}, Quaternion::Euler({-90, 0, 0}), Vector3::One());
    window.AddUnlit(Lathe({{0.36f, 0.03f}, {0, 0.03f}}, /*sides=*/14).Transform(upright),
                    {1.0f, 0.76f, 0.44f, 1});
    window.Add("Rough",
               Lathe({{0.48f, 0}, {0.48f, 0.07f}, {0.35f, 0.07f}, {0.35f, 0.02f}}, /*sides=*/14,
                     /*creaseDegrees=*/40)
                   .Transform(upright),
               frame);

    // Two crossed bars.
    AddBar(window, "Flat", {-0.02f, -0.36f, -0.06f}, {0.02f, 0.36f, -0.03f}, frame);
    AddBar(window, "Flat", {-0.36f, -0.02f, -0.06f}, {0.36f, 0.02f, -0.03f}, frame);

    prop.Add(window, Matrix::Compose(middle, Quaternion::Euler({0, turn, 0}), Vector3::One()));
}

/// Adds the gable, the wall that closes one end of the roof. With a mansard roof, the gable is covered with
/// rows of tiles. `outline` is the result of RoofOutline().
void AddGable(Prop& prop, const BuildingPlan& plan, const std::vector<Vector2>& outline, float x) {
    const bool hasTiles = plan.roof == Roof::Mansard;
    // The back half of the outline mirrors the front half. So follow the front half up to the ridge, and add
    // level strips that reach from there to the same height at the back.
    const size_t ridge = outline.size() / 2;
    for (size_t i = 1; i <= ridge; ++i) {
        const Vector2 lower = outline[i - 1], toUpper = outline[i] - lower;
        const int rows = hasTiles ? static_cast<int>(std::lround(toUpper.y / TileHeight)) : 1;
        for (int row = 0; row < rows; ++row) {
            const Vector2 stripFoot = lower + toUpper * (static_cast<float>(row) / rows),
                          stripTop = lower + toUpper * (static_cast<float>(row + 1) / rows);
            Surface strip;
            for (const Vector2 at : {stripFoot, stripTop}) {
                strip.Add({x, at.y, at.x});
                strip.Add({x, at.y, plan.depth - at.x});
            }
            // The vertices 0 and 1 are at the strip's foot, 2 and 3 at its top.
            strip.AddTriangle(0, 1, 2);
            // The highest strip ends at the ridge, in a single point. There is no second triangle.
            const bool isHighest = i == ridge && row + 1 == rows;
            if (!isHighest) strip.AddTriangle(1, 3, 2);
            const bool isRightEnd = x > 0;  // faces the other way
            if (isRightEnd) strip.Flip();

            // The upper edge of each row of tiles is darker, as if the row above shaded it.
            strip.ComputeNormals().Paint([&](Vector3 p, Vector3) {
                const bool isUpperEdge = p.y > stripFoot.y + 0.1f;
                const float brightness = isUpperEdge ? 0.72f : 1.12f;
                return hasTiles ? Colour{brightness, brightness, brightness, 1} : Colour::White();
            });
            const auto seed = static_cast<uint32_t>(i * 57 + row * 7);
            prop.Add("Rough", std::move(strip),
                     hasTiles ? VaryColour(plan.tiles, seed, /*amount=*/0.14f) : plan.wall * 0.95f);
        }
    }
}

/// Returns the roof as seen from the side: (depth, height) from the front eaves over the ridge to the back
/// eaves. `eaves` is their height.
std::vector<Vector2> RoofOutline(const BuildingPlan& plan, float eaves) {
    const float depth = plan.depth;
    if (plan.roof == Roof::Mansard) {
        return {{-0.25f, eaves},
                {0.85f, eaves + 2.6f},
                {depth / 2, eaves + 3.4f},
                {depth - 0.85f, eaves + 2.6f},
                {depth + 0.25f, eaves}};
    }
    return {{-0.25f, eaves}, {depth / 2, eaves + 2.9f}, {depth + 0.25f, eaves}};
}

/// Adds a row of dormers to the front of the roof. `eaves` is the height of the roof's lower edge.
void AddDormers(Prop& prop, const BuildingPlan& plan, float eaves) {
    // In a wide front, only every second bay has a dormer.
    const int baysPerDormer = plan.bays < 4 ? 1 : 2;
    for (int bay = 0; bay < plan.bays; bay += baysPerDormer) {
        const float x = -plan.width / 2 + plan.width * (bay + 0.5f) / plan.bays;
        const int picture = static_cast<int>((plan.seed + bay * 3) % WindowCount);
        AddDormer(prop, plan, {x, eaves + 0.25f, 0.05f}, picture);
    }
}

/// Adds the roof with its gables, dormers, attic windows and chimney. `top`: height of the walls.
void AddHouseRoof(Prop& prop, const BuildingPlan& plan, float top) {
    const float halfWidth = plan.width / 2 + 0.12f, depth = plan.depth, eaves = top + 0.16f;
    const std::vector<Vector2> outline = RoofOutline(plan, eaves);
    if (plan.roof == Roof::Mansard) AddDormers(prop, plan, eaves);
    for (const float side : {-1.0f, 1.0f}) AddGable(prop, plan, outline, side * (halfWidth - 0.10f));

    // One slope between each two points of the outline, which are (depth, height).
    for (size_t i = 1; i < outline.size(); ++i) {
        const Vector3 from{-halfWidth, outline[i - 1].y, outline[i - 1].x},
            slope = Vector3{-halfWidth, outline[i].y, outline[i].x} - from;
        // Add tiles only to steep slopes at the front. Nobody sees the back of the roof close up, or a flat
        // slope from above.
        const bool isSteepAndInFront = slope.y > slope.z * 0.5f;
        if (isSteepAndInFront)
            AddTiles(prop, from, {2 * halfWidth, 0, 0}, slope, plan.tiles);
        else
            prop.Add("Rough", Panel(from, slope, {2 * halfWidth, 0, 0}), plan.tiles);
    }

    if (plan.showsLeft)
        AddAtticWindow(prop, {-halfWidth + 0.09f, eaves + 1.25f, depth / 2}, /*turn=*/90, plan.trim);
    if (plan.showsRight)
        AddAtticWindow(prop, {halfWidth - 0.09f, eaves + 1.25f, depth / 2}, /*turn=*/-90, plan.trim);

    // Some houses have their chimney on the right, others on the left.
    const float ridge = outline[outline.size() / 2].y;
    AddChimney(prop, (plan.seed % 2 ? 0.3f : -0.28f) * plan.width, ridge - 1.1f, depth * 0.5f);
}

}  // namespace

/// Returns a town house. Its front is at z = 0 and faces z < 0.
Prop Building(const BuildingPlan& plan) {
    Prop house{.name = plan.name};
    const float top = GroundHeight + (plan.floors - 1) * FloorHeight, halfWidth = plan.width / 2;
    AddFront(house, plan);
    AddOtherSides(house, plan, top);
    AddHouseRoof(house, plan, top);
    constexpr float RoofHeight = 3;  // roughly, for the collider
    house.AddBoxCollider({-halfWidth, 0, 0}, {halfWidth, top + RoofHeight, plan.depth});
    return house.BakeOcclusion(/*reach=*/2.2f);
}

}  // namespace content
