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

/// Angles in degrees at which the hoops begin and end. Both ends are below the stage's floor.
constexpr float HoopFrom = -24, HoopTo = 204;
constexpr int HoopPieces = 38, Hoops = 5;
/// Thickness of a hoop from front to back, in metres.
constexpr float HoopThickness = 0.45f;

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
                        const Vector2 at = row == 0 ? from : to;
                        return PointOnHoop(at.x, degrees, at.y);
                    })
        .ComputeNormals(60)
        .Paint(Colour::White());
}

/// Adds the ceiling between a hoop and the next one, and the light on it. Lamps are hidden behind the front
/// of the hoop, so the ceiling is brightest there. `z`: front of the hoop. `back`: where the ceiling ends.
void AddLitCeiling(Prop& stage, float radius, float z, float back) {
    const Colour near{1.0f, 0.80f, 0.50f, 1}, far{0.56f, 0.34f, 0.24f, 1};
    // Two strips, so that there are also vertices between the edges: near the lamps, the light fades faster.
    constexpr float Parts[][2] = {{0, 0.4f}, {0.4f, 1}};
    for (const auto& [begin, end] : Parts) {
        const float from = Lerp(z + HoopThickness, back, begin), to = Lerp(z + HoopThickness, back, end);
        Surface ceiling = HoopStrip({radius - 0.05f, from}, {radius - 0.05f, to});
        ceiling.Paint([&](Vector3 p, Vector3) {
            const float away = (p.z - z - HoopThickness) / (back - z - HoopThickness);
            // The light is weaker near the floor.
            const float high = engine::Clamp01((p.y - 0.5f) / 3);
            return Dim(Lerp(near, far, std::sqrt(std::max(away, 0.0f))), 0.55f + 0.45f * high);
        });
        stage.AddUnlit(std::move(ceiling));
    }
}

void AddHoops(Prop& stage) {
    // `Smaller`, `Deeper`: difference between the radii and between the positions of two hoops. `Face`: width
    // of a hoop's front.
    constexpr float Smaller = 0.95f, Deeper = 2.6f, Face = 0.55f;
    for (int i = 0; i < Hoops; ++i) {
        const float radius = HoopRadius - Smaller * static_cast<float>(i),
                    z = HoopFront + Deeper * static_cast<float>(i), inner = radius - Face;
        // The roof, which reaches to the next hoop.
        stage.Add("Smooth", HoopStrip({radius + 0.12f, z + Deeper + 0.3f}, {radius + 0.12f, z}), Tiles);

        // The front, between two golden rims.
        stage.Add("Smooth", HoopStrip({radius + 0.12f, z}, {radius - 0.06f, z}), Gold);
        stage.Add("Smooth", HoopStrip({radius - 0.06f, z}, {inner + 0.05f, z}),
                  i == 0 ? Lacquer : Lacquer * 0.9f);
        stage.Add("Smooth", HoopStrip({inner + 0.05f, z}, {inner, z + 0.02f}), Gold);
        // The inner edge and the back.
        stage.Add("Smooth", HoopStrip({inner, z + 0.02f}, {inner, z + HoopThickness}), Oak);
        stage.AddUnlit(HoopStrip({inner, z + HoopThickness}, {radius - 0.05f, z + HoopThickness}),
                       {0.86f, 0.60f, 0.38f, 1});

        const bool isLast = i + 1 == Hoops;
        AddLitCeiling(stage, radius, z, z + (isLast ? 1.6f : Deeper + 0.02f));
    }
    // Small lamps along the first hoop.
    for (int i = 1; i < 76; ++i) {
        const Vector3 position =
            PointOnHoop(HoopRadius + 0.03f, Lerp(-20.0f, 200.0f, i / 76.0f), HoopFront - 0.05f);
        stage.AddUnlit(Panel(position - Vector3{0.05f, 0.05f, 0}, {0, 0.1f, 0}, {0.1f, 0, 0}),
                       {1.0f, 0.93f, 0.74f, 1});
    }
}

