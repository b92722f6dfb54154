#include "content/generators/plaza/Square.h"

#include <cmath>

#include "content/generators/plaza/Building.h"
#include "content/generators/plaza/Furniture.h"
#include "content/generators/plaza/Ground.h"
#include "content/generators/plaza/Plants.h"

namespace content {

namespace {

const Colour LampLight{1.0f, 0.74f, 0.44f, 1};
/// From a seat's middle to the feet of whoever sits there.
constexpr float SeatDistance = 0.40f;

}  // namespace

Square::Square() {
    AddHouses();
    AddStreet();
    AddTrees();
    AddCafes();
    AddBackdrop();
    AddGround();  // after the rest: it takes the shade of all that stands on it
    AddSolids();
    AddWalks();
}

void Square::Keep(Prop prop) {
    const std::string name = prop.name;
    props.emplace(name, std::move(prop));
}

void Square::Put(const std::string& prop, Vector3 position, float turn, float scale) {
    placements.push_back({prop, position, turn, scale});
}

void Square::PutSeat(const std::string& prop, Vector3 position, float turn) {
    Put(prop, position, turn);
    seats.push_back({position + Quaternion::Euler({0, turn, 0}) * Vector3{0, 0, SeatDistance}, turn});
}

void Square::AddHouses() {
    Keep(Building({.name = "HouseOchre", .width = 9.5f, .wall = {0.84f, 0.66f, 0.44f, 1}, .seed = 1}));
    Keep(Building({.name = "HouseCoral",
                   .width = 8.0f,
                   .floors = 4,
                   .bays = 3,
                   .roof = Roof::Mansard,
                   .wall = {0.80f, 0.52f, 0.42f, 1},
                   .wood = {0.24f, 0.30f, 0.40f, 1},
                   .awning = {0.30f, 0.46f, 0.46f, 1},
                   .tiles = {0.34f, 0.37f, 0.43f, 1},
                   .shutters = false,
                   .balcony = true,
                   .seed = 2}));
    Keep(Building({.name = "HouseSage",
                   .width = 10.0f,
                   .bays = 4,
                   .roof = Roof::Gable,
                   .ground = GroundFloor::Flat,
                   .wall = {0.64f, 0.68f, 0.58f, 1},
                   .wood = {0.46f, 0.30f, 0.24f, 1},
                   .seed = 3}));
    Keep(Building({.name = "HouseCream",
                   .width = 9.0f,
                   .floors = 4,
                   .bays = 4,
                   .roof = Roof::Mansard,
                   .wall = {0.88f, 0.81f, 0.68f, 1},
                   .wood = {0.40f, 0.25f, 0.28f, 1},
                   .awning = {0.80f, 0.62f, 0.32f, 1},
                   .tiles = {0.42f, 0.36f, 0.38f, 1},
                   .balcony = true,
                   .seed = 4}));
    Keep(Building({.name = "HouseBlue",
                   .width = 8.5f,
                   .bays = 3,
                   .roof = Roof::Gable,
                   .wall = {0.52f, 0.62f, 0.70f, 1},
                   .wood = {0.78f, 0.74f, 0.66f, 1},
                   .awning = {0.36f, 0.42f, 0.60f, 1},
                   .seed = 5}));
    Keep(TownHall());

    // Side by side along a line; each house's front looks into the square.
    const auto row = [&](Vector3 from, Vector3 along, float turn, const std::vector<const char*>& names) {
        for (const char* name : names) {
            const Surface& wall = props.at(name).parts.at("Plaster");
            float half = 0;
            for (const Vector3& place : wall.positions) half = std::max(half, std::fabs(place.x));
            Put(name, from + along * half, turn);
            from += along * (2 * half);
        }
    };
    row({-25, 0, -25.5f}, {0, 0, 1}, 270,
        {"HouseCream", "HouseSage", "HouseCoral", "HouseOchre", "HouseBlue"});
    row({25, 0, 21.5f}, {0, 0, -1}, 90, {"HouseCoral", "HouseOchre", "HouseCream", "HouseBlue", "HouseSage"});
    const float back = 32;
    Put("TownHall", {0, TerraceHeight, back});
    row({-11.6f, TerraceHeight, back + 1}, {-1, 0, 0}, 0, {"HouseBlue", "HouseCoral"});
    row({11.6f, TerraceHeight, back + 1}, {1, 0, 0}, 0, {"HouseSage", "HouseCoral"});
    row({-25, TerraceHeight, 22.3f}, {0, 0, 1}, 270, {"HouseSage"});
    row({25, TerraceHeight, 32.3f}, {0, 0, -1}, 90, {"HouseOchre"});
    row({16, 0, -27}, {1, 0, 0}, 180, {"HouseOchre"});
    row({-16, 0, -27}, {-1, 0, 0}, 180, {"HouseBlue"});
}

void Square::AddStreet() {
    Keep(Fountain());
    Keep(Bench());
    Keep(StreetLamp());
    Keep(Planter("PlanterLong", 2.4f, 1));
    Keep(Planter("PlanterSmall", 1.3f, 2));
    Keep(Stairs("Stairs", 22, 5));
    Keep(Balustrade("Balustrade", 4));
    Put("Fountain", {0, 0, FountainZ});
    Put("Stairs", {0, 0, 20.4f});
    const auto lamp = [&](Vector3 place) {
        Put("StreetLamp", place);
        lamps.push_back({place + Vector3{0, StreetLampHeight - 0.05f, 0}, LampLight, 9, 9});
    };
    for (const float side : {-1.0f, 1.0f}) {
        for (const float z : {-10.0f, 1.0f, 11.5f}) {
            lamp({12.6f * side, 0, z});
            // One sits with the back to the houses and looks into the square.
            PutSeat("Bench", {14.2f * side, 0, z + 2.0f}, -90 * side);
            PutSeat("Bench", {14.2f * side, 0, z - 2.0f}, -90 * side);
            Put("PlanterSmall", {14.4f * side, 0, z}, 90);
        }
        lamp({12.6f * side, 0, 20.8f});
        lamp({12.6f * side, 0, -21.0f});
        Put("PlanterLong", {9.6f * side, TerraceHeight, 23.2f});
        for (int i = 0; i < 3; ++i) Put("Balustrade", {(13.2f + 4.2f * i) * side, TerraceHeight, 22.1f});
    }
}

void Square::AddTrees() {
    const char* trees[] = {"TreeA", "TreeB", "TreeC"};
    Keep(Tree("TreeA", 6.6f, 1));
    Keep(Tree("TreeB", 5.8f, 2));
    Keep(Tree("TreeC", 7.0f, 3));
    int number = 0;
    for (const float side : {-1.0f, 1.0f}) {
        for (const float z : {-15.0f, -5.0f, 7.0f, 16.0f}) {
            Put(trees[number % 3], {14.5f * side, 0, z}, number * 77.0f, 0.94f + 0.04f * (number % 4));
            ++number;
        }
    }
    // Strings of small lamps from side to side.
    const float high = 4.6f;
    Keep(FairyLights("FairyLights",
                     {{-12.6f, high, -10}, {12.6f, high, 1}, {-12.6f, high, 11.5f}, {12.6f, high, 11.5f}},
                     0.9f));
    Keep(FairyLights("FairyLightsBack", {{12.6f, high, -10}, {-12.6f, high, 1}, {-12.6f, high, -10}}, 0.9f));
    Put("FairyLights", {});
    Put("FairyLightsBack", {});
}

/// Two cafes with tables in front of their houses.
void Square::AddCafes() {
    Keep(CafeTable());
    Keep(CafeChair());
    Keep(Parasol("ParasolRed", {0.74f, 0.34f, 0.28f, 1}));
    Keep(Parasol("ParasolGreen", {0.34f, 0.48f, 0.44f, 1}));
    const auto table = [&](Vector3 place, float turn, const char* parasol) {
        Put("CafeTable", place, turn);
        for (int i = 0; i < 3; ++i) {
            const float angle = turn + 120 * i;
            const Vector3 out = Quaternion::Euler({0, angle, 0}) * Vector3{0, 0, 0.72f};
            PutSeat("CafeChair", place + out, angle + 180);
        }
        if (parasol) Put(parasol, place + Vector3{0.05f, 0, 0.62f});
    };
    for (int i = 0; i < 3; ++i) {
        table({-21.2f, 0, -3.0f + 3.4f * i}, 20.0f + 50 * i, i == 1 ? nullptr : "ParasolGreen");
        table({21.0f, 0, 4.0f + 3.4f * i}, 80.0f + 35 * i, i == 1 ? nullptr : "ParasolRed");
    }
}

void Square::AddBackdrop() {
    for (int i = 0; i < 7; ++i) Put("Balustrade", {-12.6f + 4.2f * i, 0, -26.6f});
    Keep(LakeAndHills());
    Put("LakeAndHills", {});
}

void Square::AddGround() {
    std::vector<Surface> around;
    for (const Placement& placement : placements) {
        if (placement.prop == "LakeAndHills") continue;
        for (const auto& [material, surface] : props.at(placement.prop).parts) {
            around.push_back(Surface(surface).Transform(placement.Place()));
        }
    }
    for (const Prop& tile : Ground(around).Tiles(11)) {
        Put(tile.name, {});
        Keep(tile);
    }
}

}  // namespace content
