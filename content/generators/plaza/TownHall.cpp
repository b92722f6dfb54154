#include <algorithm>
#include <cmath>

#include "content/generators/plaza/Building.h"
#include "content/generators/plaza/Facade.h"
#include "content/generators/plaza/Palette.h"

namespace content {

namespace {

/// Dimensions of the hall and heights of its parts, in metres.
constexpr float HallHalfWidth = 11, HallDepth = 9, ArcadeHeight = 4.6f, EavesHeight = 9.4f;
/// Size of an arch, and depth of the passage between the arches and the doors, in metres.
constexpr float ArchWidth = 2, ArchHeight = 3.55f, PassageDepth = 2;
/// The front is divided into seven bays: sections of equal width, each with an arch. `FirstBayX` is the x of
/// the first one's middle.
constexpr int Bays = 7;
constexpr float FirstBayX = -8.85f, BayWidth = 2.95f;

/// Adds a moulding to the wall at z = 0: a raised band around the top of an arch. The top is a semicircle
/// with its middle at (`x`, `y`).
void AddArchMoulding(Prop& prop, float x, float y, float radius) {
    const float outerRadius = radius + 0.16f, frontZ = -0.05f;
    constexpr int Pieces = 12;
    Surface moulding;
    for (int i = 0; i <= Pieces; ++i) {
        // Three points across the moulding: its inner edge, its outer edge, and the wall behind that.
        const float angle = FullCircle / 2 * i / Pieces, cosine = std::cos(angle), sine = std::sin(angle);
        moulding.Add({x + cosine * radius, y + sine * radius, frontZ});
        moulding.Add({x + cosine * outerRadius, y + sine * outerRadius, frontZ});
        moulding.Add({x + cosine * outerRadius, y + sine * outerRadius, 0});
        if (i == 0) continue;  // there are no previous points yet
        const auto current = static_cast<uint32_t>(i * 3), previous = current - 3;
        moulding.AddQuad(previous, current, current + 1, previous + 1);
        moulding.AddQuad(previous + 1, current + 1, current + 2, previous + 2);
    }
    prop.Add("Rough", moulding.ComputeNormals(/*creaseDegrees=*/40).Paint(Colour::White()), Trim);
}

/// Turns an opening into an arch: fills its upper corners, so that the top is a semicircle.
void AddArch(Prop& prop, const Opening& hole, Colour colour) {
    // `middleX`, `middleY`: the middle of the semicircle.
    const float radius = hole.width / 2, middleX = hole.left + radius, top = hole.bottom + hole.height,
                middleY = top - radius;
    constexpr int Pieces = 6;
    for (const float side : {-1.0f, 1.0f}) {
        // `upperCorner`: the wall in the upper corner, as a fan of triangles. `underside`: the inside of the
        // arch, as a strip with two vertices for each piece.
        Surface upperCorner, underside;
        upperCorner.Add({middleX + side * radius, top, 0});
        for (int i = 0; i <= Pieces; ++i) {
            const float angle = QuarterCircle * i / Pieces;
            const Vector3 position{middleX + side * radius * std::cos(angle),
                                   middleY + radius * std::sin(angle), 0};
            upperCorner.Add(position);
            underside.Add(position);
            underside.Add(position + Vector3{0, 0, 0.45f});
        }
        for (uint32_t i = 1; i <= Pieces; ++i) {
            upperCorner.AddTriangle(0, i, i + 1);
            underside.AddQuad(i * 2 - 2, i * 2, i * 2 + 1, i * 2 - 1);
        }
        // The left side is a mirror image of the right one, so its triangles face the wrong way.
        if (side < 0) {
            upperCorner.Flip();
            underside.Flip();
        }
        prop.Add("Rough", upperCorner.ComputeNormals(), colour);
        prop.Add("Rough", underside.ComputeNormals(), Trim);
    }
    AddArchMoulding(prop, middleX, middleY, radius);
}

/// Adds seven arches, and behind them a passage with seven glazed doors.
void AddArcade(Prop& hall) {
    std::vector<Opening> arches, doors;
    for (int i = 0; i < Bays; ++i) {
        arches.push_back({FirstBayX + i * BayWidth - ArchWidth / 2, 0, ArchWidth, ArchHeight});
        doors.push_back({FirstBayX + i * BayWidth - 0.75f, 0, 1.5f, 2.9f});
    }

    Prop front;
    AddWall(front, "Rough", -HallHalfWidth, HallHalfWidth, 0, ArcadeHeight, arches, HallWall);
    for (const Opening& arch : arches) AddArch(front, arch, HallWall);
    hall.Add(front, Matrix::Compose({}, {}, Vector3::One()));
    // Add the same wall again, turned by 180 degrees, for people who walk behind the arches. Its openings
    // meet those of the front, so the distance between the two walls is twice the depth of an opening.
    hall.Add(front, Matrix::Compose({0, 0, 2 * WallDepth}, Quaternion::Euler({0, 180, 0}), Vector3::One()));

    // The wall with the doors. The doors show pictures of lit rooms, like windows.
    Prop inner;
    AddWall(inner, "Rough", -HallHalfWidth, HallHalfWidth, 0, ArcadeHeight, doors, HallWall * 0.95f);
    for (size_t i = 0; i < doors.size(); ++i) {
        const int litPicture = static_cast<int>(i * 2 % FirstDarkWindow);  // neighbours get different ones
        AddWindow(inner, doors[i], litPicture, {0.34f, 0.26f, 0.22f, 1}, /*columns=*/2, /*rows=*/4);
    }
    hall.Add(inner, Matrix::Compose({0, 0, PassageDepth}, {}, Vector3::One()));

    // The ceiling and the floor of the passage, and the walls at both ends.
    hall.Add(
        "Rough",
        Panel({-HallHalfWidth, ArcadeHeight - 0.3f, 0.1f}, {2 * HallHalfWidth, 0, 0}, {0, 0, PassageDepth},
              /*pieces=*/8, /*rows=*/1),
        Trim);
    hall.Add("Rough",
             Panel({-HallHalfWidth, 0.01f, 0}, {0, 0, PassageDepth}, {2 * HallHalfWidth, 0, 0}, /*pieces=*/1,
                   /*rows=*/8),
             Trim * 0.8f);
    for (const float side : {-1.0f, 1.0f}) {
        // Both walls face the passage. They are 2 cm farther in than the ends of the hall. Otherwise, the
        // walls of the neighbouring houses would show through.
        Surface wall =
            Panel({(HallHalfWidth - 0.02f) * side, 0, 0}, {0, ArcadeHeight, 0}, {0, 0, PassageDepth},
                  /*pieces=*/2, /*rows=*/1);
        hall.Add("Rough", side > 0 ? wall.Flip() : wall, HallWall * 0.95f);
    }

    for (int i = 1; i < Bays; ++i) AddWallLamp(hall, FirstBayX + (i - 0.5f) * BayWidth, 2.2f);
}

/// Adds the roof: four slopes of copper.
void AddHallRoof(Prop& hall) {
    // `ridgeInset`: distance from the ends of the hall to those of the ridge.
    const float eavesY = EavesHeight + 0.25f, ridgeY = eavesY + 2.7f, ridgeInset = 4.0f;
    Surface roof;
    // The four corners of the eaves, then both ends of the ridge.
    for (const Vector3& position :
         {Vector3{-HallHalfWidth - 0.2f, eavesY, -0.3f}, Vector3{HallHalfWidth + 0.2f, eavesY, -0.3f},
          Vector3{HallHalfWidth + 0.2f, eavesY, HallDepth + 0.2f},
          Vector3{-HallHalfWidth - 0.2f, eavesY, HallDepth + 0.2f},
          Vector3{-HallHalfWidth + ridgeInset, ridgeY, HallDepth / 2},
          Vector3{HallHalfWidth - ridgeInset, ridgeY, HallDepth / 2}})
        roof.Add(position);
    roof.AddQuad(0, 4, 5, 1);
    roof.AddTriangle(1, 5, 2);
    roof.AddQuad(2, 5, 4, 3);
    roof.AddTriangle(3, 4, 0);
    hall.Add("Rough", roof.ComputeNormals(/*creaseDegrees=*/20).Paint(Colour::White()), Copper);
}

/// Adds the wall above the arcade, with a window in each bay.
void AddUpperWindows(Prop& hall) {
    std::vector<Opening> holes;
    for (int i = 0; i < Bays; ++i)
        holes.push_back({FirstBayX + i * BayWidth - 0.6f, ArcadeHeight + 0.9f, 1.2f, 2.9f});
    AddWall(hall, "Rough", -HallHalfWidth, HallHalfWidth, ArcadeHeight, EavesHeight, holes, HallWall);
    for (size_t i = 0; i < holes.size(); ++i) {
        const int litPicture = static_cast<int>((i * 3 + 1) % FirstDarkWindow);  // neighbours differ
        AddWindow(hall, holes[i], litPicture, Trim, /*columns=*/2, /*rows=*/4);
        // The sill, and a small gable above the window.
        AddBar(hall, "Rough", {holes[i].left - 0.2f, holes[i].bottom - 0.12f, -0.12f},
               {holes[i].left + 1.4f, holes[i].bottom, 0.02f}, Trim, /*bevel=*/0.02f);
        hall.Add("Rough",
                 Extrude({{holes[i].left - 0.18f, holes[i].bottom + 2.98f},
                          {holes[i].left + 0.6f, holes[i].bottom + 3.34f},
                          {holes[i].left + 1.38f, holes[i].bottom + 2.98f}},
                         /*back=*/-0.10f, /*front=*/0),
                 Trim);
    }
}

/// Adds the upper floor, the pillars on the front, all outer walls except the arcade, and the roof.
void AddUpperFloor(Prop& hall) {
    AddUpperWindows(hall);

    // A band above the arches, and the cornice below the roof.
    AddBar(hall, "Rough", {-HallHalfWidth - 0.1f, ArcadeHeight - 0.10f, -0.16f},
           {HallHalfWidth + 0.1f, ArcadeHeight + 0.14f, 0.02f}, Trim, /*bevel=*/0.03f);
    AddBar(hall, "Rough", {-HallHalfWidth - 0.25f, EavesHeight - 0.05f, -0.38f},
           {HallHalfWidth + 0.25f, EavesHeight + 0.25f, HallDepth + 0.2f}, Trim, /*bevel=*/0.04f);

    // Flat pillars between the bays, each on a base.
    for (int i = 0; i <= Bays; ++i) {
        const float x = FirstBayX + (i - 0.5f) * BayWidth;
        AddBar(hall, "Rough", {x - 0.18f, 0, -0.07f}, {x + 0.18f, EavesHeight, 0.02f}, Trim * 0.98f,
               /*bevel=*/0.015f);
        AddBar(hall, "Rough", {x - 0.25f, 0, -0.12f}, {x + 0.25f, 0.40f, 0.02f}, Trim * 0.94f,
               /*bevel=*/0.015f);
    }

    // The side walls and the back, which face outwards.
    for (const float side : {-1.0f, 1.0f}) {
        Surface wall = Panel({HallHalfWidth * side, 0, 0}, {0, EavesHeight, 0}, {0, 0, HallDepth},
                             /*pieces=*/5, /*rows=*/4);
        hall.Add("Rough", side > 0 ? wall : wall.Flip(), HallWall * 0.95f);
    }
    hall.Add("Rough", Panel({HallHalfWidth, 0, HallDepth}, {0, EavesHeight, 0}, {-2 * HallHalfWidth, 0, 0}),
             HallWall * 0.95f);

    AddHallRoof(hall);
}

/// Returns a clock for a wall that faces z < 0: a bright disc with twelve strokes and two hands.
Prop ClockFace() {
    Prop clock;
    // Lathe() makes discs that lie on the ground. This puts them up, so that they face z < 0.
    const auto upright = Matrix::Compose({}, Quaternion::Euler({-90, 0, 0}), Vector3::One());
    constexpr int Sides = 24;

    // The disc, and the ring around it.
    clock.AddUnlit(Lathe({{1.02f, 0.02f}, {0, 0.03f}}, Sides).Transform(upright), Lit);
    clock.Add("Rough",
              Lathe({{1.26f, 0}, {1.26f, 0.12f}, {1.16f, 0.17f}, {1.02f, 0.10f}, {1.02f, 0.02f}}, Sides,
                    /*creaseDegrees=*/40)
                  .Transform(upright),
              Trim);

    // Adds a black stroke: the mark of an hour, or a hand. `start`, `end`: distances from the clock's middle.
    const auto addStroke = [&](float degrees, float start, float end, float halfWidth) {
        const Quaternion turned = Quaternion::Euler({0, 0, degrees});
        clock.Add("Flat",
                  Slab({-halfWidth, start, -0.07f}, {halfWidth, end, -0.045f})
                      .Transform(Matrix::Compose({}, turned, Vector3::One())),
                  BlackIron);
    };
    for (int hour = 0; hour < 12; ++hour) {
        const bool isQuarter = hour % 3 == 0;
        addStroke(hour * 30.0f, 0.78f, 0.94f, isQuarter ? 0.045f : 0.022f);
    }
    // The hands show 7:20. Seen from the front, angles run counterclockwise.
    addStroke(-220, -0.10f, 0.52f, 0.045f);
    addStroke(-120, -0.14f, 0.80f, 0.028f);
    return clock;
}

/// Adds one side of the tower: a wall with a louvred window, and a clock below the window.
void AddClockSide(Prop& wall, float halfWidth, float bottom, float top) {
    const Opening louvre{.left = -0.55f, .bottom = top - 2.2f, .width = 1.1f, .height = 1.7f};
    AddWall(wall, "Rough", -halfWidth, halfWidth, bottom, top, {louvre}, HallWall);
    // The bars between the seven rows of panes look like the louvre's slats.
    AddWindow(wall, louvre, /*picture=*/2, {0.34f, 0.40f, 0.40f, 1}, /*columns=*/1, /*rows=*/7);

    // The tower's corners, and a band between the window and the clock.
    for (const float x : {-halfWidth, halfWidth - 0.3f})
        AddBar(wall, "Rough", {x, bottom, -0.06f}, {x + 0.3f, top, 0.02f}, Trim, /*bevel=*/0.015f);
    AddBar(wall, "Rough", {-halfWidth - 0.12f, top - 2.65f, -0.14f}, {halfWidth + 0.12f, top - 2.45f, 0.02f},
           Trim, /*bevel=*/0.02f);
    wall.Add(ClockFace(), Matrix::Compose({0, top - 4.05f, -0.02f}, {}, Vector3::One()));
}

/// Adds the clock tower, which stands on the upper floor.
void AddTower(Prop& hall) {
    const float halfWidth = 2.0f, middleZ = 1.75f, bottom = EavesHeight + 0.2f, top = 16.6f;
    Prop tower;
    for (int side = 0; side < 4; ++side) {
        Prop wall;
        const Quaternion turned = Quaternion::Euler({0, 90.0f * side, 0});
        const Matrix place = Matrix::Compose(turned * Vector3{0, 0, -halfWidth}, turned, Vector3::One());

        // The back of the tower has no clock, since nobody gets behind the town hall.
        const bool isBack = side == 2;
        if (isBack) {
            AddWall(wall, "Rough", -halfWidth, halfWidth, bottom, top, {}, HallWall);
        } else {
            AddClockSide(wall, halfWidth, bottom, top);
        }
        tower.Add(wall, place);
    }

    // The cornice, the copper roof, and the golden point on top. The roof has eight sides. It's turned by
    // half a side, so that four of them are parallel to the tower's walls.
    AddBar(tower, "Rough", {-halfWidth - 0.3f, top, -halfWidth - 0.3f},
           {halfWidth + 0.3f, top + 0.35f, halfWidth + 0.3f}, Trim, /*bevel=*/0.05f);
    tower.Add("Rough",
              Lathe({{2.2f, top + 0.35f},
                     {2.95f, top + 0.35f},
                     {1.9f, top + 1.5f},
                     {1.35f, top + 2.1f},
                     {1.25f, top + 2.6f},
                     {0.55f, top + 4.6f},
                     {0.06f, top + 6.4f},
                     {0, top + 6.4f}},
                    /*sides=*/8, /*creaseDegrees=*/25)
                  .Transform(Matrix::Compose({}, Quaternion::Euler({0, 22.5f, 0}), {0.95f, 1, 0.95f})),
              Copper);
    tower.Add("Flat",
              Lathe({{0.03f, top + 6.3f},
                     {0.03f, top + 6.7f},
                     {0.13f, top + 6.8f},
                     {0.13f, top + 6.95f},
                     {0.03f, top + 7.05f},
                     {0.015f, top + 7.9f},
                     {0, top + 7.9f}},
                    /*sides=*/8, /*creaseDegrees=*/50),
              {0.86f, 0.70f, 0.40f, 1});

    hall.Add(tower, Matrix::Compose({0, 0, middleZ}, {}, Vector3::One()));
}

}  // namespace

/// Returns the town hall: a hall with arches, and a clock tower.
Prop TownHall() {
    Prop hall{.name = "TownHall"};
    AddArcade(hall);
    AddUpperFloor(hall);
    AddTower(hall);
    AddTownName(hall, {0, ArcadeHeight + 0.50f, -0.10f}, /*width=*/6.6f);

    // People can walk below the arches, so the colliders leave this space free: the building behind it, the
    // upper floor above it, the walls at its ends, and the pillars in front.
    constexpr float TowerTop = 17;
    hall.AddBoxCollider({-HallHalfWidth, 0, PassageDepth}, {HallHalfWidth, TowerTop, HallDepth});
    hall.AddBoxCollider({-HallHalfWidth, ArchHeight, 0}, {HallHalfWidth, TowerTop, PassageDepth});
    for (const float x : {-HallHalfWidth, HallHalfWidth - 0.1f})
        hall.AddBoxCollider({x, 0, 0}, {x + 0.1f, ArchHeight, PassageDepth});
    for (int i = 0; i <= Bays; ++i) {
        const float x = FirstBayX + (i - 0.5f) * BayWidth, halfPillar = BayWidth / 2 - ArchWidth / 2;
        hall.AddBoxCollider({i == 0 ? -HallHalfWidth : x - halfPillar, 0, 0},
                            {i == Bays ? HallHalfWidth : x + halfPillar, ArchHeight, 2 * WallDepth});
    }
    return hall.BakeOcclusion(/*reach=*/2.5f);
}

}  // namespace content
