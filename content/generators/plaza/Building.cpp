#include "content/generators/plaza/Building.h"

#include <algorithm>
#include <cmath>

#include "content/generators/plaza/Facade.h"
#include "content/generators/shape/Noise.h"

namespace content {

namespace {

constexpr float GroundHeight = 3.9f, FloorHeight = 3.0f;

/// One floor of a wall, with a row of windows. `half` is half the width of the wall, in metres.
struct Storey {
    float half, bottom, top;
    int bays;
    bool doors = false;  // French windows, every second one with a balcony
};

void AddWindows(Prop& prop, const BuildingPlan& plan, const Storey& storey, uint32_t seed) {
    // French windows begin close to the floor.
    const float sill = storey.doors ? 0.22f : 0.85f, height = storey.doors ? 2.2f : 1.60f;
    std::vector<Opening> holes;
    for (int bay = 0; bay < storey.bays; ++bay) {
        const float middle = storey.half * (2 * (bay + 0.5f) / storey.bays - 1);
        holes.push_back({middle - 0.50f, storey.bottom + sill, 1.0f, height});
    }
    AddWall(prop, "Rough", -storey.half, storey.half, storey.bottom, storey.top, holes, plan.wall);

    for (int bay = 0; bay < storey.bays; ++bay) {
        const Opening& hole = holes[bay];
        const uint32_t windowSeed = seed * 131 + bay;
        AddWindow(prop, hole, static_cast<int>(Random(windowSeed) * (WindowCount - 0.01f)), plan.trim);

        // The lintel above the window, and the sill below it.
        prop.Add("Rough",
                 Bar({hole.left - 0.10f, hole.Top(), -0.07f}, {hole.Right() + 0.10f, hole.Top() + 0.12f, 0}),
                 plan.trim);
        prop.Add(
            "Rough",
            Bar({hole.left - 0.08f, hole.bottom - 0.09f, -0.10f}, {hole.Right() + 0.08f, hole.bottom, 0}),
            plan.trim);

        if (storey.doors) {
            if (bay % 2 == 1) AddBalcony(prop, hole, plan.trim);
        } else {
            if (plan.shutters) AddShutters(prop, hole, plan.wood);
            if (Random(windowSeed + 5) < 0.35f) AddFlowerBox(prop, hole, windowSeed);
        }
    }
}

/// Adds the ground floor of a house without a shop.
void AddPlainGroundFloor(Prop& prop, const BuildingPlan& plan) {
    const float half = plan.width / 2;
    // The door is at the left end of the front, and a window in each of the other bays.
    const Opening door{-half + 0.55f, 0.06f, 1.15f, 2.75f};
    std::vector<Opening> holes{door};
    for (int i = 1; i < plan.bays; ++i)
        holes.push_back({-half + plan.width * (i + 0.5f) / plan.bays - 0.55f, 0.95f, 1.10f, 1.85f});
    AddWall(prop, "Rough", -half, half, 0, GroundHeight, holes, plan.wall * 0.92f);

    AddDoor(prop, door, plan.wood);
    // Show the light from the staircase behind the glass of the door.
    prop.AddUnlit(Panel({door.left, 0.06f, WallDepth - 0.01f}, {0, door.height, 0}, {door.width, 0, 0}),
                  {0.86f, 0.62f, 0.36f, 1});
    for (size_t i = 1; i < holes.size(); ++i)
        AddWindow(prop, holes[i], static_cast<int>((plan.seed * 3 + i) % FirstDarkWindow), plan.trim, 2, 2);

    // A low step of stone along the front.
    AddBar(prop, "Rough", {-half, 0, -0.06f}, {half, 0.06f, WallDepth}, {0.60f, 0.57f, 0.54f, 1});
    AddWallLamp(prop, door.Right() + 0.25f, 2.35f);
}

void AddFront(Prop& prop, const BuildingPlan& plan) {
    const float half = plan.width / 2;
    if (plan.trade == Trade::None)
        AddPlainGroundFloor(prop, plan);
    else
        AddShop(prop, plan.width, GroundHeight, {plan.trade, plan.door, plan.wood, plan.awning, plan.seed});

    // A band above the ground floor.
    AddBar(prop, "Rough", {-half - 0.04f, GroundHeight - 0.08f, -0.14f},
           {half + 0.04f, GroundHeight + 0.08f, 0.02f}, plan.trim, 0.02f);

    for (int floor = 1; floor < plan.floors; ++floor) {
        const float bottom = GroundHeight + (floor - 1) * FloorHeight;
        // Only the first upper floor can have balconies.
        const bool hasBalconies = plan.balcony && floor == 1;
        AddWindows(prop, plan, {half, bottom, bottom + FloorHeight, plan.bays, hasBalconies},
                   plan.seed * 57 + floor);
    }
}

/// Adds a side or back wall that no other house hides, with windows, a band above the ground floor, and ivy.
void AddVisibleSide(Prop& prop, const BuildingPlan& plan, float width, uint32_t seed) {
    const float half = width / 2;
    for (int floor = 0; floor < plan.floors; ++floor) {
        const float top = GroundHeight + floor * FloorHeight;
        AddWindows(prop, plan, {half, top - FloorHeight, top, std::max(2, plan.bays - 1)}, seed + floor);

        // The ground floor is higher than the others. The wall below its windows is plain.
        if (floor == 0) {
            AddWall(prop, "Rough", -half, half, 0, top - FloorHeight, {}, plan.wall * 0.92f);
            AddBar(prop, "Rough", {-half, top - 0.08f, -0.10f}, {half, top + 0.08f, 0.02f}, plan.trim, 0.02f);
        }
    }

    // Corner stones, alternately long and short.
    for (const float side : {-1.0f, 1.0f}) {
        const float corner = side * half;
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

    AddIvy(prop, -half + 0.2f, half * 0.35f, 7.5f, seed);
}

/// Adds the side and back walls of a house. Walls that people can see get windows, like the front. Walls that
/// other houses hide are plain.
void AddOtherSides(Prop& prop, const BuildingPlan& plan, float top) {
    const float half = plan.width / 2, deep = plan.depth;
    const auto addSide = [&](bool isVisible, Vector3 middle, float turn, float width, uint32_t seed) {
        Prop face;
        if (isVisible)
            AddVisibleSide(face, plan, width, plan.seed * 91 + seed);
        else
            face.Add("Rough", Panel({-width / 2, 0, 0}, {0, top, 0}, {width, 0, 0}, 2), plan.wall * 0.95f);
        prop.Add(face, Matrix::Compose(middle, Quaternion::Euler({0, turn, 0}), Vector3::One()));
    };
    addSide(plan.left, {-half, 0, deep / 2}, 90, deep, 1);
    addSide(plan.right, {half, 0, deep / 2}, -90, deep, 2);
    addSide(plan.back, {0, 0, deep}, 180, plan.width, 3);

    // The cornice below the roof, on all sides.
    AddBar(prop, "Rough", {-half - 0.14f, top - 0.10f, -0.30f}, {half + 0.14f, top + 0.16f, deep + 0.14f},
           plan.trim, 0.03f);
}

void AddChimney(Prop& prop, float x, float y, float z) {
    // The shaft, its cap, and two pots on top.
    AddBar(prop, "Rough", {x - 0.35f, y, z - 0.28f}, {x + 0.35f, y + 1.5f, z + 0.28f},
           {0.62f, 0.42f, 0.34f, 1});
    AddBar(prop, "Rough", {x - 0.42f, y + 1.5f, z - 0.35f}, {x + 0.42f, y + 1.62f, z + 0.35f},
           {0.70f, 0.66f, 0.62f, 1});
    for (const float dx : {-0.16f, 0.16f})
        prop.Add("Rough", Lathe({{0.09f, 0}, {0.10f, 0.35f}}, 6, 50).Move({x + dx, y + 1.62f, z}),
                 {0.66f, 0.40f, 0.31f, 1});
}

/// Covers a slope of a roof with overlapping rows of tiles. `eaves` is the slope's lower left corner. From
/// there, `along` and `up` lead to the two neighbouring corners.
void AddTiles(Prop& prop, Vector3 eaves, Vector3 along, Vector3 up, Colour colour) {
    const int rows = std::max(3, static_cast<int>(up.Length() / 0.42f)),
              pieces = std::max(2, static_cast<int>(along.Length() / 1.7f));
    // The lower edge of each row stands out by 5 cm, over the row below it.
    const Vector3 out = Unit(Cross(up, along)) * 0.05f;
    for (int row = 0; row < rows; ++row) {
        const Vector3 from = eaves + up * (static_cast<float>(row) / rows);
        for (int piece = 0; piece < pieces; ++piece) {
            const Vector3 corner = from + along * (static_cast<float>(piece) / pieces);
            prop.Add("Rough",
                     Panel(corner + out, up * (1.0f / rows) - out, along / static_cast<float>(pieces)),
                     VaryColour(colour, static_cast<uint32_t>(row * 57 + piece * 7), 0.14f));
        }
        // The lower edges of the tiles.
        prop.Add("Rough", Panel(from, out, along), colour);
    }
}

/// Adds a dormer: a window with walls and a small roof of its own, which stands out of the roof.
void AddDormer(Prop& prop, const BuildingPlan& plan, Vector3 position, int picture) {
    Prop dormer;
    const Opening hole{-0.45f, 0.35f, 0.90f, 1.15f};
    AddWall(dormer, "Rough", -0.65f, 0.65f, 0, 1.60f, {hole}, plan.trim);
    AddWindow(dormer, hole, picture, plan.trim);

    // The walls on both sides, and the roof.
    for (const float side : {-0.65f, 0.65f}) {
        Surface wall = Panel({side, 0, 0}, {0, 1.6f, 0}, {0, 0, 1.8f});
        dormer.Add("Rough", side > 0 ? wall : wall.Flip(), plan.trim * 0.9f);
    }
    dormer.Add("Rough", Extrude({{-0.85f, 1.55f}, {0, 2.15f}, {0.85f, 1.55f}}, -0.18f, 2.2f), plan.tiles);

    prop.Add(dormer, Matrix::Compose(position, {}, Vector3::One()));
}

/// Adds a round window with light behind it.
void AddAtticWindow(Prop& prop, Vector3 middle, float turn, Colour frame) {
    Prop window;
    // Lathe() makes discs that lie on the ground. This puts them up, so that they face z < 0.
    const auto upright = Matrix::Compose({}, Quaternion::Euler({-90, 0, 0}), Vector3::One());
    window.AddUnlit(Lathe({{0.36f, 0.03f}, {0, 0.03f}}, 14).Transform(upright), {1.0f, 0.76f, 0.44f, 1});
    window.Add("Rough",
               Lathe({{0.48f, 0}, {0.48f, 0.07f}, {0.35f, 0.07f}, {0.35f, 0.02f}}, 14, 40).Transform(upright),
               frame);

    // Two crossed bars.
    AddBar(window, "Flat", {-0.02f, -0.36f, -0.06f}, {0.02f, 0.36f, -0.03f}, frame);
    AddBar(window, "Flat", {-0.36f, -0.02f, -0.06f}, {0.36f, 0.02f, -0.03f}, frame);

    prop.Add(window, Matrix::Compose(middle, Quaternion::Euler({0, turn, 0}), Vector3::One()));
}

/// Adds the gable, the wall that closes one end of the roof. With a mansard roof, the gable is covered with
/// rows of tiles. The upper edge of each row is darker, as if the row above shaded it. `outline` is the
/// result of RoofOutline().
void AddGable(Prop& prop, const BuildingPlan& plan, const std::vector<Vector2>& outline, float x) {
    const bool hasTiles = plan.roof == Roof::Mansard;
    // The back half of the outline mirrors the front half. So follow the front half up to the ridge, and add
    // level strips that reach from there to the same height at the back.
    const size_t ridge = outline.size() / 2;
    for (size_t i = 1; i <= ridge; ++i) {
        const Vector2 foot = outline[i - 1], way = outline[i] - foot;
        const int rows = hasTiles ? static_cast<int>(std::lround(way.y / 0.42f)) : 1;
        for (int row = 0; row < rows; ++row) {
            const Vector2 low = foot + way * (static_cast<float>(row) / rows),
                          high = foot + way * (static_cast<float>(row + 1) / rows);
            Surface strip;
            for (const Vector2 at : {low, high}) {
                strip.Add({x, at.y, at.x});
                strip.Add({x, at.y, plan.depth - at.x});
            }
            strip.AddTriangle(0, 1, 2);
            // The highest strip ends at the ridge, in a single point. There is no second triangle.
            const bool isHighest = i == ridge && row + 1 == rows;
            if (!isHighest) strip.AddTriangle(1, 3, 2);
            if (x > 0) strip.Flip();

            strip.ComputeNormals().Paint([&](Vector3 p, Vector3) {
                const float bright = p.y > low.y + 0.1f ? 0.72f : 1.12f;
                return hasTiles ? Colour{bright, bright, bright, 1} : Colour::White();
            });
            const auto seed = static_cast<uint32_t>(i * 57 + row * 7);
            prop.Add("Rough", std::move(strip),
                     hasTiles ? VaryColour(plan.tiles, seed, 0.14f) : plan.wall * 0.95f);
        }
    }
}

/// Returns the roof as seen from the side: (depth, height) from the front eaves over the ridge to the back
/// eaves. `y` is the height of the eaves.
std::vector<Vector2> RoofOutline(const BuildingPlan& plan, float y) {
    const float deep = plan.depth;
    if (plan.roof == Roof::Mansard) {
        return {{-0.25f, y},
                {0.85f, y + 2.6f},
                {deep / 2, y + 3.4f},
                {deep - 0.85f, y + 2.6f},
                {deep + 0.25f, y}};
    }
    return {{-0.25f, y}, {deep / 2, y + 2.9f}, {deep + 0.25f, y}};
}

void AddDormers(Prop& prop, const BuildingPlan& plan, float y) {
    // In a wide front, only every second bay has a dormer.
    const int step = plan.bays < 4 ? 1 : 2;
    for (int bay = 0; bay < plan.bays; bay += step) {
        const float x = -plan.width / 2 + plan.width * (bay + 0.5f) / plan.bays;
        AddDormer(prop, plan, {x, y + 0.25f, 0.05f}, static_cast<int>((plan.seed + bay * 3) % WindowCount));
    }
}

void AddRoof(Prop& prop, const BuildingPlan& plan, float top) {
    const float half = plan.width / 2 + 0.12f, deep = plan.depth, y = top + 0.16f;
    const std::vector<Vector2> outline = RoofOutline(plan, y);
    if (plan.roof == Roof::Mansard) AddDormers(prop, plan, y);
    for (const float side : {-1.0f, 1.0f}) AddGable(prop, plan, outline, side * (half - 0.10f));

    // One slope between each two points of the outline.
    for (size_t i = 1; i < outline.size(); ++i) {
        const Vector3 from{-half, outline[i - 1].y, outline[i - 1].x},
            way = Vector3{-half, outline[i].y, outline[i].x} - from;
        // Add tiles only to steep slopes at the front. Nobody sees the back of the roof close up, or a flat
        // slope from above.
        const bool isSteepAndInFront = way.y > way.z * 0.5f;
        if (isSteepAndInFront)
            AddTiles(prop, from, {2 * half, 0, 0}, way, plan.tiles);
        else
            prop.Add("Rough", Panel(from, way, {2 * half, 0, 0}), plan.tiles);
    }

    if (plan.left) AddAtticWindow(prop, {-half + 0.09f, y + 1.25f, deep / 2}, 90, plan.trim);
    if (plan.right) AddAtticWindow(prop, {half - 0.09f, y + 1.25f, deep / 2}, -90, plan.trim);

    // Some houses have their chimney on the right, others on the left.
    const float ridge = outline[outline.size() / 2].y;
    AddChimney(prop, (plan.seed % 2 ? 0.3f : -0.28f) * plan.width, ridge - 1.1f, deep * 0.5f);
}

}  // namespace

Prop Building(const BuildingPlan& plan) {
    Prop house{plan.name, {}};
    const float top = GroundHeight + (plan.floors - 1) * FloorHeight, half = plan.width / 2;
    AddFront(house, plan);
    AddOtherSides(house, plan, top);
    AddRoof(house, plan, top);
    house.AddBoxCollider({-half, 0, 0}, {half, top + 3, plan.depth});
    return house.BakeOcclusion(2.2f);
}

}  // namespace content