/// Adds a wall around the platform. `out`: distance from the platform's edge, in metres.
void AddPlatformWall(Prop& stage, float low, float high, float out, Colour colour) {
    constexpr int Sides = 48;
    Surface wall = MakeGrid(Sides + 1, 2, [&](int column, int row) {
        return SeatingPlan::FromPolar(StageRadius + out, -360.0f * column / Sides, row == 0 ? high : low);
    });
    stage.Add("Smooth", wall.ComputeNormals(60).Paint(Colour::White()), colour);
}

void AddPlatform(Prop& stage) {
    // Boards from front to back, each as long as the round platform allows. Light is stored in vertices,
    // so each board also has some between its ends.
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
                  VaryColour(Oak, static_cast<uint32_t>(i), 0.07f));
    }

    // The wall below the boards, and a golden rim along its top.
    AddPlatformWall(stage, 0, StageHeight - 0.16f, 0, Lacquer * 0.8f);
    AddPlatformWall(stage, StageHeight - 0.16f, StageHeight + 0.02f, 0.05f, Gold * 0.9f);
    // Lamps at the foot of the platform, along its front.
    for (int i = 0; i < 15; ++i) {
        const Vector3 position = SeatingPlan::FromPolar(
            StageRadius + 0.12f, SeatingPlan::AudienceDirection - 63 + 9.0f * i, 0.42f);
        const Vector3 side = Vector3{position.z, 0, -position.x}.Normalised() * -0.34f;
        stage.AddUnlit(Panel(position - side / 2, {0, 0.12f, 0}, side), {1.0f, 0.80f, 0.50f, 1});
    }

    // Four steps in front of the platform.
    for (int i = 0; i < 4; ++i) {
        const float top = StageHeight * (4 - i) / 5, front = -StageRadius - 0.34f * (i + 1);
        stage.Add("Rough", Slab({-2.1f, 0, front}, {2.1f, top, -StageRadius + 0.3f}), Stone);
    }
}

