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
    AddFurniture();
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

void Square::AddFurniture() {
    Keep(Fountain());
    Keep(Bench());
    Keep(StreetLamp());
    Keep(CafeTable());
    Keep(CafeChair());
    Keep(Parasol("ParasolRed", {0.74f, 0.34f, 0.28f, 1}));
    Keep(Parasol("ParasolGreen", {0.34f, 0.48f, 0.44f, 1}));
    Keep(Planter("PlanterLong", 2.4f, 1));
    Keep(Planter("PlanterSmall", 1.3f, 2));
    Keep(Tree("TreeA", 6.6f, 1));
    Keep(Tree("TreeB", 5.8f, 2));
    Keep(Tree("TreeC", 7.0f, 3));
    Keep(Stairs("Stairs", 22, 5));
    Keep(Balustrade("Balustrade", 4));

    Put("Fountain", {0, 0, Fountain_z});
    const auto lamp = [&](Vector3 place) {
        Put("StreetLamp", place);
        lamps.push_back({place + Vector3{0, StreetLampHeight - 0.05f, 0}, LampLight, 9, 9});
    };
    const char* trees[] = {"TreeA", "TreeB", "TreeC"};
    int number = 0;
    for (const float side : {-1.0f, 1.0f}) {
        for (const float z : {-15.0f, -5.0f, 7.0f, 16.0f}) {
            Put(trees[number % 3], {14.5f * side, 0, z}, number * 77.0f, 0.94f + 0.04f * (number % 4));
            ++number;
        }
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
    Put("Stairs", {0, 0, 20.4f});

    // Two cafes with tables in front of their houses.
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

    const float high = 4.6f;
    Keep(FairyLights("FairyLights",
                     {{-12.6f, high, -10}, {12.6f, high, 1}, {-12.6f, high, 11.5f}, {12.6f, high, 11.5f}},
                     0.9f));
    Keep(FairyLights("FairyLightsBack", {{12.6f, high, -10}, {-12.6f, high, 1}, {-12.6f, high, -10}}, 0.9f));
    Put("FairyLights", {});
    Put("FairyLightsBack", {});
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

void Square::AddSolids() {
    const auto box = [&](Vector3 low, Vector3 high, bool ground) {
        solids.push_back({(low + high) * 0.5f, high - low, {}, ground});
    };
    box({-60, -1, -27}, {60, 0, 60}, true);
    box({-34, 0, 22}, {34, TerraceHeight, 36}, true);
    // Feet glide up the steps on a slope.
    const float run = 1.7f, slope = std::atan2(TerraceHeight, run);
    const float length = std::hypot(TerraceHeight, run);
    const Vector3 middle{0, TerraceHeight / 2, 20.4f + run / 2};
    const Quaternion turned = Quaternion::Euler({-slope * engine::RadiansToDegrees, 0, 0});
    solids.push_back({middle - turned * Vector3{0, 0.1f, 0},
                      {22, 0.2f, length},
                      {-slope * engine::RadiansToDegrees, 0, 0},
                      true});
    box({-35, 0, -27}, {-25, 12, 32}, false);
    box({25, 0, -27}, {35, 12, 32}, false);
    box({-34, 0, 32}, {34, 12, 42}, false);
    for (const float side : {-1.0f, 1.0f}) {
        box({side > 0 ? 16.0f : -26.0f, 0, -35}, {side > 0 ? 26.0f : -16.0f, 12, -27}, false);
        box({side > 0 ? 11.0f : -25.0f, TerraceHeight, 21.9f},
            {side > 0 ? 25.0f : -11.0f, TerraceHeight + 1.1f, 22.3f}, false);
    }
    box({-15, 0, -26.8f}, {15, 1.1f, -26.4f}, false);
    for (const Placement& placement : placements) {
        const Vector3 at = placement.position;
        const auto around = [&](float half, float high) {
            box(at - Vector3{half, 0, half}, at + Vector3{half, high, half}, false);
        };
        if (placement.prop == "Fountain") around(2.4f, 2.5f);
        if (placement.prop.starts_with("Tree")) around(0.25f, 3);
        if (placement.prop == "StreetLamp") around(0.15f, 3);
        if (placement.prop == "CafeTable") around(0.36f, 0.75f);
        if (placement.prop == "PlanterSmall")
            box(at - Vector3{0.45f, 0, 0.65f}, at + Vector3{0.45f, 0.9f, 0.65f}, false);
        if (placement.prop == "PlanterLong")
            box(at - Vector3{1.2f, 0, 0.45f}, at + Vector3{1.2f, 0.9f, 0.45f}, false);
        if (placement.prop == "Bench")
            box(at - Vector3{0.30f, 0, 0.92f}, at + Vector3{0.30f, 0.46f, 0.92f}, false);
    }
}

void Square::AddWalks() {
    for (int i = 0; i < 12; ++i) {
        // Three loose rows near the railing, looking at the fountain.
        const float x = -6.6f + 4.4f * (i % 4) + 1.1f * (i / 4), z = -17.5f + 2.6f * (i / 4);
        starts.push_back({{x, 0, z}, std::round(std::atan2(-x, Fountain_z - z) * engine::RadiansToDegrees)});
    }
    const auto place = [&](float x, float y, float z) {
        walks.places.push_back({x, y, z});
        return static_cast<int>(walks.places.size()) - 1;
    };
    const auto join = [&](int from, int to) { walks.joined.emplace_back(from, to); };
    // A ring around the fountain.
    std::vector<int> ring;
    for (int i = 0; i < 12; ++i) {
        const float turn = 6.2831853f * i / 12;
        ring.push_back(place(std::sin(turn) * 7.4f, 0, Fountain_z + std::cos(turn) * 7.4f));
        if (i > 0) join(ring[i - 1], ring[i]);
    }
    join(ring[11], ring[0]);
    // Along the houses on both sides, and across at three places between the trees.
    const float rows[] = {-22.5f, -12.2f, -1.5f, 9.5f, 18.8f};
    std::vector<int> inner[2], outer[2];
    for (int side = 0; side < 2; ++side) {
        const float sign = side ? 1.0f : -1.0f;
        for (int i = 0; i < 5; ++i) {
            inner[side].push_back(place(10.6f * sign, 0, rows[i] + (i == 0 ? 0 : 0.4f)));
            outer[side].push_back(place(18.0f * sign, 0, rows[i]));
            if (i > 0) join(inner[side][i - 1], inner[side][i]);
            if (i > 0) join(outer[side][i - 1], outer[side][i]);
            if (i == 0 || i == 2 || i == 4) join(inner[side][i], outer[side][i]);
        }
    }
    join(inner[0][0], inner[1][0]);
    join(ring[9], inner[0][2]);
    join(ring[3], inner[1][2]);
    const int south = place(0, 0, -12);
    join(south, ring[6]);
    join(south, inner[0][0]);
    join(south, inner[1][0]);
    // Up the steps and along the terrace.
    const int foot = place(0, 0, 19.4f), head = place(0, TerraceHeight, 23.2f),
              hall = place(0, TerraceHeight, 29);
    join(ring[0], foot);
    join(foot, inner[0][4]);
    join(foot, inner[1][4]);
    join(foot, head);
    join(head, hall);
    for (const float side : {-1.0f, 1.0f}) {
        const int corner = place(7.5f * side, TerraceHeight, 26), end = place(18 * side, TerraceHeight, 27);
        join(head, corner);
        join(hall, corner);
        join(corner, end);
    }
}

}  // namespace content
