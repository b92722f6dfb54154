#include "content/generators/plaza/Square.h"

#include <cmath>
#include <utility>

#include "content/generators/plaza/Backdrop.h"
#include "content/generators/plaza/Boards.h"
#include "content/generators/plaza/Cinema.h"
#include "content/generators/plaza/Furniture.h"
#include "content/generators/plaza/Ground.h"
#include "content/generators/plaza/Pieces.h"
#include "content/generators/plaza/Plants.h"
#include "content/generators/plaza/Timber.h"

namespace content {

namespace {

/// Higher than anybody jumps.
constexpr float Unjumped = 6;

}  // namespace

Square::Square() {
    AddHouses();
    AddStreet();
    AddTrees();
    AddCafes();
    AddLakeside();
    AddCinema();
    AddPieces();
    AddGround();  // after the rest: it takes the shade of all that stands on it
    AddWalks();
}

void Square::Keep(Prop prop) {
    for (Prop& part : std::exchange(prop.apart, {})) Keep(std::move(part));
    const std::string name = prop.name;
    props.emplace(name, std::move(prop));
}

void Square::Put(const std::string& prop, Vector3 position, float turn, float scale) {
    placements.push_back({prop, position, turn, scale});
}

StandPlace Square::Seat(Vector3 position, float turn) {
    // From a seat's middle to the feet of whoever sits there, with the back near the rest.
    constexpr float Away = 0.33f;
    return {position + Quaternion::Euler({0, turn, 0}) * Vector3{0, 0, Away}, turn};
}

void Square::AddStreet() {
    Keep(Fountain());
    Keep(FountainBowls());
    Keep(Bench());
    Keep(StreetLamp());
    Keep(Planter("PlanterLong", 2.4f, 1));
    Keep(Planter("PlanterSmall", 1.3f, 2));
    Keep(Stairs("Stairs", 2 * StairsHalf, 5));
    Keep(Balustrade("Balustrade", 4.2f));
    // For people's own rooms.
    Keep(PhotoFrame("PhotoFrame", 1));
    Keep(PhotoFrame("PhotoFrameTriple", 3));
    Keep(ShowFrame());
    Put("ShowFrame", ShowPlace);
    Keep(ShopSign());
    Keep(NewsBoard());
    Put("ShopSign", SignPlace.position, SignPlace.turn);
    Put("NewsBoard", NewsPlace.position, NewsPlace.turn);
    Keep(TheatrePoster());
    Put("TheatrePoster", PosterPlace.position, PosterPlace.turn);
    Keep(PosterBoard());
    Put("PosterBoard", PostersPlace.position, PostersPlace.turn);
    Put("Fountain", {0, 0, FountainZ});
    Put("FountainBowls", {0, 0, FountainZ});
    Put("Stairs", {0, 0, TerraceFront - 1.6f});
    for (const float side : {-1.0f, 1.0f}) {
        for (const float z : {-5.2f, 11.2f}) Put("StreetLamp", {8.2f * side, 0, z});
        for (const float z : {-10.0f, 1.0f, 11.5f}) {
            Put("StreetLamp", {12.6f * side, 0, z});
            // One sits with the back to the houses and looks into the square.
            for (const float away : {2.0f, -2.0f}) {
                const Vector3 place{14.2f * side, 0, z + away};
                Put("Bench", place, -90 * side);
                benches.push_back(Seat(place, -90 * side));
            }
            Put("PlanterSmall", {14.4f * side, 0, z}, 90);
        }
        Put("StreetLamp", {9.6f * side, 0, 20.6f});
        Put("StreetLamp", {12.6f * side, 0, -21.0f});
        Put("StreetLamp", {17.6f * side, TerraceHeight, 30.2f});
        Put("PlanterLong", {6.8f * side, TerraceHeight, 23.2f});
        for (int i = 0; i < 4; ++i)
            Put("Balustrade", {(StairsHalf + 2.1f + 4.2f * i) * side, TerraceHeight, TerraceFront + 0.1f});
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
    for (const float side : {-1.0f, 1.0f})
        Put("TreeB", {20.8f * side, TerraceHeight, 29.4f}, 40 * side, 0.9f);
    // Strings of small lamps from side to side, on masts that stand on the street lamps.
    const float high = 4.6f;
    Prop lights = FairyLights(
        "FairyLights", {{-12.6f, high, -10}, {12.6f, high, 1}, {-12.6f, high, 11.5f}, {12.6f, high, 11.5f}},
        0.9f);
    for (const float z : {-10.0f, 1.0f, 11.5f}) {
        for (const float x : {-12.6f, 12.6f})
            lights.Add("Smooth", Rod({{x, StreetLampHeight + 0.3f, z}, {x, high + 0.05f, z}}, 0.018f, 4),
                       {0.16f, 0.17f, 0.18f, 1});
    }
    Keep(std::move(lights));
    Keep(FairyLights("FairyLightsBack", {{12.6f, high, -10}, {-12.6f, high, 1}, {-12.6f, high, -10}}, 0.9f));
    Put("FairyLights", {});
    Put("FairyLightsBack", {});
}

/// Tables in front of the tea house and the noodle shop.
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
            Put("CafeChair", place + out, angle + 180);
            chairs.push_back(Seat(place + out, angle + 180));
        }
        if (parasol) Put(parasol, place + Vector3{0.05f, 0, 0.62f});
    };
    for (int i = 0; i < 3; ++i) {
        table({-21.2f, 0, -16.0f + 3.4f * i}, 20.0f + 50 * i, i == 1 ? nullptr : "ParasolGreen");
        table({21.0f, 0, -4.9f + 3.4f * i}, 80.0f + 35 * i, i == 1 ? nullptr : "ParasolRed");
    }
}

