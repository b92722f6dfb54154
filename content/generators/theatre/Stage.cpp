#include <algorithm>
#include <cmath>

#include "content/generators/plaza/Furniture.h"
#include "content/generators/shape/Field.h"
#include "content/generators/shape/Noise.h"
#include "content/generators/theatre/Palette.h"
#include "content/generators/theatre/Scenery.h"

namespace content {

namespace {

/// Returns a darker colour with the same alpha.
Colour Dim(Colour c, float strength) { return {c.r * strength, c.g * strength, c.b * strength, c.a}; }

/// Angles in degrees at which the hoops begin and end. Both ends of the first hoop are below the stage's
/// floor.
constexpr float HoopFrom = -24, HoopTo = 204;
constexpr int HoopPieces = 38, Hoops = 5;
/// Thickness of a hoop from front to back, in metres.
constexpr float HoopThickness = 0.45f;

/// Returns a point on a hoop. `degrees`: angle from the x axis upwards.
Vector3 PointOnHoop(float radius, float degrees, float z) {
    return {std::cos(degrees * engine::DegreesToRadians) * radius,
            HoopMiddle + std::sin(degrees * engine::DegreesToRadians) * radius, z};
}

/// Returns a strip along a hoop. `from` and `to` are its edges, each as (radius, z). The front faces the
/// audience if `to` has the smaller radius, and the middle of the hoop if `to` is farther from the audience.
Surface HoopStrip(Vector2 from, Vector2 to) {
    return MakeGrid(HoopPieces + 1, 2,
                    [&](int column, int row) {
                        const float degrees = Lerp(HoopFrom, HoopTo, static_cast<float>(column) / HoopPieces);
                        const Vector2 edge = row == 0 ? from : to;
                        return PointOnHoop(edge.x, degrees, edge.y);
                    })
        .ComputeNormals(/*creaseDegrees=*/60)
        .Paint(Colour::White());
}

/// Adds the ceiling between a hoop and the next one, and the light on it. Lamps are hidden behind the front
/// of the hoop, so the ceiling is brightest there. `hoopZ`: front of the hoop. `backZ`: z at which the
/// ceiling ends.
void AddLitCeiling(Prop& stage, float radius, float hoopZ, float backZ) {
    const Colour nearColour{1.0f, 0.80f, 0.50f, 1}, farColour{0.56f, 0.34f, 0.24f, 1};
    // Two strips, so that there are also vertices between the edges: near the lamps, the light fades faster.
    constexpr float Parts[][2] = {{0, 0.4f}, {0.4f, 1}};
    for (const auto& [partStart, partEnd] : Parts) {
        const float fromZ = Lerp(hoopZ + HoopThickness, backZ, partStart),
                    toZ = Lerp(hoopZ + HoopThickness, backZ, partEnd);
        Surface ceiling = HoopStrip({radius - 0.05f, fromZ}, {radius - 0.05f, toZ});
        ceiling.Paint([&](Vector3 position, Vector3) {
            // 0 at the lamps, 1 where the ceiling ends. May be slightly negative because of rounding.
            const float distanceShare =
                (position.z - hoopZ - HoopThickness) / (backZ - hoopZ - HoopThickness);
            // The light is weaker near the floor.
            const float heightShare = engine::Clamp01((position.y - 0.5f) / 3);
            return Dim(Lerp(nearColour, farColour, std::sqrt(std::max(distanceShare, 0.0f))),
                       0.55f + 0.45f * heightShare);
        });
        stage.AddUnlit(std::move(ceiling));
    }
}

/// Adds the five hoops with their roofs and ceilings, and the small lamps on the first hoop.
void AddHoops(Prop& stage) {
    // `RadiusStep`, `DepthStep`: differences between two neighbouring hoops, in metres.
    constexpr float RadiusStep = 0.95f, DepthStep = 2.6f, FrontWidth = 0.55f;
    for (int i = 0; i < Hoops; ++i) {
        const float radius = HoopRadius - RadiusStep * static_cast<float>(i),
                    z = HoopFront + DepthStep * static_cast<float>(i), innerRadius = radius - FrontWidth;
        // The roof, which reaches to the next hoop.
        stage.Add("Smooth", HoopStrip({radius + 0.12f, z + DepthStep + 0.3f}, {radius + 0.12f, z}), Tiles);

        // The front, between two golden rims.
        stage.Add("Smooth", HoopStrip({radius + 0.12f, z}, {radius - 0.06f, z}), Gold);
        stage.Add("Smooth", HoopStrip({radius - 0.06f, z}, {innerRadius + 0.05f, z}),
                  i == 0 ? Lacquer : Lacquer * 0.9f);
        stage.Add("Smooth", HoopStrip({innerRadius + 0.05f, z}, {innerRadius, z + 0.02f}), Gold);
        // The inner edge and the back.
        stage.Add("Smooth", HoopStrip({innerRadius, z + 0.02f}, {innerRadius, z + HoopThickness}), Oak);
        stage.AddUnlit(HoopStrip({innerRadius, z + HoopThickness}, {radius - 0.05f, z + HoopThickness}),
                       {0.86f, 0.60f, 0.38f, 1});

        // The ceiling reaches to the next hoop. Behind the last hoop, it is shorter.
        const bool isLast = i + 1 == Hoops;
        const float ceilingDepth = isLast ? 1.6f : DepthStep + 0.02f;
        AddLitCeiling(stage, radius, z, z + ceilingDepth);
    }
    // Small lamps along the first hoop.
    for (int i = 1; i < 76; ++i) {
        const Vector3 position =
            PointOnHoop(HoopRadius + 0.03f, Lerp(-20.0f, 200.0f, i / 76.0f), HoopFront - 0.05f);
        stage.AddUnlit(Panel(position - Vector3{0.05f, 0.05f, 0}, {0, 0.1f, 0}, {0.1f, 0, 0}),
                       {1.0f, 0.93f, 0.74f, 1});
    }
}

/// Adds a wall around the platform. `distance`: distance from the platform's edge, in metres.
void AddPlatformWall(Prop& stage, float footHeight, float topHeight, float distance, Colour colour) {
    constexpr int Sides = 48;
    Surface wall = MakeGrid(Sides + 1, 2, [&](int column, int row) {
        // The angle is negative, so that the front of the wall is on its outer side.
        return SeatingPlan::FromPolar(StageRadius + distance, -360.0f * column / Sides,
                                      row == 0 ? topHeight : footHeight);
    });
    stage.Add("Smooth", wall.ComputeNormals(/*creaseDegrees=*/60).Paint(Colour::White()), colour);
}

/// Adds the round platform with its lamps, and the steps in front of it.
void AddPlatform(Prop& stage) {
    // Boards from front to back, each as long as the round platform allows. Light is stored in vertices, so
    // each board is divided into pieces.
    constexpr int Boards = 40, Pieces = 5;
    const auto halfLength = [](float x) {
        return std::sqrt(std::max(0.0f, StageRadius * StageRadius - x * x));
    };
    for (int i = 0; i < Boards; ++i) {
        const float left = StageRadius * (-1 + 2.0f * i / Boards), right = left + 2 * StageRadius / Boards;
        Surface board = MakeGrid(2, Pieces + 1, [&](int column, int row) {
            const float x = column == 0 ? right : left;
            return Vector3{x, StageHeight,
                           Lerp(halfLength(x), -halfLength(x), static_cast<float>(row) / Pieces)};
        });
        stage.Add("Smooth", board.ComputeNormals().Paint(Colour::White()),
                  VaryColour(Oak, static_cast<uint32_t>(i), /*amount=*/0.07f));
    }

    // The wall below the boards, and a golden rim along its top.
    AddPlatformWall(stage, 0, StageHeight - 0.16f, /*distance=*/0, Lacquer * 0.8f);
    AddPlatformWall(stage, StageHeight - 0.16f, StageHeight + 0.02f, /*distance=*/0.05f, Gold * 0.9f);
    // Lamps at the foot of the platform, along its front.
    for (int i = 0; i < 15; ++i) {
        const Vector3 position = SeatingPlan::FromPolar(
            StageRadius + 0.12f, SeatingPlan::AudienceDirection - 63 + 9.0f * i, 0.42f);
        const Vector3 lowerEdge = Vector3{position.z, 0, -position.x}.Normalised() * -0.34f;
        stage.AddUnlit(Panel(position - lowerEdge / 2, {0, 0.12f, 0}, lowerEdge), {1.0f, 0.80f, 0.50f, 1});
    }

    // Four steps in front of the platform.
    for (int i = 0; i < 4; ++i) {
        const float top = StageHeight * (4 - i) / 5, frontZ = -StageRadius - 0.34f * (i + 1);
        stage.Add("Rough", Slab({-2.1f, 0, frontZ}, {2.1f, top, -StageRadius + 0.3f}), Stone);
    }
}

/// Adds the frame of the screen, with the playbill. Films are shown in front of both, at the z of
/// `ScreenMiddle`.
void AddScreen(Prop& stage) {
    // The frame is 18 cm wider than the screen on each side.
    const Vector3 half = ScreenSize / 2 + Vector3{0.18f, 0.18f, 0};
    const Vector3 low = ScreenMiddle - half, high = ScreenMiddle + half;
    // 3 cm and 22 cm behind the films: `low` is half a metre in front of them, `high` half a metre behind.
    const float frontZ = low.z + 0.53f, backZ = high.z - 0.28f;
    stage.Add("Smooth", Slab({low.x, low.y, frontZ}, {high.x, high.y, backZ}), Board);
    // Two posts carry the screen.
    for (const float side : {-1.0f, 1.0f}) {
        const float x = side * 0.42f * ScreenSize.x, z = ScreenMiddle.z;
        stage.Add("Smooth", Slab({x - 0.14f, StageHeight, z + 0.1f}, {x + 0.14f, low.y, z + 0.3f}), Lacquer);
    }
    // The playbill, which people see between two shows. It is 2 cm behind the films.
    const Vector3 corner = ScreenMiddle - ScreenSize / 2 + Vector3{0, 0, 0.52f};
    Surface playbill = Panel(corner, {0, ScreenSize.y, 0}, {ScreenSize.x, 0, 0});
    playbill.coordinates.clear();
    for (const Vector3& p : playbill.positions)
        playbill.coordinates.push_back({(p.x - corner.x) / ScreenSize.x, (p.y - corner.y) / ScreenSize.y});
    stage.Add("Playbill", std::move(playbill));
}

/// Numbers of stems and leaves at each end of the hoop that vines climb.
constexpr int VineStems = 2, VineLeaves = 330;

/// Returns a point on a stem, which winds around the hoop. `side`: -1 for the left end of the hoop, 1 for the
/// right one. `t`: position along the stem, from 0 (its foot) to 1 (its end).
Vector3 PointOnStem(float side, int stem, float t) {
    const float degrees = Lerp(-22.0f, 96.0f, t), wave = std::sin(t * 21 + 3.14f * stem + side);
    const Vector3 position = PointOnHoop(HoopRadius - 0.22f + 0.34f * wave, degrees, HoopFront - 0.10f);
    return Vector3{position.x * side, position.y, position.z - 0.10f * std::cos(t * 17 + stem)};
}

/// Adds a vine's stem as a narrow ribbon that faces the audience.
void AddVineStem(Prop& vines, float side, int stem) {
    const Colour wood{0.34f, 0.26f, 0.18f, 1};
    constexpr int Pieces = 46;
    for (int i = 0; i < Pieces; ++i) {
        const float t = static_cast<float>(i) / Pieces, nextT = static_cast<float>(i + 1) / Pieces;
        const Vector3 from = PointOnStem(side, stem, t), to = PointOnStem(side, stem, nextT);
        const Vector3 across = Cross(to - from, Vector3{0, 0, 1}).Normalised() * 0.07f;
        Surface piece = Panel(from - across / 2, to - from, across);
        const bool showsBack = piece.normals.front().z > 0;
        if (showsBack) piece.Flip();

        // The texture's x is the position along the stem. The shader needs it to let the vines grow.
        piece.coordinates.clear();
        for (const Vector3& position : piece.positions) {
            const bool isAtEnd = Distance(position, from) > Distance(position, to);
            piece.coordinates.push_back({isAtEnd ? nextT : t, 0});
        }
        vines.Add("Vine", std::move(piece), wood);
    }
}

/// Adds leaf number `number` of a side, or a flower: every sixth leaf is one.
void AddVineLeaf(Prop& vines, float side, int number) {
    const Colour leaf{0.36f, 0.56f, 0.26f, 1};
    const Colour petals[] = {{0.98f, 0.62f, 0.70f, 1}, {0.98f, 0.92f, 0.86f, 1}, {0.90f, 0.66f, 0.95f, 1}};
    // Each leaf of each side has its own random numbers.
    Dice dice(static_cast<uint32_t>(number * 2 + (side > 0)) + 17);
    // Position along the stem, from 0 to 1. There are more leaves at its foot.
    const float t = std::pow((number + 0.5f) / VineLeaves, 1.15f);
    const Vector3 stalk = PointOnStem(side, number % VineStems, t);

    const bool isFlower = number % 6 == 0;
    const float size = isFlower ? dice.Next(0.13f, 0.20f) : dice.Next(0.20f, 0.36f);
    const float angle = dice.Next(0, 6.28f);
    const Vector3 tip = Vector3{std::sin(angle), std::cos(angle), dice.Next(-0.5f, 0.1f)}.Normalised();
    const Vector3 across = Cross(tip, Vector3{0, 0, 1}).Normalised() * (isFlower ? 0.5f : 0.32f);
    // The corners are the stalk, one edge, the tip, and the other edge. Leaves are a little in front of the
    // stem, and flowers in front of the leaves.
    Surface blade;
    for (const Vector3& corner : {Vector3{}, tip * 0.5f - across, tip, tip * 0.5f + across})
        blade.Add(stalk + corner * size - Vector3{0, 0, isFlower ? 0.10f : 0.04f});
    blade.AddQuad(0, 1, 2, 3);
    blade.normals.assign(4, Vector3{tip.x * 0.5f, 0.4f, -1}.Normalised());

    // The shader lets the vines grow along the texture's x. It is larger at a leaf's tip than at its stalk,
    // so that the leaf opens gradually. y is 0 along the middle of the leaf, and -1 and 1 at its edges.
    blade.coordinates = {{0, 0}, {0, -1}, {0, 0}, {0, 1}};
    constexpr float LargestX = 0.96f;  // fully grown vines are visible up to 0.97
    for (size_t k = 0; k < 4; ++k)
        blade.coordinates[k].x = std::min(LargestX, t + 0.05f * Distance(blade.positions[k], stalk) / size);

    const Colour colour =
        isFlower ? petals[number / 6 % 3] : VaryColour(leaf, static_cast<uint32_t>(number), /*amount=*/0.3f);
    vines.Add("Vine", blade.Paint(Colour::White()), colour);
}

/// Darkens the back of a chair towards the seat.
Colour ShadeChairBack(Vector3 position, Vector3) {
    return Dim(Colour::White(), 0.72f + 0.7f * (position.y - 0.47f));
}

/// Adds one side of a chair's back: a rounded board. `distance`: its distance from the middle of the back.
void AddChairBack(Prop& chair, float distance, bool isRear, Colour colour) {
    constexpr Vector2 Outline[] = {{-0.23f, -0.22f}, {-0.235f, 0.11f}, {-0.13f, 0.22f},
                                   {0.13f, 0.22f},   {0.235f, 0.11f},  {0.23f, -0.22f}};
    // Position of the middle of the back, in metres from the chair's origin.
    constexpr float MiddleY = 0.69f, MiddleZ = 0.237f;
    Surface board;
    // The board leans back a little, so its z grows with its height.
    for (const Vector2& point : Outline)
        board.Add({point.x, MiddleY + point.y, MiddleZ + 0.10f * point.y + distance});
    for (uint32_t i = 1; i < 5; ++i) board.AddTriangle(0, i, i + 1);
    if (isRear) board.Flip();
    board.normals.assign(board.VertexCount(), {0, isRear ? 0.25f : 0, isRear ? 0.97f : -1});
    board.Paint(ShadeChairBack);
    chair.Add("Smooth", std::move(board), colour);
}

}  // namespace

/// Returns a grid of triangles with a vertex at each `place(column, row)`. Seen from the front, columns run
/// to the left and rows run downwards.
Surface MakeGrid(int columns, int rows, const std::function<Vector3(int, int)>& place) {
    Surface sheet;
    for (int column = 0; column < columns; ++column) {
        for (int row = 0; row < rows; ++row) sheet.Add(place(column, row));
    }
    for (int column = 0; column + 1 < columns; ++column) {
        for (int row = 0; row + 1 < rows; ++row) {
            const auto at = static_cast<uint32_t>(column * rows + row),
                       next = at + static_cast<uint32_t>(rows);
            sheet.AddQuad(at, at + 1, next + 1, next);
        }
    }
    return sheet;
}

/// Returns the stage: a platform below five hoops, with a screen and lanterns.
Prop StageHouse() {
    Prop stage{.name = "StageHouse"};
    AddHoops(stage);
    AddPlatform(stage);
    AddScreen(stage);
    // Paper lanterns hang on cords from the inner edge of the first hoop.
    for (int i = 0; i < 7; ++i) {
        const float x = 2.6f * (i - 3), innerRadius = HoopRadius - 0.6f;
        const float cordTop = HoopMiddle + std::sqrt(innerRadius * innerRadius - x * x),
                    lanternY = cordTop - 1.25f - 0.25f * (i % 2);
        Surface cord =
            Panel({x - 0.012f, lanternY, HoopFront + 0.25f}, {0, cordTop - lanternY, 0}, {0.024f, 0, 0});
        stage.Add("Smooth", std::move(cord), Board);
        stage.Add(PaperLantern(/*radius=*/0.42f, /*halfHeight=*/0.46f, {1.0f, 0.45f, 0.25f, 1}),
                  Matrix::Compose({x, lanternY, HoopFront + 0.25f}, {}, Vector3::One()));
    }
    return stage;
}

/// Returns vines that climb the first hoop from both ends.
Prop Vines() {
    Prop vines{.name = "Vines"};
    for (const float side : {-1.0f, 1.0f}) {
        for (int stem = 0; stem < VineStems; ++stem) AddVineStem(vines, side, stem);
        for (int i = 0; i < VineLeaves; ++i) AddVineLeaf(vines, side, i);
    }
    return vines;
}

/// Returns a gong at the origin: a bronze disc in a frame, which faces z < 0.
Prop Gong() {
    Prop gong{.name = "Gong"};
    const float postDistance = GongRadius + 0.22f, topHeight = GongMiddle + GongRadius + 0.35f;
    // The frame: two posts, each on a foot, and a beam across their tops.
    for (const float side : {-1.0f, 1.0f}) {
        gong.Add(
            "Smooth",
            Slab({side * postDistance - 0.06f, 0, -0.06f}, {side * postDistance + 0.06f, topHeight, 0.06f}),
            Lacquer);
        gong.Add("Smooth",
                 Slab({side * postDistance - 0.08f, 0, -0.45f}, {side * postDistance + 0.08f, 0.12f, 0.45f}),
                 Lacquer);
    }
    gong.Add("Smooth",
             Slab({-postDistance - 0.25f, topHeight - 0.12f, -0.07f},
                  {postDistance + 0.25f, topHeight + 0.04f, 0.07f}),
             Lacquer);

    // The disc. Lathe() makes it lie flat, so turn it upright.
    const auto upright = Matrix::Compose({0, GongMiddle, 0}, Quaternion::Euler({-90, 0, 0}), Vector3::One());
    gong.Add("Smooth",
             Lathe({{GongRadius, -0.06f},
                    {GongRadius, 0.04f},
                    {GongRadius * 0.82f, 0.06f},
                    {0.2f, 0.06f},
                    {0, 0.10f}},
                   /*sides=*/20, /*creaseDegrees=*/30)
                 .Transform(upright),
             Bronze);
    // The area that reacts to taps.
    gong.AddBoxCollider({-postDistance, 0, -0.2f}, {postDistance, topHeight, 0.2f});
    return gong;
}

/// Returns the beams of the show lights above the stage, three on each side.
Prop LightBeams() {
    Prop beams{.name = "ShowBeams"};
    const Colour colours[] = {{0.30f, 0.22f, 0.10f, 1}, {0.26f, 0.10f, 0.16f, 1}, {0.08f, 0.16f, 0.28f, 1}};
    for (int i = 0; i < 6; ++i) {
        // `number`: number of the beam on its side, from 0 for the innermost one.
        const float side = i < 3 ? -1.0f : 1.0f, number = static_cast<float>(i % 3);
        const Vector3 from = PointOnHoop(HoopRadius - 0.8f, 90 - side * (30 + 12 * number), HoopFront + 0.6f);
        // Keep each beam on one side of the stage, so that it doesn't cross the screen in the middle.
        const Vector3 to{side * (8.4f + 0.35f * number), StageHeight + 0.02f, -3.0f + number};
        const Vector3 toFloor = to - from, across = Cross(toFloor, Vector3{0, 0, 1}).Normalised();
        // The beam gets wider towards the floor.
        Surface beam = MakeGrid(3, 4, [&](int column, int row) {
            const float t = static_cast<float>(row) / 3;
            return from + toFloor * t + across * (static_cast<float>(1 - column) * Lerp(0.22f, 1.7f, t));
        });
        beam.ComputeNormals();
        const bool showsBack = beam.normals.front().z > 0;
        if (showsBack) beam.Flip().ComputeNormals();

        // The beam is brightest along its middle, and transparent at both edges.
        const Colour colour = colours[i % 3];
        beam.Paint([&](Vector3 position, Vector3) {
            const float along = Dot(position - from, toFloor) / toFloor.SquaredLength();
            const bool isMiddle = Distance(position, from + toFloor * along) < 0.01f;
            return ToUnlitColour(colour * (isMiddle ? 1.3f * (1 - 0.85f * along) : 0.0f));
        });
        beams.Add("Shine", std::move(beam));

        // The spot of light on the floor.
        Surface spot = Lathe({{1.7f, 0}, {0, 0}}, /*sides=*/14).Move(to);
        spot.Paint([&](Vector3 position, Vector3) {
            return ToUnlitColour(colour * engine::Clamp01(1 - Distance(position, to) / 1.7f));
        });
        beams.Add("Shine", std::move(spot));
    }
    return beams;
}

/// Returns a gate with a board, at the origin. It faces z < 0.
Prop Gate() {
    Prop gate{.name = "Gate"};
    const float halfWidth = GateWidth / 2, topHeight = 4.5f;
    // Two posts on stone feet, each with a lantern on its outer side.
    for (const float side : {-1.0f, 1.0f}) {
        const float x = side * halfWidth;
        gate.Add("Rough", Slab({x - 0.3f, 0, -0.3f}, {x + 0.3f, 0.3f, 0.3f}), Stone);
        gate.Add("Smooth", Slab({x - 0.16f, 0.3f, -0.16f}, {x + 0.16f, topHeight, 0.16f}), Lacquer);
        gate.Add(PaperLantern(/*radius=*/0.26f, /*halfHeight=*/0.30f, {1.0f, 0.55f, 0.30f, 1}),
                 Matrix::Compose({x + side * 0.62f, 3.5f, -0.1f}, {}, Vector3::One()));
        gate.AddBoxCollider({x - 0.3f, 0, -0.3f}, {x + 0.3f, topHeight, 0.3f});
    }

    // Two beams between the posts, and the board between these beams.
    gate.Add(
        "Smooth",
        Slab({-halfWidth - 0.9f, topHeight - 0.35f, -0.12f}, {halfWidth + 0.9f, topHeight - 0.12f, 0.12f}),
        Lacquer);
    gate.Add("Smooth", Slab({-halfWidth, 2.95f, -0.10f}, {halfWidth, 3.12f, 0.10f}), Lacquer);
    gate.Add("Smooth",
             Slab({-BoardWidth / 2, BoardMiddle - BoardHeight / 2, -0.05f},
                  {BoardWidth / 2, BoardMiddle + BoardHeight / 2, 0.06f}),
             {0.14f, 0.10f, 0.10f, 1});

    // A small roof of two slopes whose ends turn up. Each has tiles above and wood below.
    for (const float side : {-1.0f, 1.0f}) {
        Surface slope = MakeGrid(9, 3, [&](int column, int row) {
            const float across = -1 + column / 4.0f, downSlope = row / 2.0f;
            return Vector3{
                across * side * (halfWidth + 1.25f),
                topHeight + 0.55f - 0.62f * std::sqrt(downSlope) + 0.35f * std::pow(std::fabs(across), 4.0f),
                side * 0.85f * downSlope};
        });
        gate.Add("Rough", slope.ComputeNormals(/*creaseDegrees=*/60).Paint(Colour::White()), Tiles);
        gate.Add("Rough",
                 Surface(slope)
                     .Flip()
                     .Move({0, -0.05f, 0})
                     .ComputeNormals(/*creaseDegrees=*/60)
                     .Paint(Colour::White()),
                 Oak * 0.7f);
    }
    return gate;
}

/// Returns a chair for the audience, at the origin. People on it look towards z < 0.
Prop Chair() {
    Prop chair{.name = "Chair"};
    const Colour wood{0.58f, 0.36f, 0.24f, 1}, cloth{0.66f, 0.20f, 0.17f, 1};
    // The seat: its front and its top.
    chair.Add("Soft", Panel({-0.23f, 0.39f, -0.22f}, {0, 0.06f, 0}, {0.46f, 0, 0}), cloth);
    chair.Add("Soft", Panel({-0.23f, 0.45f, -0.22f}, {0, 0, 0.44f}, {0.46f, 0, 0}), cloth);
    // The back of the chair, which people see from the row behind: a rounded frame with three slats.
    AddChairBack(chair, /*distance=*/-0.02f, /*isRear=*/false, cloth);
    AddChairBack(chair, /*distance=*/0.02f, /*isRear=*/true, wood);
    for (const float x : {-0.115f, 0.0f, 0.115f}) {
        const float height = x == 0 ? 0.35f : 0.33f;
        Surface slat = Panel({x + 0.047f, 0.51f, 0.243f}, {0, height, 0.1f * height}, {-0.094f, 0, 0});
        chair.Add("Smooth", std::move(slat.Paint(ShadeChairBack)), {1.0f, 0.62f, 0.32f, 1});
    }

    // The legs.
    for (const float x : {-0.20f, 0.20f}) {
        chair.Add("Smooth", Panel({x + 0.02f, 0, 0.20f}, {0, 0.47f, 0}, {-0.04f, 0, 0}), wood * 0.6f);
        chair.Add("Smooth", Panel({x - 0.02f, 0, -0.20f}, {0, 0.40f, 0}, {0.04f, 0, 0}), wood * 0.7f);
    }
    return chair;
}

}  // namespace content
