// The houses around the town square, side by side without a gap.

#include "content/generators/plaza/Building.h"
#include "content/generators/plaza/Palette.h"
#include "content/generators/plaza/Square.h"
#include "content/generators/plaza/Timber.h"

namespace content {

namespace {

const BuildingPlan Plans[] = {
    // Houses in the west, from the lake to the terrace.
    {.name = "Books",
     .width = 9,
     .bays = 4,
     .trade = Trade::Books,
     .wall = Sage,
     .wood = {0.24f, 0.42f, 0.40f, 1},
     .tiles = RoofClay,
     .seed = 1},
    {.name = "Lanterns",
     .width = 8.5f,
     .floors = 4,
     .bays = 3,
     .roof = Roof::Mansard,
     .trade = Trade::Lanterns,
     .doorPosition = 1,
     .wall = Coral,
     .wood = {0.62f, 0.22f, 0.17f, 1},
     .tiles = RoofSlate,
     .hasShutters = false,
     .hasBalconies = true,
     .seed = 3},
    {.name = "Bakery",
     .width = 9.5f,
     .bays = 4,
     .trade = Trade::Bread,
     .wall = Ochre,
     .wood = {0.80f, 0.66f, 0.48f, 1},
     .awning = {0.78f, 0.52f, 0.28f, 1},
     .tiles = RoofClay,
     .seed = 4},
    {.name = "Flowers",
     .width = 11,
     .floors = 4,
     .bays = 5,
     .roof = Roof::Mansard,
     .trade = Trade::Flowers,
     .doorPosition = 0,
     .wall = ChalkWall,
     .wood = {0.40f, 0.56f, 0.44f, 1},
     .awning = {0.36f, 0.52f, 0.40f, 1},
     .tiles = Umber,
     .hasBalconies = true,
     .seed = 5},
    // Houses in the east, from the terrace to the lake.
    {.name = "Records",
     .width = 9,
     .floors = 4,
     .bays = 3,
     .roof = Roof::Mansard,
     .trade = Trade::Records,
     .doorPosition = 1,
     .wall = Blue,
     .wood = {0.34f, 0.36f, 0.50f, 1},
     .tiles = RoofSlate,
     .hasShutters = false,
     .hasBalconies = true,
     .seed = 6},
    {.name = "Tailor",
     .width = 9,
     .bays = 4,
     .trade = Trade::Tailor,
     .wall = Cream,
     .wood = {0.34f, 0.48f, 0.60f, 1},
     .tiles = RoofClay,
     .seed = 7},
    {.name = "Noodles",
     .width = 11,
     .floors = 4,
     .bays = 5,
     .roof = Roof::Mansard,
     .trade = Trade::Noodles,
     .doorPosition = 0,
     .wall = RoseWall,
     .wood = {0.66f, 0.26f, 0.19f, 1},
     .awning = {0.70f, 0.28f, 0.22f, 1},
     .tiles = Umber,
     .hasBalconies = true,
     .seed = 8},
    {.name = "Stationer",
     .width = 9,
     .bays = 3,
     .trade = Trade::Paper,
     .doorPosition = 1,
     .wall = Ochre,
     .wood = {0.74f, 0.69f, 0.58f, 1},
     .tiles = RoofClay,
     .seed = 9},
    {.name = "Clockmaker",
     .width = 11,
     .floors = 4,
     .bays = 4,
     .roof = Roof::Mansard,
     .trade = Trade::Clocks,
     .wall = Sage,
     .wood = {0.30f, 0.38f, 0.54f, 1},
     .tiles = RoofSlate,
     .hasBalconies = true,
     .seed = 10},
    // Two houses at the water. The back and one side of each face the water.
    {.name = "Inn",
     .width = 11,
     .depth = 7.5f,
     .bays = 4,
     .trade = Trade::Inn,
     .doorPosition = 0,
     .wall = RoseWall,
     .wood = {0.52f, 0.36f, 0.28f, 1},
     .tiles = RoofClay,
     .showsLeft = true,
     .showsBack = true,
     .seed = 11},
    {.name = "CoffeeHouse",
     .width = 11,
     .depth = 7.5f,
     .bays = 4,
     .trade = Trade::Coffee,
     .doorPosition = 0,
     .wall = Blue,
     .wood = {0.46f, 0.35f, 0.29f, 1},
     .awning = {0.46f, 0.34f, 0.28f, 1},
     .tiles = Umber,
     .showsRight = true,
     .showsBack = true,
     .seed = 12},
    // Houses on the terrace.
    {.name = "Post",
     .width = 7.2f,
     .bays = 3,
     .trade = Trade::Post,
     .wall = Ochre,
     .wood = {0.27f, 0.48f, 0.37f, 1},
     .tiles = RoofClay,
     .seed = 13},
    {.name = "FlatCoral",
     .width = 6.8f,
     .floors = 4,
     .bays = 3,
     .roof = Roof::Mansard,
     .wall = Coral,
     .wood = {0.24f, 0.30f, 0.40f, 1},
     .tiles = RoofSlate,
     .hasBalconies = true,
     .seed = 14},
    {.name = "FlatBlue",
     .width = 7.2f,
     .bays = 3,
     .wall = Blue,
     .wood = {0.78f, 0.74f, 0.66f, 1},
     .tiles = RoofClay,
     .seed = 15},
    {.name = "FlatSage",
     .width = 11,
     .bays = 5,
     .wall = Sage,
     .wood = {0.46f, 0.30f, 0.24f, 1},
     .tiles = RoofClay,
     .seed = 16},
};

}  // namespace

/// Adds all houses, and places them around the town square.
void Square::AddHouses() {
    // The widths of the houses in metres, by name.
    std::map<std::string, float> widths{{"TeaHouse", 11.0f}};
    for (const BuildingPlan& plan : Plans) {
        widths[plan.name] = plan.width;
        AddProp(Building(plan));
    }
    AddProp(TeaHouse("TeaHouse"));
    AddProp(TownHall());

    // Places houses side by side along a line. The line begins at `from` and runs in the direction `along`.
    // Each house is turned by `turn` degrees, so that its front faces the town square.
    const auto placeRow = [&](Vector3 from, Vector3 along, float turn,
                              const std::vector<const char*>& names) {
        for (const char* name : names) {
            const float width = widths.at(name);
            PlaceProp(name, from + along * (width / 2), turn);
            // Houses with a shop have a second prop in front, with the awnings and the hanging sign.
            const std::string front = std::string(name) + "Front";
            if (props.contains(front)) PlaceProp(front, from + along * (width / 2), turn);
            from += along * width;
        }
    };

    // In the west and in the east, then at the water.
    placeRow({-SideFront, 0, SouthFront}, {0, 0, 1}, 270,
             {"Books", "TeaHouse", "Lanterns", "Bakery", "Flowers"});
    placeRow({SideFront, 0, TerraceFront}, {0, 0, -1}, 90,
             {"Records", "Tailor", "Noodles", "Stationer", "Clockmaker"});
    placeRow({-SideFront, 0, SouthFront}, {1, 0, 0}, 180, {"Inn"});
    placeRow({SideFront, 0, SouthFront}, {-1, 0, 0}, 180, {"CoffeeHouse"});

    // On the terrace, with the town hall in the middle.
    placeRow({-SideFront, TerraceHeight, TerraceFront}, {0, 0, 1}, 270, {"FlatSage"});
    placeRow({SideFront, TerraceHeight, NorthFront}, {0, 0, -1}, 90, {"FlatSage"});
    placeRow({-11, TerraceHeight, NorthFront}, {-1, 0, 0}, 0, {"Post", "FlatCoral"});
    placeRow({11, TerraceHeight, NorthFront}, {1, 0, 0}, 0, {"FlatBlue", "FlatCoral"});
    PlaceProp("TownHall", {0, TerraceHeight, NorthFront - 1});
}

}  // namespace content