/// Adds the frame of the screen, with the playbill. Films are shown in front of both, at the z of
/// `ScreenMiddle`.
void AddScreen(Prop& stage) {
    // The frame is 18 cm wider than the screen on each side. It is between 3 and 22 cm behind the films.
    const Vector3 half = ScreenSize / 2 + Vector3{0.18f, 0.18f, 0};
    const Vector3 low = ScreenMiddle - half, high = ScreenMiddle + half;
    stage.Add("Smooth", Slab({low.x, low.y, low.z + 0.53f}, {high.x, high.y, high.z - 0.28f}), Board);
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

void AddVineStem(Prop& vines, float side, int stem) {
    const Colour wood{0.34f, 0.26f, 0.18f, 1};
    constexpr int Pieces = 46;
    for (int i = 0; i < Pieces; ++i) {
        const float t = static_cast<float>(i) / Pieces, next = static_cast<float>(i + 1) / Pieces;
        const Vector3 from = PointOnStem(side, stem, t), to = PointOnStem(side, stem, next);
        const Vector3 wide = Cross(to - from, Vector3{0, 0, 1}).Normalised() * 0.07f;
        Surface piece = Panel(from - wide / 2, to - from, wide);
        const bool showsBack = piece.normals.front().z > 0;
        if (showsBack) piece.Flip();

        // The texture's x is the position along the stem. The shader needs it to let the vines grow.
        piece.coordinates.clear();
        for (const Vector3& p : piece.positions) {
            const bool isAtEnd = Distance(p, from) > Distance(p, to);
            piece.coordinates.push_back({isAtEnd ? next : t, 0});
        }
        vines.Add("Vine", std::move(piece), wood);
    }
}

/// Adds leaf number `i` of a side, or a flower: every sixth leaf is one.
void AddVineLeaf(Prop& vines, float side, int i) {
    const Colour leaf{0.36f, 0.56f, 0.26f, 1};
    const Colour petals[] = {{0.98f, 0.62f, 0.70f, 1}, {0.98f, 0.92f, 0.86f, 1}, {0.90f, 0.66f, 0.95f, 1}};
    Dice dice(static_cast<uint32_t>(i * 2 + (side > 0)) + 17);
    // Put more leaves at the foot of the vines.
    const float t = std::pow((i + 0.5f) / VineLeaves, 1.15f);
    const Vector3 stalk = PointOnStem(side, i % VineStems, t);

    const bool isFlower = i % 6 == 0;
    const float size = isFlower ? dice.Next(0.13f, 0.20f) : dice.Next(0.20f, 0.36f);
    const float turn = dice.Next(0, 6.28f);
    const Vector3 tip = Vector3{std::sin(turn), std::cos(turn), dice.Next(-0.5f, 0.1f)}.Normalised();
    const Vector3 across = Cross(tip, Vector3{0, 0, 1}).Normalised() * (isFlower ? 0.5f : 0.32f);
    Surface blade;
    for (const Vector3& corner : {Vector3{}, tip * 0.5f - across, tip, tip * 0.5f + across})
        blade.Add(stalk + corner * size - Vector3{0, 0, isFlower ? 0.10f : 0.04f});
    blade.AddQuad(0, 1, 2, 3);
    blade.normals.assign(4, Vector3{tip.x * 0.5f, 0.4f, -1}.Normalised());

    // The shader lets the vines grow along the texture's x. It is larger at a leaf's tip than at its stalk,
    // so that the leaf opens gradually. y is 0 along the middle of the leaf, and -1 and 1 at its edges.
    blade.coordinates = {{0, 0}, {0, -1}, {0, 0}, {0, 1}};
    for (size_t k = 0; k < 4; ++k)
        blade.coordinates[k].x = std::min(0.96f, t + 0.05f * Distance(blade.positions[k], stalk) / size);

    const Colour colour = isFlower ? petals[i / 6 % 3] : VaryColour(leaf, static_cast<uint32_t>(i), 0.3f);
    vines.Add("Vine", blade.Paint(Colour::White()), colour);
}

/// Darkens the back of a chair towards the seat.
Colour ShadeChairBack(Vector3 position, Vector3) {
    return Dim(Colour::White(), 0.72f + 0.7f * (position.y - 0.47f));
}

/// Adds one side of a chair's back: a rounded board. `layer`: its distance from the middle of the back.
void AddChairBack(Prop& chair, float layer, bool isRear, Colour colour) {
    constexpr Vector2 Outline[] = {{-0.23f, -0.22f}, {-0.235f, 0.11f}, {-0.13f, 0.22f},
                                   {0.13f, 0.22f},   {0.235f, 0.11f},  {0.23f, -0.22f}};
    Surface board;
    // The board leans back a little, so its z grows with its height.
    for (const Vector2& p : Outline) board.Add({p.x, 0.69f + p.y, 0.237f + 0.10f * p.y + layer});
    for (uint32_t i = 1; i < 5; ++i) board.AddTriangle(0, i, i + 1);
    if (isRear) board.Flip();
    board.normals.assign(board.VertexCount(), {0, isRear ? 0.25f : 0, isRear ? 0.97f : -1});
    board.Paint(ShadeChairBack);
    chair.Add("Smooth", std::move(board), colour);
}

}  // namespace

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

Prop StageHouse() {
    Prop stage{"StageHouse", {}};
    AddHoops(stage);
    AddPlatform(stage);
    AddScreen(stage);
    // Paper lanterns hang in the first hoop, higher in the middle.
    for (int i = 0; i < 7; ++i) {
        const float x = 2.6f * (i - 3), inner = HoopRadius - 0.6f;
        const float top = HoopMiddle + std::sqrt(inner * inner - x * x),
                    middle = top - 1.25f - 0.25f * (i % 2);
        stage.Add("Smooth",
                  Panel({x - 0.012f, middle, HoopFront + 0.25f}, {0, top - middle, 0}, {0.024f, 0, 0}),
                  Board);
        stage.Add(PaperLantern(0.42f, 0.46f, {1.0f, 0.45f, 0.25f, 1}),
                  Matrix::Compose({x, middle, HoopFront + 0.25f}, {}, Vector3::One()));
    }
    return stage;
}