void Square::AddLakeside() {
    // A railing with a gap in its middle, and from there a bridge to the pavilion.
    const float bridge = 6.4f;
    for (const float side : {-1.0f, 1.0f}) {
        for (int i = 0; i < 3; ++i) {
            Put("Balustrade", {(1.4f + 2.1f + 4.2f * i) * side, 0, SouthFront + 0.3f});
            placements.back().guard = Unjumped;
        }
    }
    Keep(Footbridge(bridge));
    for (Prop& part : LakePavilion()) Keep(std::move(part));
    Put("Footbridge", {0, 0, SouthFront - bridge / 2});
    const Vector3 pavilion{0, 0, SouthFront - bridge - PavilionHalf};
    Put("LakePavilion", pavilion);
    Put("PavilionRoof", pavilion);
    // Its own thing, since the camera often stands where it hangs.
    Prop lantern = PaperLantern(0.34f, 0.30f, {1.0f, 0.74f, 0.44f, 1});
    lantern.name = "PavilionLantern";
    lantern.hangs = true;
    Keep(std::move(lantern));
    Put("PavilionLantern", pavilion + Vector3{0, 2.65f, 0});
    for (const float z : {-0.5f, 0.6f})
        benches.push_back(Seat(pavilion + Vector3{PavilionHalf - 0.40f, 0, z}, -90));
    Keep(LakeAndHills());
    Put("LakeAndHills", {});
    // Not on the square: one signs in there with a headset on.
    Keep(OpenLake());
}

