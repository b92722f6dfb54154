#include "content/generators/plaza/Timber.h"

#include <algorithm>
#include <cmath>

#include "content/generators/plaza/Facade.h"
#include "content/generators/plaza/Furniture.h"
#include "content/generators/plaza/Palette.h"
#include "content/generators/shape/Sweep.h"

namespace content {

namespace {

/// One slope of a roof, between two corners of the eaves and two points of the ridge. SweptRoof explains
/// `rise` and `lift`.
struct RoofSide {
    Vector3 left, right, ridgeLeft, ridgeRight;
    float rise, lift;

    /// Returns a point of the slope. `across` runs from the left (0) to the right (1), `up` from the eaves
    /// (0) to the ridge (1).
    Vector3 At(float across, float up) const {
        Vector3 position = Lerp(Lerp(left, right, across), Lerp(ridgeLeft, ridgeRight, across), up);
        // The slope is concave, and its corners bend upwards and outwards.
        position.y = left.y + rise * (0.42f * up + 0.58f * up * up);
        // 1 at both corners of the eaves, falling quickly to 0 away from them.
        const float nearCorner = std::pow(std::fabs(2 * across - 1), 5.0f) * (1 - up) * (1 - up);
        // The roof's middle is at the origin.
        const Vector3 outwards = Vector3{position.x, 0, position.z}.Normalised();
        return position + (outwards * 0.5f + Vector3{0, 1, 0}) * (lift * nearCorner);
    }
};

/// Adds the ribs of round tiles that run from the ridge down to the eaves. Each rib is divided into `pieces`
/// along its length, since the slope is curved.
void AddRibs(Prop& prop, const RoofSide& slope, int pieces, Colour colour) {
    const int count = static_cast<int>(Distance(slope.left, slope.right) / 0.42f);
    Surface ribs;
    // The slope's own edges have no ribs: AddRoofSide() puts rods there.
    for (int i = 1; i < count; ++i) {
        const float across = static_cast<float>(i) / count;
        const Vector3 halfWidth = (slope.right - slope.left).Normalised() * 0.055f;
        const uint32_t firstVertex = static_cast<uint32_t>(ribs.VertexCount());
        // Three points across the rib, whose middle is higher than its edges.
        for (int piece = 0; piece <= pieces; ++piece) {
            const Vector3 position = slope.At(across, static_cast<float>(piece) / pieces);
            ribs.Add(position - halfWidth);
            ribs.Add(position + Vector3{0, 0.06f, 0});
            ribs.Add(position + halfWidth);
        }
        for (uint32_t piece = 0; piece < static_cast<uint32_t>(pieces); ++piece) {
            const uint32_t lower = firstVertex + piece * 3, upper = lower + 3;
            ribs.AddQuad(lower, upper, upper + 1, lower + 1);
            ribs.AddQuad(lower + 1, upper + 1, upper + 2, lower + 2);
        }
    }
    prop.Add("Rough", ribs.ComputeNormals(/*creaseDegrees=*/70).Paint(Colour::White()), colour);
}

/// Adds one slope of a roof: the tiles, the wood below them, and the edges.
void AddRoofSide(Prop& prop, const RoofSide& slope, const SweptRoof& roof) {
    // Divide the slope into a grid. Low roofs are less curved, so they need fewer rows.
    const float width = Distance(slope.left, slope.right);
    const bool isLow = slope.rise < 1;
    const int columns = std::max(8, static_cast<int>(width / 0.9f)), rows = isLow ? 2 : 4;

    Surface tiles;
    for (int row = 0; row <= rows; ++row) {
        for (int column = 0; column <= columns; ++column)
            tiles.Add(slope.At(static_cast<float>(column) / columns, static_cast<float>(row) / rows));
    }
    const auto indexAt = [&](int row, int column) {
        return static_cast<uint32_t>(row * (columns + 1) + column);
    };
    for (int row = 0; row < rows; ++row) {
        for (int column = 0; column < columns; ++column)
            tiles.AddQuad(indexAt(row, column), indexAt(row + 1, column), indexAt(row + 1, column + 1),
                          indexAt(row, column + 1));
    }
    Surface underside = Surface(tiles).Flip();
    prop.Add("Rough", tiles.ComputeNormals(/*creaseDegrees=*/60).Paint(Colour::White()), roof.tileColour);
    prop.Add("Smooth",
             underside.Move({0, -0.07f, 0}).ComputeNormals(/*creaseDegrees=*/60).Paint(Colour::White()),
             Beam);

    AddRibs(prop, slope, rows, roof.tileColour * 1.25f);

    // A beam along the eaves, and a rod along the edge between this slope and its left neighbour.
    std::vector<Vector3> eavesPath, edgePath;
    for (int i = 0; i <= columns; ++i)
        eavesPath.push_back(slope.At(static_cast<float>(i) / columns, 0) - Vector3{0, 0.04f, 0});
    for (int i = 0; i <= rows; ++i)
        edgePath.push_back(slope.At(0, static_cast<float>(i) / rows) + Vector3{0, 0.05f, 0});
    prop.Add("Smooth", Rod(eavesPath, 0.06f, /*sides=*/4), roof.woodColour);
    prop.Add("Rough", Rod(edgePath, 0.085f, /*sides=*/5), roof.tileColour * 1.1f);
}

/// Adds a paper window: crossed bars in front of bright paper.
void AddLattice(Prop& prop, const Opening& hole, Colour wood) {
    prop.AddUnlit(Panel({hole.left, hole.bottom, -0.01f}, {0, hole.height, 0}, {hole.width, 0, 0},
                        /*pieces=*/2, /*rows=*/1)
                      .Paint([&](Vector3 position, Vector3) {
                          // The lamps in the room stand low, so the paper is brightest at the bottom.
                          const float height = (position.y - hole.bottom) / hole.height;
                          return Lerp(Colour{1, 1, 1, 1}, Colour{0.78f, 0.62f, 0.50f, 1}, height);
                      }),
                  Paper);

    // The bars. Those at the edges form the frame, so they are thicker.
    const int columns = std::max(2, static_cast<int>(std::lround(hole.width / 0.26f))), rows = 5;
    for (int i = 0; i <= columns; ++i) {
        const bool isEdge = i == 0 || i == columns;
        const float x = hole.left + hole.width * i / columns, halfThickness = isEdge ? 0.04f : 0.014f;
        prop.Add("Flat",
                 Bar({x - halfThickness, hole.bottom, -0.05f}, {x + halfThickness, hole.Top(), -0.01f}),
                 wood);
    }
    for (int i = 0; i <= rows; ++i) {
        const bool isEdge = i == 0 || i == rows;
        const float y = hole.bottom + hole.height * i / rows, halfThickness = isEdge ? 0.04f : 0.014f;
        prop.Add("Flat",
                 Bar({hole.left, y - halfThickness, -0.05f}, {hole.Right(), y + halfThickness, -0.01f}),
                 wood);
    }
}

/// Adds a wooden railing along x, which stands on a floor at the height `floorY`.
void AddRailing(Prop& prop, float left, float right, float floorY, float z, Colour wood) {
    // Three horizontal bars: the handrail, the lowest one, and one a little below the handrail.
    AddBar(prop, "Smooth", {left, floorY + 0.86f, z - 0.04f}, {right, floorY + 0.93f, z + 0.04f}, wood);
    AddBar(prop, "Smooth", {left, floorY + 0.12f, z - 0.03f}, {right, floorY + 0.18f, z + 0.03f}, wood);
    AddBar(prop, "Smooth", {left, floorY + 0.64f, z - 0.02f}, {right, floorY + 0.68f, z + 0.02f}, wood);
    // The thin upright bars between the last two.
    const int count = std::max(1, static_cast<int>((right - left) / 0.30f));
    for (int i = 1; i < count; ++i) {
        const float x = Lerp(left, right, static_cast<float>(i) / count);
        AddBar(prop, "Smooth", {x - 0.016f, floorY + 0.18f, z - 0.016f},
               {x + 0.016f, floorY + 0.64f, z + 0.016f}, wood);
    }
}

/// Adds a round post on a wider stone base. `foot` and `top` are heights.
void AddPost(Prop& prop, float x, float z, float foot, float top, Colour wood, float radius = 0.11f) {
    prop.Add("Rough",
             Lathe({{radius * 1.7f, foot}, {radius * 1.5f, foot + 0.14f}, {0, foot + 0.14f}}, /*sides=*/10,
                   /*creaseDegrees=*/50)
                 .Move({x, 0, z}),
             {0.66f, 0.62f, 0.58f, 1});
    prop.Add("Smooth",
             Lathe({{radius, foot + 0.12f}, {radius * 0.92f, top}}, /*sides=*/10, /*creaseDegrees=*/60)
                 .Move({x, 0, z}),
             wood);
}

/// Half the width of the tea house, its depth, and the heights of its ground floor and its walls, in metres.
constexpr float TeaHouseHalfWidth = 5.5f, TeaHouseDepth = 8, GroundFloorHeight = 3.9f, TeaHouseWallTop = 7.3f;
/// z of the front of the tea house's gallery.
constexpr float GalleryZ = -1.15f;

/// Adds what is between two posts of the gallery: a railing, a paper window, and two lanterns.
void AddGallerySection(Prop& house, float left, float right) {
    AddRailing(house, left + 0.1f, right - 0.1f, GroundFloorHeight + 0.08f, GalleryZ, Lacquer);
    AddLattice(house, {left + 0.18f, GroundFloorHeight + 0.35f, right - left - 0.36f, 2.5f}, Lacquer * 0.8f);
    house.Add(PaperLantern(/*radius=*/0.19f, /*halfHeight=*/0.23f, {1.0f, 0.42f, 0.24f, 1}),
              Matrix::Compose({(left + right) / 2, TeaHouseWallTop - 0.55f, GalleryZ}, {}, Vector3::One()));
    house.Add(PaperLantern(/*radius=*/0.15f, /*halfHeight=*/0.18f, {1.0f, 0.46f, 0.26f, 1}),
              Matrix::Compose({(left + right) / 2, GroundFloorHeight - 0.55f, GalleryZ}, {}, Vector3::One()));
}

/// Adds the tea house's gallery: a balcony above the shop's windows, which stands on posts.
void AddGallery(Prop& house) {
    // The floor.
    AddBar(house, "Smooth", {-TeaHouseHalfWidth, GroundFloorHeight - 0.12f, GalleryZ - 0.1f},
           {TeaHouseHalfWidth, GroundFloorHeight + 0.08f, 0.02f}, Beam, /*bevel=*/0.02f);
    house.AddBoxCollider({-TeaHouseHalfWidth, GroundFloorHeight - 0.12f, GalleryZ - 0.1f},
                         {TeaHouseHalfWidth, GroundFloorHeight + 0.08f, 0});
    // Add a collider for the lanterns below the gallery's edge, so that the house also fades when they hide
    // the player.
    house.AddBoxCollider({-TeaHouseHalfWidth, GroundFloorHeight - 0.75f, GalleryZ - 0.16f},
                         {TeaHouseHalfWidth, GroundFloorHeight, GalleryZ + 0.16f});

    // There is no post near the middle, so that people see the shop's name and the door.
    const float posts[] = {-TeaHouseHalfWidth + 0.2f, -3.55f, -1.85f, 1.85f, 3.55f, TeaHouseHalfWidth - 0.2f};
    for (size_t i = 0; i < std::size(posts); ++i) {
        const float x = posts[i];
        AddPost(house, x, GalleryZ, /*foot=*/0, TeaHouseWallTop, Lacquer, /*radius=*/0.10f);
        house.AddBoxCollider({x - 0.14f, 0, GalleryZ - 0.14f},
                             {x + 0.14f, TeaHouseWallTop, GalleryZ + 0.14f});
        const bool isLast = i + 1 == std::size(posts);
        if (!isLast) AddGallerySection(house, x, posts[i + 1]);
    }
}

/// Colour of the boards on which people walk, on the pavilion and the bridge, and half the gap between two
/// boards in metres.
constexpr Colour Decking{0.58f, 0.42f, 0.31f, 1};
constexpr float HalfBoardGap = 0.006f;

/// Height in metres of the invisible walls that keep people out of the water. Nobody can jump over them.
constexpr float WaterWallHeight = 6;

/// Height of the pavilion's posts, which carry the roof, and distance from the pavilion's edge to the front
/// of its benches, in metres.
constexpr float PavilionTop = 3.1f, BenchFront = 0.62f;

/// Adds a bench along the pavilion's edge at z < 0, between two values of x, and the railing behind it.
void AddPavilionBench(Prop& side, float from, float to) {
    constexpr float EdgeZ = -PavilionHalfWidth;
    // The seat, and the board that carries it.
    AddBar(side, "Smooth", {from, 0.40f, EdgeZ + 0.18f}, {to, 0.45f, EdgeZ + BenchFront}, Decking * 1.1f,
           /*bevel=*/0.01f);
    AddBar(side, "Smooth", {from + 0.1f, 0, EdgeZ + 0.34f}, {to - 0.1f, 0.40f, EdgeZ + 0.40f}, Lacquer);
    AddRailing(side, from, to, /*floorY=*/0, EdgeZ + 0.10f, Lacquer);
}

/// Adds one of the pavilion's four sides: benches and railing to `pavilion`, and the beams that carry the
/// roof to `roof`. `turn`: direction of the side in degrees. `halfEntrance`: half the width of the entrance
/// in its middle, or 0 if it has none.
void AddPavilionSide(Prop& pavilion, Prop& roof, float turn, float halfEntrance) {
    constexpr float HalfWidth = PavilionHalfWidth, BenchEnd = HalfWidth - 0.36f;
    Prop side, beams;
    if (halfEntrance > 0) {
        AddPavilionBench(side, -BenchEnd, -halfEntrance);
        AddPavilionBench(side, halfEntrance, BenchEnd);
    } else {
        AddPavilionBench(side, -BenchEnd, BenchEnd);
    }

    AddBar(beams, "Smooth", {-HalfWidth, PavilionTop - 0.26f, -HalfWidth + 0.17f},
           {HalfWidth, PavilionTop - 0.02f, -HalfWidth + 0.33f}, Lacquer);
    AddBar(beams, "Smooth", {-HalfWidth, PavilionTop - 0.55f, -HalfWidth + 0.22f},
           {HalfWidth, PavilionTop - 0.48f, -HalfWidth + 0.28f}, Lacquer);

    const Matrix place = Matrix::Compose({}, Quaternion::Euler({0, turn, 0}), Vector3::One());
    pavilion.Add(side, place);
    roof.Add(beams, place);
}

/// Adds the pavilion's roof. Its colliders make it fade while it hides the player from the camera.
void AddPavilionRoof(Prop& roof) {
    constexpr float Overhang = 0.9f, Rise = 2.9f;
    AddRoof(roof, {.halfWidth = PavilionHalfWidth + Overhang,
                   .halfDepth = PavilionHalfWidth + Overhang,
                   .halfRidge = 0.05f,
                   .eavesHeight = PavilionTop,
                   .rise = Rise,
                   .lift = 0.75f});
    // The slopes are concave, so the roof is narrow at the top. Two colliders fit it better than one.
    constexpr float EavesHalfWidth = PavilionHalfWidth + Overhang, BeamsFoot = PavilionTop - 0.55f,
                    SplitHeight = PavilionTop + 0.4f * Rise;
    roof.AddCameraBox({-EavesHalfWidth, BeamsFoot, -EavesHalfWidth},
                      {EavesHalfWidth, SplitHeight, EavesHalfWidth});
    roof.AddCameraBox({-PavilionHalfWidth / 2, SplitHeight, -PavilionHalfWidth / 2},
                      {PavilionHalfWidth / 2, PavilionTop + Rise, PavilionHalfWidth / 2});
}

/// Adds invisible walls around the pavilion's benches, which keep people out of the water.
void AddPavilionWalls(Prop& pavilion) {
    // The side opposite the entrance, and the two sides next to it.
    pavilion.AddInvisibleWall({-PavilionHalfWidth, 0, -PavilionHalfWidth},
                              {PavilionHalfWidth, WaterWallHeight, -PavilionHalfWidth + BenchFront});
    for (const float x : {-PavilionHalfWidth, PavilionHalfWidth - BenchFront})
        pavilion.AddInvisibleWall({x, 0, -PavilionHalfWidth},
                                  {x + BenchFront, WaterWallHeight, PavilionHalfWidth});
    // The side of the entrance, which is as wide as the bridge.
    for (const float x : {-PavilionHalfWidth, FootbridgeWidth / 2})
        pavilion.AddInvisibleWall(
            {x, 0, PavilionHalfWidth - BenchFront},
            {x + PavilionHalfWidth - FootbridgeWidth / 2, WaterWallHeight, PavilionHalfWidth});
}

}  // namespace

/// Adds a roof with corners that turn upwards. Its eaves form a rectangle around the origin.
void AddRoof(Prop& prop, const SweptRoof& roof) {
    // Each slope lies between two corners of the eaves and the ends of the ridge that are next to them. The
    // heights of the ridge's ends don't matter here: RoofSide::At() computes them from `rise`.
    const float x = roof.halfWidth, z = roof.halfDepth;
    const Vector3 corners[] = {{-x, roof.eavesHeight, -z},
                               {x, roof.eavesHeight, -z},
                               {x, roof.eavesHeight, z},
                               {-x, roof.eavesHeight, z}};
    const Vector3 leftEnd{-roof.halfRidge, roof.eavesHeight, 0},
        rightEnd{roof.halfRidge, roof.eavesHeight, 0};
    const Vector3 ridgeEnds[] = {leftEnd, rightEnd, rightEnd, leftEnd};  // for each corner
    for (int i = 0; i < 4; ++i) {
        const int next = (i + 1) % 4;
        AddRoofSide(prop, {corners[i], corners[next], ridgeEnds[i], ridgeEnds[next], roof.rise, roof.lift},
                    roof);
    }

    // A roof with hardly any ridge ends in a point, which has an ornament.
    const float ridgeHeight = roof.eavesHeight + roof.rise;
    const bool hasRidge = roof.halfRidge > 0.2f;
    if (hasRidge) {
        // A round beam on the ridge. Its ends turn upwards, like the corners of the roof.
        prop.Add("Rough",
                 Rod(CurveThrough({{-roof.halfRidge - 0.25f, ridgeHeight + 0.42f, 0},
                                   {-roof.halfRidge + 0.3f, ridgeHeight + 0.12f, 0},
                                   {0, ridgeHeight + 0.08f, 0},
                                   {roof.halfRidge - 0.3f, ridgeHeight + 0.12f, 0},
                                   {roof.halfRidge + 0.25f, ridgeHeight + 0.42f, 0}},
                                  /*between=*/2),
                     0.13f, /*sides=*/6),
                 roof.tileColour * 1.1f);
    } else {
        prop.Add("Rough",
                 Lathe({{0.26f, ridgeHeight - 0.1f},
                        {0.20f, ridgeHeight + 0.12f},
                        {0.09f, ridgeHeight + 0.20f},
                        {0.17f, ridgeHeight + 0.38f},
                        {0.05f, ridgeHeight + 0.56f},
                        {0, ridgeHeight + 0.95f}},
                       /*sides=*/10, /*creaseDegrees=*/60),
                 {0.80f, 0.64f, 0.40f, 1});
    }
}

/// Returns the tea house, with a gallery above its windows. It faces z < 0 like the other houses.
Prop TeaHouse(const std::string& name) {
    Prop house{.name = name};
    AddShop(
        house, 2 * TeaHouseHalfWidth, GroundFloorHeight,
        {.trade = Trade::Tea, .doorPosition = 0, .wood = Beam * 1.15f, .awning = {0, 0, 0, 0}, .seed = 2});

    AddGallery(house);

    // The front wall of the upper floor, the beam on top of the gallery's posts, and both side walls.
    AddWall(house, "Smooth", -TeaHouseHalfWidth, TeaHouseHalfWidth, GroundFloorHeight, TeaHouseWallTop, {},
            Beam);
    AddBar(house, "Smooth", {-TeaHouseHalfWidth, TeaHouseWallTop - 0.22f, GalleryZ - 0.08f},
           {TeaHouseHalfWidth, TeaHouseWallTop, GalleryZ + 0.08f}, Lacquer, /*bevel=*/0.02f);
    for (const float side : {-1.0f, 1.0f}) {
        const float turn = -90 * side;
        Prop wall;
        AddWall(wall, "Rough", -TeaHouseDepth / 2, TeaHouseDepth / 2, 0, TeaHouseWallTop, {},
                {0.80f, 0.73f, 0.62f, 1});
        house.Add(wall, Matrix::Compose({TeaHouseHalfWidth * side, 0, TeaHouseDepth / 2},
                                        Quaternion::Euler({0, turn, 0}), Vector3::One()));
    }

    // The roof also covers the gallery, so its middle is farther in front than that of the house.
    Prop roof;
    AddRoof(roof, {.halfWidth = TeaHouseHalfWidth + 0.25f,
                   .halfDepth = TeaHouseDepth / 2 + 1.0f,
                   .halfRidge = 3.4f,
                   .eavesHeight = TeaHouseWallTop,
                   .rise = 3.4f,
                   .lift = 0.7f});
    house.Add(roof, Matrix::Compose({0, 0, TeaHouseDepth / 2 - 0.7f}, {}, Vector3::One()));

    house.AddBoxCollider({-TeaHouseHalfWidth, 0, 0}, {TeaHouseHalfWidth, TeaHouseWallTop + 3, TeaHouseDepth});
    return house.BakeOcclusion(/*reach=*/2.0f);
}

/// Returns two props: an open pavilion on piles in the lake, and its roof with the posts. The roof fades
/// alone while it hides the player from the camera.
std::array<Prop, 2> LakePavilion() {
    Prop pavilion{.name = "LakePavilion"}, roof{.name = "PavilionRoof"};

    // The twelve boards of the floor.
    for (int i = 0; i < 12; ++i) {
        const float x = Lerp(-PavilionHalfWidth, PavilionHalfWidth, i / 12.0f);
        constexpr float BoardWidth = PavilionHalfWidth / 6;
        AddBar(pavilion, "Smooth", {x + HalfBoardGap, -0.10f, -PavilionHalfWidth},
               {x + BoardWidth - HalfBoardGap, 0, PavilionHalfWidth},
               VaryColour(Decking, static_cast<uint32_t>(i), /*amount=*/0.1f));
    }

    // The posts of the roof, and the piles below them, which stand in the water.
    for (const float x : {-PavilionHalfWidth + 0.25f, PavilionHalfWidth - 0.25f}) {
        for (const float z : {-PavilionHalfWidth + 0.25f, PavilionHalfWidth - 0.25f}) {
            AddPost(roof, x, z, /*foot=*/0, PavilionTop, Lacquer, /*radius=*/0.12f);
            roof.AddCameraBox({x - 0.15f, 0, z - 0.15f}, {x + 0.15f, PavilionTop, z + 0.15f});
            pavilion.Add("Smooth", Rod({{x, -3.6f, z}, {x, -0.1f, z}}, 0.14f, /*sides=*/7), Decking * 0.7f);
        }
    }

    // Three closed sides, and the one where people enter from the bridge.
    for (const float turn : {0.0f, 90.0f, 270.0f}) AddPavilionSide(pavilion, roof, turn, /*halfEntrance=*/0);
    AddPavilionSide(pavilion, roof, /*turn=*/180, /*halfEntrance=*/FootbridgeWidth / 2);

    AddPavilionRoof(roof);
    Prop::BakeOcclusion({&pavilion, &roof}, /*reach=*/1.6f);
    pavilion.lamps.push_back(
        {.position = {0, 2.5f, 0}, .colour = {1.0f, 0.76f, 0.50f, 1}, .intensity = 4, .range = 8});

    AddPavilionWalls(pavilion);
    pavilion.colliders.push_back({.middle = {0, -0.5f, 0},
                                  .size = {2 * PavilionHalfWidth, 1, 2 * PavilionHalfWidth},
                                  .isFloor = true});
    return {std::move(pavilion), std::move(roof)};
}

/// Returns a wooden bridge along z, with its middle at the origin.
Prop Footbridge(float length) {
    Prop bridge{.name = "Footbridge"};
    const float halfLength = length / 2, halfWidth = FootbridgeWidth / 2;
    const int boards = static_cast<int>(length / 0.32f);
    for (int i = 0; i < boards; ++i) {
        const float z = Lerp(-halfLength, halfLength, static_cast<float>(i) / boards);
        AddBar(bridge, "Smooth", {-halfWidth, -0.07f, z + HalfBoardGap},
               {halfWidth, 0, z + length / boards - HalfBoardGap},
               VaryColour(Decking, static_cast<uint32_t>(i + 40), /*amount=*/0.1f));
    }

    for (const float side : {-1.0f, 1.0f}) {
        Prop railing;
        AddRailing(railing, -halfLength, halfLength, /*floorY=*/0, /*z=*/0, Lacquer);
        bridge.Add(railing, Matrix::Compose({(halfWidth - 0.08f) * side, 0, 0}, Quaternion::Euler({0, 90, 0}),
                                            Vector3::One()));
        // The beam below the boards, and the piles that carry it.
        AddBar(bridge, "Smooth", {side * halfWidth - 0.06f, -0.30f, -halfLength},
               {side * halfWidth + 0.06f, -0.07f, halfLength}, Decking * 0.7f);
        for (const float z : {-halfLength * 0.4f, halfLength * 0.5f})
            bridge.Add("Smooth",
                       Rod({{side * (halfWidth - 0.1f), -3.6f, z}, {side * (halfWidth - 0.1f), 0, z}}, 0.12f,
                           /*sides=*/6),
                       Decking * 0.7f);
        // A wall around the railing, which keeps people out of the water.
        const float wallLeft = side > 0 ? halfWidth - 0.14f : -halfWidth - 0.1f,
                    wallRight = side > 0 ? halfWidth + 0.1f : -halfWidth + 0.14f;
        bridge.AddInvisibleWall({wallLeft, 0, -halfLength}, {wallRight, WaterWallHeight, halfLength});
    }

    // The floor on which people walk. It extends half a metre beyond each end of the bridge.
    bridge.colliders.push_back(
        {.middle = {0, -0.5f, 0}, .size = {2 * halfWidth, 1, length + 1}, .isFloor = true});
    return bridge.BakeOcclusion(/*reach=*/0.8f, /*onGround=*/false);
}

}  // namespace content