Prop Vines() {
    Prop vines{"Vines", {}};
    for (const float side : {-1.0f, 1.0f}) {
        for (int stem = 0; stem < VineStems; ++stem) AddVineStem(vines, side, stem);
        for (int i = 0; i < VineLeaves; ++i) AddVineLeaf(vines, side, i);
    }
    return vines;
}

Prop Gong() {
    Prop gong{"Gong", {}};
    const float half = GongRadius + 0.22f, top = GongMiddle + GongRadius + 0.35f;
    // The frame: two posts, each on a foot, and a beam across their tops.
    for (const float side : {-1.0f, 1.0f}) {
        gong.Add("Smooth", Slab({side * half - 0.06f, 0, -0.06f}, {side * half + 0.06f, top, 0.06f}),
                 Lacquer);
        gong.Add("Smooth", Slab({side * half - 0.08f, 0, -0.45f}, {side * half + 0.08f, 0.12f, 0.45f}),
                 Lacquer);
    }
    gong.Add("Smooth", Slab({-half - 0.25f, top - 0.12f, -0.07f}, {half + 0.25f, top + 0.04f, 0.07f}),
             Lacquer);

    // The disc. Lathe() makes it lie flat, so turn it upright.
    const auto upright = Matrix::Compose({0, GongMiddle, 0}, Quaternion::Euler({-90, 0, 0}), Vector3::One());
    gong.Add("Smooth",
             Lathe({{GongRadius, -0.06f},
                    {GongRadius, 0.04f},
                    {GongRadius * 0.82f, 0.06f},
                    {0.2f, 0.06f},
                    {0, 0.10f}},
                   20, 30)
                 .Transform(upright),
             Bronze);
    gong.AddBoxCollider({-half, 0, -0.2f}, {half, top, 0.2f});
    return gong;
}

Prop LightBeams() {
    Prop beams{"ShowBeams", {}};
    const Colour colours[] = {{0.30f, 0.22f, 0.10f, 1}, {0.26f, 0.10f, 0.16f, 1}, {0.08f, 0.16f, 0.28f, 1}};
    for (int i = 0; i < 6; ++i) {
        const float side = i < 3 ? -1.0f : 1.0f, step = static_cast<float>(i % 3);
        const Vector3 from = PointOnHoop(HoopRadius - 0.8f, 90 - side * (30 + 12 * step), HoopFront + 0.6f);
        // Keep each beam on one side of the stage, so that it doesn't cross the screen in the middle.
        const Vector3 to{side * (8.4f + 0.35f * step), StageHeight + 0.02f, -3.0f + step};
        const Vector3 way = to - from, across = Cross(way, Vector3{0, 0, 1}).Normalised();
        // The beam is brightest along its middle, and transparent at both edges.
        Surface beam = MakeGrid(3, 4, [&](int column, int row) {
            const float t = static_cast<float>(row) / 3;
            return from + way * t + across * (static_cast<float>(1 - column) * Lerp(0.22f, 1.7f, t));
        });
        beam.ComputeNormals();
        const bool showsBack = beam.normals.front().z > 0;
        if (showsBack) beam.Flip().ComputeNormals();
        const Colour colour = colours[i % 3];
        beam.Paint([&](Vector3 p, Vector3) {
            const float along = Dot(p - from, way) / way.SquaredLength();
            const bool isMiddle = Distance(p, from + way * along) < 0.01f;
            return ToUnlitColour(colour * (isMiddle ? 1.3f * (1 - 0.85f * along) : 0.0f));
        });
        beams.Add("Shine", std::move(beam));

        // The spot of light on the floor.
        Surface pool = Lathe({{1.7f, 0}, {0, 0}}, 14).Move(to);
        pool.Paint([&](Vector3 p, Vector3) {
            return ToUnlitColour(colour * engine::Clamp01(1 - Distance(p, to) / 1.7f));
        });
        beams.Add("Shine", std::move(pool));
    }
    return beams;
}

