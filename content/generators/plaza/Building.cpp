#include "content/generators/plaza/Building.h"

#include <algorithm>
#include <cmath>

#include "content/generators/plaza/Facade.h"
#include "content/generators/shape/Noise.h"

namespace content {

namespace {

constexpr float GroundHeight = 3.6f, FloorHeight = 3.0f;

/// The ground floor: a door and wide panes, all in a frame of painted wood.
void AddGroundFloor(Prop& prop, const BuildingPlan& plan) {
    const float half = plan.width / 2, top = GroundHeight - 0.45f;
    const Opening door{-half + 0.55f, 0.06f, 1.15f, 2.55f};
    std::vector<Opening> holes{door};
    if (plan.ground == GroundFloor::Flat) {
        for (int i = 1; i < plan.bays; ++i)
            holes.push_back({-half + plan.width * (i + 0.5f) / plan.bays - 0.55f, 0.95f, 1.10f, 1.75f});
    } else {
        const float first = door.left + door.width + 0.35f, wide = (half - 0.45f - first - 0.30f) / 2;
        for (int i = 0; i < 2; ++i) holes.push_back({first + i * (wide + 0.30f), 0.50f, wide, 2.15f});
    }
    const bool shop = plan.ground != GroundFloor::Flat;
    const Colour front = shop ? plan.wood : plan.wall * 0.92f;
    AddWall(prop, shop ? "Painted" : "Plaster", -half, half, 0, GroundHeight, holes, front);
    AddDoor(prop, door, shop ? plan.wood * 0.8f : plan.wood);
    for (size_t i = 1; i < holes.size(); ++i) {
        const Opening& hole = holes[i];
        AddWindow(prop, hole,
                  shop ? ShopWindow + static_cast<int>((i + plan.seed) % 2)
                       : static_cast<int>((plan.seed * 3 + i) % DarkWindow),
                  shop ? plan.wood * 1.2f : plan.trim, shop ? 3 : 2, shop ? 1 : 2);
        if (shop)
            AddBar(prop, "Painted", {hole.left - 0.05f, hole.bottom - 0.10f, -0.07f},
                   {hole.left + hole.width + 0.05f, hole.bottom, 0.02f}, plan.wood * 1.25f);
    }
    AddBar(prop, "Stone", {-half, 0, -0.06f}, {half, 0.06f, 0}, {0.60f, 0.57f, 0.54f, 1});
    if (shop) {
        // The name board, with a row of small lamps instead of a name.
        AddBar(prop, "Painted", {-half + 0.15f, top - 0.12f, -0.10f}, {half - 0.15f, top + 0.34f, 0},
               plan.wood * 0.85f, 0.02f);
        AddAwning(prop, holes[1].left - 0.1f, half - 0.35f, top - 0.14f, plan.awning);
        for (int i = 0; i < 5; ++i) {
            const float x = Lerp(-half + 0.9f, half - 0.9f, i / 4.0f);
            prop.Add("Glow", Slab({x - 0.16f, top + 0.07f, -0.13f}, {x + 0.16f, top + 0.15f, -0.10f}, 0.01f),
                     {1.0f, 0.90f, 0.74f, 1});
        }
    }
    AddWallLamp(prop, door.left + door.width + 0.17f, 2.35f);
    AddBar(prop, "Stone", {-half - 0.04f, GroundHeight - 0.08f, -0.14f},
           {half + 0.04f, GroundHeight + 0.08f, 0.02f}, plan.trim, 0.02f);
}

void AddUpperFloors(Prop& prop, const BuildingPlan& plan) {
    const float half = plan.width / 2, pitch = plan.width / plan.bays;
    for (int floor = 1; floor < plan.floors; ++floor) {
        const float bottom = GroundHeight + (floor - 1) * FloorHeight;
        const bool doors = plan.balcony && floor == 1;
        std::vector<Opening> holes;
        for (int bay = 0; bay < plan.bays; ++bay) {
            const float middle = -half + pitch * (bay + 0.5f);
            holes.push_back({middle - 0.50f, bottom + (doors ? 0.22f : 0.85f), 1.0f, doors ? 2.2f : 1.60f});
        }
        AddWall(prop, "Plaster", -half, half, bottom, bottom + FloorHeight, holes, plan.wall);
        for (int bay = 0; bay < plan.bays; ++bay) {
            const Opening& hole = holes[bay];
            const uint32_t seed = plan.seed * 131 + floor * 17 + bay;
            AddWindow(prop, hole, static_cast<int>(Random(seed) * (WindowCount - 0.01f)), plan.trim);
            AddBar(prop, "Stone", {hole.left - 0.10f, hole.bottom + hole.height, -0.07f},
                   {hole.left + hole.width + 0.10f, hole.bottom + hole.height + 0.12f, 0.02f}, plan.trim);
            AddBar(prop, "Stone", {hole.left - 0.08f, hole.bottom - 0.09f, -0.10f},
                   {hole.left + hole.width + 0.08f, hole.bottom, 0.02f}, plan.trim);
            if (plan.shutters && !doors) AddShutters(prop, hole, plan.wood);
            if (doors && bay % 2 == 1)
                AddBalcony(prop, hole, plan.trim);
            else if (Random(seed + 5) < 0.35f && !doors)
                AddFlowerBox(prop, hole, seed);
        }
    }
}

/// The sides and the back, which nobody comes near.
void AddShell(Prop& prop, const BuildingPlan& plan, float top) {
    const float half = plan.width / 2, deep = plan.depth;
    const auto wall = [&](Vector3 corner, Vector3 up, Vector3 along) {
        prop.Add("Plaster", Panel(corner, up, along, 4, 3), plan.wall * 0.95f);
    };
    wall({half, 0, 0}, {0, top, 0}, {0, 0, deep});
    wall({-half, 0, deep}, {0, top, 0}, {0, 0, -deep});
    wall({half, 0, deep}, {0, top, 0}, {-2 * half, 0, 0});
    AddBar(prop, "Stone", {-half - 0.14f, top - 0.10f, -0.30f}, {half + 0.14f, top + 0.16f, deep + 0.14f},
           plan.trim, 0.03f);
}

void AddChimney(Prop& prop, float x, float y, float z) {
    AddBar(prop, "Plaster", {x - 0.35f, y, z - 0.28f}, {x + 0.35f, y + 1.5f, z + 0.28f},
           {0.62f, 0.42f, 0.34f, 1}, 0.02f);
    AddBar(prop, "Stone", {x - 0.42f, y + 1.5f, z - 0.35f}, {x + 0.42f, y + 1.62f, z + 0.35f},
           {0.70f, 0.66f, 0.62f, 1});
    for (const float dx : {-0.16f, 0.16f})
        prop.Add("Plaster",
                 Lathe({{0.09f, 0}, {0.10f, 0.35f}, {0.06f, 0.35f}, {0.06f, 0.1f}, {0, 0.1f}}, 8, 50)
                     .Move({x + dx, y + 1.62f, z}),
                 {0.66f, 0.40f, 0.31f, 1});
}

/// A slope of tiles in rows that lie one over the other.
void AddTiles(Prop& prop, Vector3 eaves, Vector3 along, Vector3 up, Colour colour) {
    const int rows = std::max(3, static_cast<int>(up.Length() / 0.42f)),
              pieces = std::max(2, static_cast<int>(along.Length() / 1.1f));
    const Vector3 out = Unit(Cross(up, along)) * 0.05f;
    for (int row = 0; row < rows; ++row) {
        const Vector3 from = eaves + up * (static_cast<float>(row) / rows);
        for (int piece = 0; piece < pieces; ++piece) {
            const Vector3 corner = from + along * (static_cast<float>(piece) / pieces);
            Surface tiles = Panel(corner + out, up * (1.0f / rows) - out, along / static_cast<float>(pieces));
            tiles.Append(Panel(corner, out, along / static_cast<float>(pieces)));
            prop.Add("Tiles", tiles, Vary(colour, static_cast<uint32_t>(row * 57 + piece * 7), 0.14f));
        }
    }
}

void AddDormer(Prop& prop, const BuildingPlan& plan, Vector3 place, int picture) {
    Prop dormer;
    const Opening hole{-0.45f, 0.35f, 0.90f, 1.15f};
    AddWall(dormer, "Plaster", -0.65f, 0.65f, 0, 1.60f, {hole}, plan.trim);
    AddWindow(dormer, hole, picture, plan.trim);
    for (const float side : {-0.65f, 0.65f}) {
        Surface cheek = Panel({side, 0, 0}, {0, 1.6f, 0}, {0, 0, 1.8f});
        dormer.Add("Plaster", side > 0 ? cheek : cheek.Flip(), plan.trim * 0.9f);
    }
    dormer.Add("Tiles", Plate({{-0.85f, 1.55f}, {0, 2.15f}, {0.85f, 1.55f}}, 2.2f, -0.18f), plan.tiles);
    prop.Add(dormer, Matrix::Place(place, {}, Vector3::One()));
}

void AddRoof(Prop& prop, const BuildingPlan& plan, float top) {
    const float half = plan.width / 2 + 0.12f, deep = plan.depth, y = top + 0.16f;
    // Seen from the side: (depth, height) from the front eaves over the ridge to the back.
    std::vector<Vector2> outline{{-0.25f, y}, {deep / 2, y + 2.9f}, {deep + 0.25f, y}};
    if (plan.roof == Roof::Mansard) {
        outline = {{-0.25f, y},
                   {0.85f, y + 2.6f},
                   {deep / 2, y + 3.4f},
                   {deep - 0.85f, y + 2.6f},
                   {deep + 0.25f, y}};
        for (int bay = 0; bay < plan.bays; bay += plan.bays < 4 ? 1 : 2) {
            const float x = -plan.width / 2 + plan.width * (bay + 0.5f) / plan.bays;
            AddDormer(prop, plan, {x, y + 0.25f, 0.05f},
                      static_cast<int>((plan.seed + bay * 3) % WindowCount));
        }
    }
    Surface gables[2];
    for (size_t i = 0; i < outline.size(); ++i) {
        for (Surface& gable : gables)
            gable.Add({(half - 0.10f) * (&gable == gables ? -1.0f : 1.0f), outline[i].y, outline[i].x});
        if (i == 0) continue;
        const Vector3 from{-half, outline[i - 1].y, outline[i - 1].x},
            way = Vector3{-half, outline[i].y, outline[i].x} - from;
        // The back is never seen from near.
        if (way.y > 0)
            AddTiles(prop, from, {2 * half, 0, 0}, way, plan.tiles);
        else
            prop.Add("Tiles", Panel(from, way, {2 * half, 0, 0}), plan.tiles);
        if (i > 1) {
            const auto corner = static_cast<uint32_t>(i);
            gables[0].AddTriangle(0, corner, corner - 1);
            gables[1].AddTriangle(0, corner - 1, corner);
        }
    }
    for (Surface& gable : gables)
        prop.Add("Plaster", gable.Smooth().Paint(Colour::White()), plan.wall * 0.95f);
    AddChimney(prop, (plan.seed % 2 ? 0.3f : -0.28f) * plan.width, outline[outline.size() / 2].y - 1.1f,
               deep * 0.5f);
}

}  // namespace

Prop Building(const BuildingPlan& plan) {
    Prop house{plan.name, {}};
    const float top = GroundHeight + (plan.floors - 1) * FloorHeight;
    AddGroundFloor(house, plan);
    AddUpperFloors(house, plan);
    AddShell(house, plan, top);
    AddRoof(house, plan, top);
    return house.Shade(2.2f);
}

}  // namespace content
