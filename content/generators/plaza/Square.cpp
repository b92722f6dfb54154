#include "content/generators/plaza/Square.h"

#include <cmath>
#include <utility>

#include "content/generators/plaza/Backdrop.h"
#include "content/generators/plaza/Boards.h"
#include "content/generators/plaza/Cinema.h"
#include "content/generators/plaza/Furniture.h"
#include "content/generators/plaza/Ground.h"
#include "content/generators/plaza/Plants.h"
#include "content/generators/plaza/SmallProps.h"
#include "content/generators/plaza/Timber.h"

namespace content {

namespace {

/// Height in metres over which nobody can jump.
constexpr float TooHighToJump = 6;
constexpr float BalustradeLength = 4.2f;  // in metres

}  // namespace

Square::Square() {
    AddHouses();
    AddBoards();
    AddStreet();
    AddTrees();
    AddFairyLights();
    AddCafes();
    AddLakeside();
    AddCinema();
    AddStreamedProps();
    AddGround();  // after all props, since they shade the ground
    AddStarts();
    AddPaths();
}

/// Adds a prop to `props`, from which PlaceProp() can place it. Its separate parts, which fade alone when
/// they hide the player, become props of their own.
void Square::AddProp(Prop prop) {
    std::vector<Prop> separateParts = std::exchange(prop.separateParts, {});
    for (Prop& part : separateParts) AddProp(std::move(part));

    const std::string name = prop.name;  // a copy, since the next line moves the prop
    props.emplace(name, std::move(prop));
}

void Square::PlaceProp(const std::string& prop, Vector3 position, float turn, float scale) {
    placements.push_back({prop, position, turn, scale});
}

/// Returns the position and the direction of a person on the seat at `position`. The returned position is
/// that of the person's feet.
PlaceAndTurn Square::PersonOnSeat(Vector3 position, float turn) {
    // Distance in metres from the middle of a seat to the feet of a person who sits there and leans back.
    constexpr float FeetDistance = 0.33f;
    return {position + Quaternion::Euler({0, turn, 0}) * Vector3{0, 0, FeetDistance}, turn};
}

/// Adds the big screen, the sign of the coin shop, and the boards with news and posters.
void Square::AddBoards() {
    AddProp(BigScreenFrame());
    PlaceProp("ShowFrame", BigScreenPlace);  // the prop from BigScreenFrame()
    AddProp(ShopSign());
    AddProp(NewsBoard());
    PlaceProp("ShopSign", SignPlace.position, SignPlace.turn);
    PlaceProp("NewsBoard", NewsPlace.position, NewsPlace.turn);
    AddProp(TheatrePoster());
    PlaceProp("TheatrePoster", TheatrePosterPlace.position, TheatrePosterPlace.turn);
    AddProp(PosterBoard());
    PlaceProp("PosterBoard", PosterBoardPlace.position, PosterBoardPlace.turn);
}

/// Adds the fountain, the steps to the terrace, and the street furniture.
void Square::AddStreet() {
    AddProp(Fountain());
    AddProp(FountainBowls());
    AddProp(Bench());
    AddProp(StreetLamp());
    AddProp(Planter("PlanterLong", 2.4f, 1));
    AddProp(Planter("PlanterSmall", 1.3f, 2));
    AddProp(Stairs("Stairs", 2 * StairsHalfWidth, 5));
    AddProp(Balustrade("Balustrade", BalustradeLength));
    // The two photo frames aren't placed on the town square. Users can hang them up in their own rooms.
    AddProp(PhotoFrame("PhotoFrame", 1));
    AddProp(PhotoFrame("PhotoFrameTriple", 3));

    PlaceProp("Fountain", {0, 0, FountainZ});
    PlaceProp("FountainBowls", {0, 0, FountainZ});
    PlaceProp("Stairs", {0, 0, TerraceFront - 1.6f});

    // Both sides of the town square are furnished alike.
    for (const float side : {-1.0f, 1.0f}) {
        for (const float z : {-5.2f, 11.2f}) PlaceProp("StreetLamp", {8.2f * side, 0, z});

        // Groups of a street lamp, a planter, and a bench on both sides of them.
        for (const float z : {-10.0f, 1.0f, 11.5f}) {
            PlaceProp("StreetLamp", {12.6f * side, 0, z});
            // People on the benches look towards the middle of the town square and have the houses behind
            // them.
            for (const float distance : {2.0f, -2.0f}) {
                const Vector3 place{14.2f * side, 0, z + distance};
                PlaceProp("Bench", place, -90 * side);
                benches.push_back(PersonOnSeat(place, -90 * side));
            }
            PlaceProp("PlanterSmall", {14.4f * side, 0, z}, 90);
        }

        PlaceProp("StreetLamp", {9.6f * side, 0, 20.6f});
        PlaceProp("StreetLamp", {12.6f * side, 0, -21.0f});
        PlaceProp("StreetLamp", {17.6f * side, TerraceHeight, 30.2f});

        // A planter at the head of the steps, and the railing along the terrace's edge.
        PlaceProp("PlanterLong", {6.8f * side, TerraceHeight, 23.2f});
        for (int i = 0; i < 4; ++i)
            PlaceProp("Balustrade", {(StairsHalfWidth + BalustradeLength / 2 + BalustradeLength * i) * side,
                                     TerraceHeight, TerraceFront + 0.1f});
    }
}

void Square::AddTrees() {
    const char* trees[] = {"TreeA", "TreeB", "TreeC"};
    AddProp(Tree("TreeA", 6.6f, 1));
    AddProp(Tree("TreeB", 5.8f, 2));
    AddProp(Tree("TreeC", 7.0f, 3));

    // Vary the kind, the direction and the size, so that the trees in the rows look different.
    int number = 0;
    for (const float side : {-1.0f, 1.0f}) {
        for (const float z : {-15.0f, -5.0f, 7.0f, 16.0f}) {
            PlaceProp(trees[number % 3], {14.5f * side, 0, z}, number * 77.0f, 0.94f + 0.04f * (number % 4));
            ++number;
        }
    }

    // Two trees on the terrace.
    for (const float side : {-1.0f, 1.0f})
        PlaceProp("TreeB", {20.8f * side, TerraceHeight, 29.4f}, 40 * side, 0.9f);
}

/// Adds strings of small lamps across the town square. They hang from masts on top of the street lamps.
void Square::AddFairyLights() {
    const float mastHeight = 4.6f;
    Prop lights = FairyLights("FairyLights",
                              {{-12.6f, mastHeight, -10},
                               {12.6f, mastHeight, 1},
                               {-12.6f, mastHeight, 11.5f},
                               {12.6f, mastHeight, 11.5f}},
                              /*sag=*/0.9f);
    // The masts.
    for (const float z : {-10.0f, 1.0f, 11.5f}) {
        for (const float x : {-12.6f, 12.6f})
            lights.Add(
                "Smooth",
                Rod({{x, StreetLampHeight + 0.3f, z}, {x, mastHeight + 0.05f, z}}, 0.018f, /*sides=*/4),
                {0.16f, 0.17f, 0.18f, 1});
    }
    AddProp(std::move(lights));

    // A second chain of strings. It crosses the first one.
    AddProp(FairyLights("FairyLightsBack",
                        {{12.6f, mastHeight, -10}, {-12.6f, mastHeight, 1}, {-12.6f, mastHeight, -10}},
                        /*sag=*/0.9f));

    PlaceProp("FairyLights", {});
    PlaceProp("FairyLightsBack", {});
}

/// Adds the tables in front of the tea house and the noodle shop.
void Square::AddCafes() {
    AddProp(CafeTable());
    AddProp(CafeChair());
    AddProp(Parasol("ParasolRed", {0.74f, 0.34f, 0.28f, 1}));
    AddProp(Parasol("ParasolGreen", {0.34f, 0.48f, 0.44f, 1}));

    for (int i = 0; i < 3; ++i) {
        // The table in the middle has no parasol.
        const bool hasParasol = i != 1;
        // One table at the tea house in the west, and one at the noodle shop in the east.
        AddTable({-21.2f, 0, -16.0f + 3.4f * i}, 20.0f + 50 * i, hasParasol ? "ParasolGreen" : nullptr);
        AddTable({21.0f, 0, -4.9f + 3.4f * i}, 80.0f + 35 * i, hasParasol ? "ParasolRed" : nullptr);
    }
}

/// Adds a café table with three chairs. `parasol` is the name of its parasol, or null if it has none.
void Square::AddTable(Vector3 position, float turn, const char* parasol) {
    PlaceProp("CafeTable", position, turn);
    for (int i = 0; i < 3; ++i) {
        const float direction = turn + 120 * i;
        const Vector3 fromTable = Quaternion::Euler({0, direction, 0}) * Vector3{0, 0, 0.72f};
        // Chairs are turned around, so that people on them face the table.
        PlaceProp("CafeChair", position + fromTable, direction + 180);
        chairs.push_back(PersonOnSeat(position + fromTable, direction + 180));
    }
    if (parasol) PlaceProp(parasol, position + Vector3{0.05f, 0, 0.62f});  // beside the table
}

/// Adds the railing at the lake, the pavilion with its bridge, and the scenery around the town square.
void Square::AddLakeside() {
    // The railing has a gap in the middle, where a bridge leads to the pavilion.
    const float gapHalfWidth = 1.4f, bridgeLength = 6.4f;
    for (const float side : {-1.0f, 1.0f}) {
        for (int i = 0; i < 3; ++i) {
            PlaceProp("Balustrade", {(gapHalfWidth + BalustradeLength / 2 + BalustradeLength * i) * side, 0,
                                     SouthFront + 0.3f});
            placements.back().guardHeight = TooHighToJump;  // nobody can jump into the lake
        }
    }

    AddProp(Footbridge(bridgeLength));
    for (Prop& part : LakePavilion()) AddProp(std::move(part));
    PlaceProp("Footbridge", {0, 0, SouthFront - bridgeLength / 2});
    const Vector3 pavilion{0, 0, SouthFront - bridgeLength - PavilionHalfWidth};
    PlaceProp("LakePavilion", pavilion);
    PlaceProp("PavilionRoof", pavilion);

    // Make the lantern a separate prop. The camera is often close to it, and should then fade only the
    // lantern, not the whole pavilion.
    Prop lantern = PaperLantern(/*radius=*/0.34f, /*halfHeight=*/0.30f, {1.0f, 0.74f, 0.44f, 1});
    lantern.name = "PavilionLantern";
    lantern.hangs = true;
    AddProp(std::move(lantern));
    PlaceProp("PavilionLantern", pavilion + Vector3{0, 2.65f, 0});

    // Two places on the pavilion's eastern bench.
    for (const float z : {-0.5f, 0.6f})
        benches.push_back(PersonOnSeat(pavilion + Vector3{PavilionHalfWidth - 0.40f, 0, z}, -90));

    AddProp(LakeAndHills());
    PlaceProp("LakeAndHills", {});
    // OpenLake() isn't placed on the town square. Headset users see this lake around them while they sign in.
    AddProp(OpenLake());
}

void Square::AddCinema() {
    // Directions in degrees. A screen that isn't turned faces south, and a chair north. Turn both around, so
    // that the screen faces north, and people look south at it.
    constexpr float ScreenTurn = 180, ChairTurn = 180;
    AddProp(ScreenGate());
    PlaceProp("ScreenGate", CinemaPlace, ScreenTurn);

    AddProp(FoldingChair("FoldingChairRed", {0.72f, 0.30f, 0.24f, 1}));
    AddProp(FoldingChair("FoldingChairBlue", {0.32f, 0.46f, 0.56f, 1}));
    AddProp(FoldingChair("FoldingChairSand", {0.90f, 0.80f, 0.62f, 1}));
    // Neighbouring chairs get different colours.
    const char* chairProps[] = {"FoldingChairRed", "FoldingChairSand", "FoldingChairBlue"};
    for (int row = 0; row < 3; ++row) {
        // Rows have alternately five and six chairs, so that people look between those in front of them.
        const int count = 5 + row % 2;
        for (int i = 0; i < count; ++i) {
            const float across = 0.86f * (static_cast<float>(i) - 0.5f * static_cast<float>(count - 1));
            const Vector3 position = CinemaPlace + Vector3{across, 0, 5.0f + 1.45f * static_cast<float>(row)};
            // The outer chairs are turned a little towards the middle.
            const float turn = ChairTurn + 4 * across;
            PlaceProp(chairProps[(i + 2 * row) % 3], position, turn);
            // Keep people off the chairs, from which they could jump onto the roofs of the market.
            placements.back().guardHeight = TooHighToJump;
            cinemaChairs.push_back(PersonOnSeat(position, turn));
        }
    }

    // Strings of lamps run from the gate to the posts behind the last row.
    AddProp(LanternPost());
    for (const float side : {-1.0f, 1.0f}) {
        // The eastern post is farther out, since people walk past the chairs there.
        const Vector3 post = CinemaPlace + Vector3{side > 0 ? 4.1f : -3.2f, 0, 8.9f},
                      gate = CinemaPlace + Vector3{3.2f * side, 4.7f, 0};
        PlaceProp("LanternPost", post, side > 0 ? 180 : 0);
        const std::string name = side > 0 ? "CinemaLightsRight" : "CinemaLightsLeft";
        AddProp(FairyLights(name, {gate, post + Vector3{0, LanternPostHeight, 0}}, /*sag=*/0.45f));
        PlaceProp(name, {});
    }
}

/// Adds the small props that the client loads only while the user is near.
void Square::AddStreamedProps() {
    // Heights of the tables' tops and of the lake, and distances up to which props are loaded, in metres.
    constexpr float TableHeight = 0.746f, LakeHeight = -3.2f, NearDistance = 16, FarDistance = 32;
    // Props with the lower level are loaded first.
    constexpr int FirstLevel = 0, SecondLevel = 1;

    AddProp(TeaForTwo());
    for (const Placement& placement : placements) {
        if (placement.prop == "CafeTable")
            streamedProps.push_back(
                {{"TeaForTwo", placement.position + Vector3{0, TableHeight, 0}, placement.turn + 25},
                 FirstLevel,
                 NearDistance});
    }

    // Flower pots beside the bridge and the shops' doors.
    for (const uint32_t seed : {1u, 2u, 3u}) AddProp(DoorPots(seed));
    uint32_t number = 0;
    for (const float side : {-1.0f, 1.0f}) {
        // People arrive near the bridge, so the pots there are loaded first.
        streamedProps.push_back(
            {{"DoorPots1", {2.3f * side, 0, SouthFront + 0.9f}, 180}, FirstLevel, NearDistance});
        for (const float z : {-19.5f, -9.6f, 1.4f, 12.6f}) {
            const std::string pots = "DoorPots" + std::to_string(1 + number % 3);
            ++number;
            streamedProps.push_back(
                {{pots, {(SideFront - 0.45f) * side, 0, z}, 90 * side}, SecondLevel, NearDistance});
        }
    }

    AddProp(RowingBoat("RowingBoatRed", {0.72f, 0.27f, 0.22f, 1}));
    AddProp(RowingBoat("RowingBoatBlue", {0.30f, 0.46f, 0.56f, 1}));
    streamedProps.push_back(
        {{"RowingBoatRed", {-8.2f, LakeHeight, SouthFront - 8.4f}, 62}, SecondLevel, FarDistance});
    streamedProps.push_back(
        {{"RowingBoatBlue", {-10.4f, LakeHeight, SouthFront - 10.6f}, 86}, SecondLevel, FarDistance});
    streamedProps.push_back(
        {{"RowingBoatBlue", {8.4f, LakeHeight, SouthFront - 8.8f}, 284}, SecondLevel, FarDistance});
}

/// Adds the paving and its colliders, and the light that the shops cast on it.
void Square::AddGround() {
    // The things that stand on the paving and shade it.
    std::vector<Surface> shadingThings;
    for (const Placement& placement : placements) {
        const bool isOnPaving = placement.prop != "LakeAndHills";
        if (!isOnPaving) continue;
        for (const auto& [material, surface] : props.at(placement.prop).parts) {
            const bool isLampOrSign = material == "Light" || material == "Signs";
            if (!isLampOrSign) shadingThings.push_back(Surface(surface).Transform(placement.ToMatrix()));
        }
    }

    // Place the light of the shops only now, because it doesn't shade the paving.
    AddProp(ShopLight());
    PlaceProp("ShopLight", {});

    for (const Prop& tile : Ground(shadingThings).SplitIntoTiles(/*size=*/8.5f)) {
        ground.push_back(tile.name);
        AddProp(tile);
    }

    // The colliders on which people walk: the town square, and the terrace in the north.
    const auto addFloor = [&](Vector3 low, Vector3 high) {
        floors.push_back({.middle = (low + high) * 0.5f, .size = high - low, .isFloor = true});
    };
    addFloor({-SideFront - 1, -1, SouthFront - 1}, {SideFront + 1, 0, TerraceFront + 1});
    addFloor({-SideFront - 1, -1, TerraceFront}, {SideFront + 1, TerraceHeight, NorthFront + 1});
}

}  // namespace content