Prop Gate() {
    Prop gate{"Gate", {}};
    const float half = GateWidth / 2, top = 4.5f;
    // Two posts on stone feet, each with a lantern on its outer side.
    for (const float side : {-1.0f, 1.0f}) {
        const float x = side * half;
        gate.Add("Rough", Slab({x - 0.3f, 0, -0.3f}, {x + 0.3f, 0.3f, 0.3f}), Stone);
        gate.Add("Smooth", Slab({x - 0.16f, 0.3f, -0.16f}, {x + 0.16f, top, 0.16f}), Lacquer);
        gate.Add(PaperLantern(0.26f, 0.30f, {1.0f, 0.55f, 0.30f, 1}),
                 Matrix::Compose({x + side * 0.62f, 3.5f, -0.1f}, {}, Vector3::One()));
        gate.AddBoxCollider({x - 0.3f, 0, -0.3f}, {x + 0.3f, top, 0.3f});
    }

    // Two beams between the posts, and the board between these beams.
    gate.Add("Smooth", Slab({-half - 0.9f, top - 0.35f, -0.12f}, {half + 0.9f, top - 0.12f, 0.12f}), Lacquer);
    gate.Add("Smooth", Slab({-half, 2.95f, -0.10f}, {half, 3.12f, 0.10f}), Lacquer);
    gate.Add("Smooth",
             Slab({-BoardWidth / 2, BoardMiddle - BoardHeight / 2, -0.05f},
                  {BoardWidth / 2, BoardMiddle + BoardHeight / 2, 0.06f}),
             {0.14f, 0.10f, 0.10f, 1});

    // A small roof of two slopes whose ends turn up.
    for (const float side : {-1.0f, 1.0f}) {
        Surface slope = MakeGrid(9, 3, [&](int column, int row) {
            const float across = -1 + column / 4.0f, down = row / 2.0f;
            return Vector3{across * side * (half + 1.25f),
                           top + 0.55f - 0.62f * std::sqrt(down) + 0.35f * std::pow(std::fabs(across), 4.0f),
                           side * 0.85f * down};
        });
        gate.Add("Rough", slope.ComputeNormals(60).Paint(Colour::White()), Tiles);
        gate.Add("Rough",
                 Surface(slope).Flip().Move({0, -0.05f, 0}).ComputeNormals(60).Paint(Colour::White()),
                 Oak * 0.7f);
    }
    return gate;
}

Prop Chair() {
    Prop chair{"Chair", {}};
    const Colour wood{0.58f, 0.36f, 0.24f, 1}, cloth{0.66f, 0.20f, 0.17f, 1};
    chair.Add("Soft", Panel({-0.23f, 0.39f, -0.22f}, {0, 0.06f, 0}, {0.46f, 0, 0}), cloth);
    chair.Add("Soft", Panel({-0.23f, 0.45f, -0.22f}, {0, 0, 0.44f}, {0.46f, 0, 0}), cloth);
    // The back of the chair, which people see from the row behind: a rounded frame with three slats.
    AddChairBack(chair, -0.02f, /*isRear=*/false, cloth);
    AddChairBack(chair, 0.02f, /*isRear=*/true, wood);
    for (const float x : {-0.115f, 0.0f, 0.115f}) {
        const float high = x == 0 ? 0.35f : 0.33f;
        Surface slat = Panel({x + 0.047f, 0.51f, 0.243f}, {0, high, 0.1f * high}, {-0.094f, 0, 0});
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
