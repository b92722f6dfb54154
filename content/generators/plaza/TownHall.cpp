#include <algorithm>
#include <cmath>

#include "content/generators/plaza/Building.h"
#include "content/generators/plaza/Facade.h"
#include "content/generators/plaza/Palette.h"

namespace content {

namespace {

constexpr float Half = 11, Deep = 9, Arcade = 4.6f, Eaves = 9.4f;
/// The front is divided into seven bays: sections of equal width, each with an arch. `FirstBay` is the x of
/// the first one's middle, `Bay` the distance from one to the next.
constexpr int Bays = 7;
constexpr float FirstBay = -8.85f, Bay = 2.95f;

/// Adds a moulding along a semicircle above `centre`.
void AddArchMoulding(Prop& prop, Vector3 centre, float radius) {
    const float x = centre.x, y = centre.y;
    constexpr int Pieces = 12;
    Surface moulding;
    for (int i = 0; i <= Pieces; ++i) {
        // Three points across the moulding: its inner edge, its outer edge, and the wall behind that.
        const float turn = 3.1415927f * i / Pieces, c = std::cos(turn), s = std::sin(turn);
        moulding.Add({x + c * radius, y + s * radius, -0.05f});
        moulding.Add({x + c * (radius + 0.16f), y + s * (radius + 0.16f), -0.05f});
        moulding.Add({x + c * (radius + 0.16f), y + s * (radius + 0.16f), 0});
        if (i == 0) continue;
        const auto here = static_cast<uint32_t>(i * 3), last = here - 3;
        moulding.AddQuad(last, here, here + 1, last + 1);
        moulding.AddQuad(last + 1, here + 1, here + 2, last + 2);
    }
    prop.Add("Rough", moulding.ComputeNormals(40).Paint(Colour::White()), Trim);
}

/// Turns an opening into an arch: fills its upper corners, so that the top is a semicircle.
void AddArch(Prop& prop, const Opening& hole, Colour colour) {
    const float radius = hole.width / 2, x = hole.left + radius, top = hole.bottom + hole.height,
                y = top - radius;
    constexpr int Pieces = 6;
    for (const float side : {-1.0f, 1.0f}) {
        // `corner`: the wall in the upper corner, a fan of triangles. `under`: the underside of the arch.
        Surface corner, under;
        corner.Add({x + side * radius, top, 0});
        for (int i = 0; i <= Pieces; ++i) {
            const float turn = 1.5707963f * i / Pieces;
            const Vector3 position{x + side * radius * std::cos(turn), y + radius * std::sin(turn), 0};
            corner.Add(position);
            under.Add(position);
            under.Add(position + Vector3{0, 0, 0.45f});
        }
        for (uint32_t i = 1; i <= Pieces; ++i) {
            corner.AddTriangle(0, i, i + 1);
            under.AddQuad(i * 2 - 2, i * 2, i * 2 + 1, i * 2 - 1);
        }
        if (side < 0) {
            corner.Flip();
            under.Flip();
        }
        prop.Add("Rough", corner.ComputeNormals(), colour);
        prop.Add("Rough", under.ComputeNormals(), Trim);
    }
    AddArchMoulding(prop, {x, y, 0}, radius);
}

/// Adds seven arches, with lit doors and windows behind them.
void AddArcade(Prop& hall) {
    std::vector<Opening> arches, doors;
    for (int i = 0; i < Bays; ++i) {
        arches.push_back({FirstBay + i * Bay - 1.0f, 0, 2.0f, 3.55f});
        doors.push_back({FirstBay + i * Bay - 0.75f, 0, 1.5f, 2.9f});
    }

    Prop front;
    AddWall(front, "Rough", -Half, Half, 0, Arcade, arches, HallWall);
    for (const Opening& arch : arches) AddArch(front, arch, HallWall);
    hall.Add(front, Matrix::Compose({}, {}, Vector3::One()));
    // Add the same wall again, turned by 180 degrees, for people who walk behind the arches. Its openings
    // meet those of the front, so the distance between the two walls is twice the depth of an opening.
    hall.Add(front, Matrix::Compose({0, 0, 2 * WallDepth}, Quaternion::Euler({0, 180, 0}), Vector3::One()));

    // The wall with the doors, 2 m behind the arches.
    Prop inner;
    AddWall(inner, "Rough", -Half, Half, 0, Arcade, doors, HallWall * 0.95f);
    for (size_t i = 0; i < doors.size(); ++i)
        AddWindow(inner, doors[i], static_cast<int>(i * 2 % FirstDarkWindow), {0.34f, 0.26f, 0.22f, 1}, 2, 4);
    hall.Add(inner, Matrix::Compose({0, 0, 2.0f}, {}, Vector3::One()));

    // The ceiling and the floor between the two walls, and the walls at both ends.
    hall.Add("Rough", Panel({-Half, Arcade - 0.3f, 0.1f}, {2 * Half, 0, 0}, {0, 0, 2}, 8, 1), Trim);
    hall.Add("Rough", Panel({-Half, 0.01f, 0}, {0, 0, 2}, {2 * Half, 0, 0}, 1, 8), Trim * 0.8f);
    for (const float end : {-1.0f, 1.0f}) {
        // Move the end walls inwards a little. Otherwise, the walls of the houses next to them would show
        // through.
        Surface wall = Panel({(Half - 0.02f) * end, 0, 0}, {0, Arcade, 0}, {0, 0, 2}, 2, 1);
        hall.Add("Rough", end > 0 ? wall.Flip() : wall, HallWall * 0.95f);
    }

    for (int i = 1; i < Bays; ++i) AddWallLamp(hall, FirstBay + (i - 0.5f) * Bay, 2.2f);
}

/// Adds the roof: four slopes of copper.
void AddHallRoof(Prop& hall) {
    // `y`, `ridge`: heights of the slopes' lower and upper edges. `in`: distance from the ends of the hall to
    // those of the ridge.
    const float y = Eaves + 0.25f, ridge = y + 2.7f, in = 4.0f;
    Surface roof;
    // The four corners of the eaves, then both ends of the ridge.
    for (const Vector3& position :
         {Vector3{-Half - 0.2f, y, -0.3f}, Vector3{Half + 0.2f, y, -0.3f},
          Vector3{Half + 0.2f, y, Deep + 0.2f}, Vector3{-Half - 0.2f, y, Deep + 0.2f},
          Vector3{-Half + in, ridge, Deep / 2}, Vector3{Half - in, ridge, Deep / 2}})
        roof.Add(position);
    roof.AddQuad(0, 4, 5, 1);
    roof.AddTriangle(1, 5, 2);
    roof.AddQuad(2, 5, 4, 3);
    roof.AddTriangle(3, 4, 0);
    hall.Add("Rough", roof.ComputeNormals(20).Paint(Colour::White()), Copper);
}

void AddUpperFloor(Prop& hall) {
    std::vector<Opening> holes;
    for (int i = 0; i < Bays; ++i) holes.push_back({FirstBay + i * Bay - 0.6f, Arcade + 0.9f, 1.2f, 2.9f});
    AddWall(hall, "Rough", -Half, Half, Arcade, Eaves, holes, HallWall);
    for (size_t i = 0; i < holes.size(); ++i) {
        AddWindow(hall, holes[i], static_cast<int>((i * 3 + 1) % FirstDarkWindow), Trim, 2, 4);
        // The sill, and a small gable above the window.
        AddBar(hall, "Rough", {holes[i].left - 0.2f, holes[i].bottom - 0.12f, -0.12f},
               {holes[i].left + 1.4f, holes[i].bottom, 0.02f}, Trim, 0.02f);
        hall.Add("Rough",
                 Extrude({{holes[i].left - 0.18f, holes[i].bottom + 2.98f},
                          {holes[i].left + 0.6f, holes[i].bottom + 3.34f},
                          {holes[i].left + 1.38f, holes[i].bottom + 2.98f}},
                         -0.10f, 0),
                 Trim);
    }

    // A band above the arches, and the cornice below the roof.
    AddBar(hall, "Rough", {-Half - 0.1f, Arcade - 0.10f, -0.16f}, {Half + 0.1f, Arcade + 0.14f, 0.02f}, Trim,
           0.03f);
    AddBar(hall, "Rough", {-Half - 0.25f, Eaves - 0.05f, -0.38f}, {Half + 0.25f, Eaves + 0.25f, Deep + 0.2f},
           Trim, 0.04f);

    // Flat pillars between the bays, each on a base.
    for (int i = 0; i <= Bays; ++i) {
        const float x = FirstBay + (i - 0.5f) * Bay;
        AddBar(hall, "Rough", {x - 0.18f, 0, -0.07f}, {x + 0.18f, Eaves, 0.02f}, Trim * 0.98f, 0.015f);
        AddBar(hall, "Rough", {x - 0.25f, 0, -0.12f}, {x + 0.25f, 0.40f, 0.02f}, Trim * 0.94f, 0.015f);
    }

    // The side walls and the back.
    for (const float side : {-1.0f, 1.0f}) {
        Surface wall = Panel({Half * side, 0, 0}, {0, Eaves, 0}, {0, 0, Deep}, 5, 4);
        hall.Add("Rough", side > 0 ? wall : wall.Flip(), HallWall * 0.95f);
    }
    hall.Add("Rough", Panel({Half, 0, Deep}, {0, Eaves, 0}, {-2 * Half, 0, 0}), HallWall * 0.95f);

    AddHallRoof(hall);
}

/// Returns a clock for a wall that faces z < 0: a bright disc with twelve strokes and two hands.
Prop ClockFace() {
    Prop clock;
    const auto upright = Matrix::Compose({}, Quaternion::Euler({-90, 0, 0}), Vector3::One());
    constexpr int Sides = 24;

    // The disc, and the ring around it.
    clock.AddUnlit(Lathe({{1.02f, 0.02f}, {0, 0.03f}}, Sides).Transform(upright), Lit);
    clock.Add("Rough",
              Lathe({{1.26f, 0}, {1.26f, 0.12f}, {1.16f, 0.17f}, {1.02f, 0.10f}, {1.02f, 0.02f}}, Sides, 40)
                  .Transform(upright),
              Trim);

    // Adds a stroke that runs from the distance `from` to the distance `to` from the middle. `half` is half
    // its width.
    const auto addStroke = [&](float turn, float from, float to, float half) {
        const Quaternion turned = Quaternion::Euler({0, 0, turn});
        clock.Add("Flat",
                  Slab({-half, from, -0.07f}, {half, to, -0.045f})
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

void AddTower(Prop& hall) {
    // `half`: half the width of the tower. `middle`: z of its middle.
    const float half = 2.0f, middle = 1.75f, bottom = Eaves + 0.2f, top = 16.6f;
    Prop tower;
    for (int side = 0; side < 4; ++side) {
        Prop face;
        const Quaternion turned = Quaternion::Euler({0, 90.0f * side, 0});
        const Matrix place = Matrix::Compose(turned * Vector3{0, 0, -half}, turned, Vector3::One());

        // The back of the tower has no clock, since nobody gets behind the town hall.
        const bool isBack = side == 2;
        if (isBack) {
            AddWall(face, "Rough", -half, half, bottom, top, {}, HallWall);
            tower.Add(face, place);
            continue;
        }

        const Opening louvre{-0.55f, top - 2.2f, 1.1f, 1.7f};
        AddWall(face, "Rough", -half, half, bottom, top, {louvre}, HallWall);
        AddWindow(face, louvre, 2, {0.34f, 0.40f, 0.40f, 1}, 1, 7);
        for (const float x : {-half, half - 0.3f})
            AddBar(face, "Rough", {x, bottom, -0.06f}, {x + 0.3f, top, 0.02f}, Trim, 0.015f);
        AddBar(face, "Rough", {-half - 0.12f, top - 2.65f, -0.14f}, {half + 0.12f, top - 2.45f, 0.02f}, Trim,
               0.02f);
        face.Add(ClockFace(), Matrix::Compose({0, top - 4.05f, -0.02f}, {}, Vector3::One()));
        tower.Add(face, place);
    }

    // The cornice, the copper roof, and the golden point on top.
    AddBar(tower, "Rough", {-half - 0.3f, top, -half - 0.3f}, {half + 0.3f, top + 0.35f, half + 0.3f}, Trim,
           0.05f);
    tower.Add("Rough",
              Lathe({{2.2f, top + 0.35f},
                     {2.95f, top + 0.35f},
                     {1.9f, top + 1.5f},
                     {1.35f, top + 2.1f},
                     {1.25f, top + 2.6f},
                     {0.55f, top + 4.6f},
                     {0.06f, top + 6.4f},
                     {0, top + 6.4f}},
                    8, 25)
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
                    8, 50),
              {0.86f, 0.70f, 0.40f, 1});

    hall.Add(tower, Matrix::Compose({0, 0, middle}, {}, Vector3::One()));
}

}  // namespace

Prop TownHall() {
    Prop hall{"TownHall", {}};
    AddArcade(hall);
    AddUpperFloor(hall);
    AddTower(hall);
    AddTownName(hall, {0, Arcade + 0.50f, -0.10f}, 6.6f);

    // People can walk below the arches, so the colliders leave this space free: the building behind it, the
    // upper floor above it, the walls at its ends, and the pillars in front.
    hall.AddBoxCollider({-Half, 0, 2}, {Half, 17, Deep});
    hall.AddBoxCollider({-Half, 3.55f, 0}, {Half, 17, 2});
    for (const float x : {-Half, Half - 0.1f}) hall.AddBoxCollider({x, 0, 0}, {x + 0.1f, 3.55f, 2});
    for (int i = 0; i <= Bays; ++i) {
        const float x = FirstBay + (i - 0.5f) * Bay, half = Bay / 2 - 1;
        hall.AddBoxCollider({i == 0 ? -Half : x - half, 0, 0},
                            {i == Bays ? Half : x + half, 3.55f, 2 * WallDepth});
    }
    return hall.BakeOcclusion(2.5f);
}

}  // namespace content