void Square::AddCinema() {
    constexpr float Screen = 180, Watching = 180;
    Keep(ScreenGate());
    Put("ScreenGate", CinemaPlace, Screen);
    Keep(FoldingChair("FoldingChairRed", {0.72f, 0.30f, 0.24f, 1}));
    Keep(FoldingChair("FoldingChairBlue", {0.32f, 0.46f, 0.56f, 1}));
    Keep(FoldingChair("FoldingChairSand", {0.90f, 0.80f, 0.62f, 1}));
    const char* chairs[] = {"FoldingChairRed", "FoldingChairSand", "FoldingChairBlue"};
    for (int row = 0; row < 3; ++row) {
        // Those behind look between those in front.
        const int count = 5 + row % 2;
        for (int i = 0; i < count; ++i) {
            const float across = 0.86f * (static_cast<float>(i) - 0.5f * static_cast<float>(count - 1));
            const Vector3 place = CinemaPlace + Vector3{across, 0, 5.0f + 1.45f * static_cast<float>(row)};
            // The outer ones are turned a little inwards.
            const float turn = Watching + 4 * across;
            Put(chairs[(i + 2 * row) % 3], place, turn);
            // From there one would reach the market's roofs.
            placements.back().guard = Unjumped;
            cinemaChairs.push_back(Seat(place, turn));
        }
    }
    // Lamps hang from the gate to the posts behind the last row.
    Keep(LanternPost());
    for (const float side : {-1.0f, 1.0f}) {
        // People pass on the right.
        const Vector3 post = CinemaPlace + Vector3{side > 0 ? 4.1f : -3.2f, 0, 8.9f},
                      gate = CinemaPlace + Vector3{3.2f * side, 4.7f, 0};
        Put("LanternPost", post, side > 0 ? 180 : 0);
        const std::string name = side > 0 ? "CinemaLightsRight" : "CinemaLightsLeft";
        Keep(FairyLights(name, {gate, post + Vector3{0, LanternPostHeight, 0}}, 0.45f));
        Put(name, {});
    }
}

void Square::AddPieces() {
    constexpr float Table = 0.746f, Lake = -3.2f, Near = 16, Far = 32;
    Keep(TeaForTwo());
    for (const Placement& placement : placements) {
        if (placement.prop == "CafeTable")
            pieces.push_back(
                {{"TeaForTwo", placement.position + Vector3{0, Table, 0}, placement.turn + 25}, 0, Near});
    }
    for (const uint32_t seed : {1u, 2u, 3u}) Keep(DoorPots(seed));
    uint32_t number = 0;
    for (const float side : {-1.0f, 1.0f}) {
        // At the bridge, where people arrive.
        pieces.push_back({{"DoorPots1", {2.3f * side, 0, SouthFront + 0.9f}, 180}, 0, Near});
        for (const float z : {-19.5f, -9.6f, 1.4f, 12.6f}) {
            pieces.push_back({{"DoorPots" + std::to_string(1 + number++ % 3),
                               {(SideFront - 0.45f) * side, 0, z},
                               90 * side},
                              1,
                              Near});
        }
    }
    Keep(RowingBoat("RowingBoatRed", {0.72f, 0.27f, 0.22f, 1}));
    Keep(RowingBoat("RowingBoatBlue", {0.30f, 0.46f, 0.56f, 1}));
    pieces.push_back({{"RowingBoatRed", {-8.2f, Lake, SouthFront - 8.4f}, 62}, 1, Far});
    pieces.push_back({{"RowingBoatBlue", {-10.4f, Lake, SouthFront - 10.6f}, 86}, 1, Far});
    pieces.push_back({{"RowingBoatBlue", {8.4f, Lake, SouthFront - 8.8f}, 284}, 1, Far});
}

void Square::AddGround() {
    std::vector<Surface> around;
    for (const Placement& placement : placements) {
        if (placement.prop == "LakeAndHills") continue;
        for (const auto& [material, surface] : props.at(placement.prop).parts) {
            if (material != "Light" && material != "Signs")
                around.push_back(Surface(surface).Transform(placement.Place()));
        }
    }
    Keep(ShopLight());
    Put("ShopLight", {});
    for (const Prop& tile : Ground(around).Tiles(8.5f)) {
        ground.push_back(tile.name);
        Keep(tile);
    }
    const auto floor = [&](Vector3 low, Vector3 high) {
        floors.push_back({.middle = (low + high) * 0.5f, .size = high - low, .floor = true});
    };
    floor({-SideFront - 1, -1, SouthFront - 1}, {SideFront + 1, 0, TerraceFront + 1});
    floor({-SideFront - 1, -1, TerraceFront}, {SideFront + 1, TerraceHeight, NorthFront + 1});
}

}  // namespace content
