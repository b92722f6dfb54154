#include <algorithm>
#include <cmath>

#include "content/generators/plaza/Furniture.h"
#include "content/generators/shape/Field.h"
#include "content/generators/shape/Noise.h"
#include "content/generators/theatre/Palette.h"
#include "content/generators/theatre/Scenery.h"

namespace content {

namespace {

/// Returns a strip around the stage, between the directions `from` and `to`, in degrees. `inner` and `outer`
/// are its edges, each as (radius, height). The front faces upwards if `outer` has the larger radius, and
/// towards the stage if `outer` is higher.
Surface CurvedStrip(float from, float to, Vector2 inner, Vector2 outer, int pieces, int rows = 1) {
    return MakeGrid(pieces + 1, rows + 1, [&](int column, int row) {
        const float along = static_cast<float>(row) / static_cast<float>(rows);
        // Columns run from `to` to `from`. The other way round, the strip would face the wrong side.
        return SeatingPlan::FromPolar(Lerp(inner.x, outer.x, along),
                                      Lerp(to, from, static_cast<float>(column) / static_cast<float>(pieces)),
                                      Lerp(inner.y, outer.y, along));
    });
}

/// Sets the texture coordinates of a surface that curves around the stage. u runs around the stage, and the
/// texture repeats every `metres`. `outwards` returns v, which grows from the inner edge to the outer one.
void MapAroundStage(Surface& surface, float metres,
                    const std::function<float(float radius, float height)>& outwards) {
    surface.coordinates.clear();
    float averageRadius = 0;
    for (const Vector3& p : surface.positions)
        averageRadius += std::hypot(p.x, p.z) / static_cast<float>(surface.VertexCount());
    for (const Vector3& p : surface.positions) {
        // At the lake, the angle jumps by a full circle. There are no stands there, so nobody sees this seam
        // in the texture.
        const float turn = std::atan2(p.x, -p.z);
        surface.coordinates.push_back({turn * averageRadius / metres, outwards(std::hypot(p.x, p.z), p.y)});
    }
}

/// Adds a surface in one colour, and gives it normals if it has none.
void AddSurface(Prop& prop, const char* material, Surface surface, Colour colour) {
    if (surface.normals.empty()) surface.ComputeNormals(40);
    prop.Add(material, std::move(surface.Paint(Colour::White())), colour);
}

/// Adds the ground around the stage. In the parterre, the area with chairs in front of the stage, it rises.
/// Beside and behind the stage, it is level and ends at the water.
void AddFloor(Prop& grounds) {
    constexpr int Pieces = 72, Rings = 8;
    // Returns the angle between a direction and the middle of the audience.
    const auto fromAudience = [](float bearing) {
        return std::fabs(std::remainder(bearing - SeatingPlan::AudienceDirection, 360.0f));
    };
    Surface floor = MakeGrid(Pieces + 1, Rings + 1, [&](int column, int row) {
        const float bearing = 360.0f - 360.0f * column / Pieces, side = fromAudience(bearing);
        // The ground ends at the near stands or, on the side of the lake, at the quay.
        constexpr float StandsRadius = 32.8f;
        const float edge = Lerp(StandsRadius, QuayRadius, SmoothStep(122, 132, side));
        const float radius = Lerp(StageRadius - 0.4f, edge, static_cast<float>(row) / Rings);
        return SeatingPlan::FromPolar(radius, bearing, SeatingPlan::GroundAt(radius, side));
    });
    floor.ComputeNormals();
    ProjectTexture(floor, 4.8f);
    grounds.Add("Paving", std::move(floor.Paint(Colour::White())), Sand);

    // The quay's wall.
    AddSurface(grounds, "Rough",
               CurvedStrip(SeatingPlan::AudienceDirection + 124, SeatingPlan::AudienceDirection + 236,
                           {QuayRadius, 0}, {QuayRadius + 0.4f, -3}, 14),
               Stone * 0.8f);
}

/// Adds the steps of the near stands. Each has a front, which rises from the step before, and a floor.
void AddNearSteps(Prop& grounds, const SeatingPlan& plan) {
    constexpr float From = SeatingPlan::AudienceDirection - SeatingPlan::StandsHalf,
                    To = SeatingPlan::AudienceDirection + SeatingPlan::StandsHalf;
    constexpr int Pieces = 48;
    float previousFloor = 0;
    for (const SeatingPlan::Row& row : plan.nearRows) {
        const float front = row.radius - SeatingPlan::NearDepth * 0.55f;
        AddSurface(grounds, "Smooth",
                   CurvedStrip(From, To, {front, previousFloor}, {front, row.floor}, Pieces), Oak * 0.72f);
        AddSurface(
            grounds, "Smooth",
            CurvedStrip(From, To, {front, row.floor}, {front + SeatingPlan::NearDepth, row.floor}, Pieces),
            Oak);
        previousFloor = row.floor;
    }
}

/// Adds a grandstand for distant spectators, who are drawn as flat pictures, and the wall below its first
/// row. The grandstand is a slope whose steps are only in its texture. `inner` and `outer`: its lower and its
/// upper edge, as (radius, height). `wallFrom`: height at which the wall begins. `half`: angle from the
/// middle of the audience to each end, in degrees.
void AddSlope(Prop& grounds, Vector2 inner, Vector2 outer, float wallFrom, float half, float rowDepth) {
    const float from = SeatingPlan::AudienceDirection - half, to = SeatingPlan::AudienceDirection + half;
    const int pieces = static_cast<int>(half / 2.5f);
    Surface slope = CurvedStrip(from, to, inner, outer, pieces, 3);
    slope.ComputeNormals();
    MapAroundStage(slope, 2.4f, [&](float radius, float) { return (radius - inner.x) / rowDepth; });
    grounds.Add("Terrace", std::move(slope.Paint(Colour::White())), Stone);
    AddSurface(grounds, "Smooth",
               CurvedStrip(from, to, {inner.x, wallFrom}, {inner.x, inner.y + 0.5f}, pieces), Oak * 0.6f);
    // A bright rail along the top of the wall.
    grounds.AddUnlit(
        CurvedStrip(from, to, {inner.x - 0.03f, inner.y + 0.38f}, {inner.x - 0.03f, inner.y + 0.50f}, pieces)
            .ComputeNormals()
            .Paint(Colour::White()),
        {0.98f, 0.74f, 0.44f, 1});
}

/// Adds the two walls that close the ends of the grandstands at the lake. `outline` is the profile of the
/// grandstands, from the stage outwards, as (radius, height).
void AddEndWalls(Prop& grounds, const std::vector<Vector2>& outline, float half) {
    for (const float side : {-1.0f, 1.0f}) {
        const float bearing = SeatingPlan::AudienceDirection + side * half;
        Surface wall = MakeGrid(static_cast<int>(outline.size()), 2, [&](int column, int row) {
            const Vector2 top = outline[static_cast<size_t>(column)];
            return SeatingPlan::FromPolar(top.x, bearing, row == 0 ? top.y : -3.0f);
        });
        if (side < 0) wall.Flip();
        AddSurface(grounds, "Rough", std::move(wall), Stone * 0.8f);
    }
}

/// Adds the meadows behind the stands, which reach down to the water. `inner`: radius of the stands' outer
/// wall.
void AddMeadow(Prop& grounds, float inner) {
    constexpr int Pieces = 40;
    // `Half`: angle from the middle of the audience to each end of the meadows, in degrees. `Outer`: radius
    // at which they end, in metres.
    constexpr float Half = 150, Outer = 210;
    Surface meadow = MakeGrid(Pieces + 1, 5, [&](int column, int row) {
        const float side = Lerp(Half, -Half, static_cast<float>(column) / Pieces);
        const float radius = Lerp(inner - 1, Outer, static_cast<float>(row) / 4);
        // Towards both ends, the meadows fall until they are below the water.
        const float height = Lerp(1.5f, -3.5f, SmoothStep(120, 150, std::fabs(side)));
        return SeatingPlan::FromPolar(radius, SeatingPlan::AudienceDirection + side, height);
    });
    AddSurface(grounds, "Soft", std::move(meadow), Grass);
}

/// Angle from the middle of the audience to each end of the high stands, in degrees. They extend farther
/// towards the lake than the stands below them.
constexpr float HighStandsHalf = SeatingPlan::StandsHalf + 8;

/// Adds a level walkway between two grandstands, from the radius `from` to the radius `to`. `half`: angle
/// from the middle of the audience to each end, in degrees.
void AddWalkway(Prop& grounds, float half, float from, float to, float height) {
    AddSurface(grounds, "Smooth",
               CurvedStrip(SeatingPlan::AudienceDirection - half, SeatingPlan::AudienceDirection + half,
                           {from, height}, {to, height}, 48),
               Stone);
}

/// Adds the two bands of the ring stands, and extends `outline`, the profile of the grandstands below them,
/// as (radius, height).
void AddRingSlopes(Prop& grounds, const SeatingPlan& plan, std::vector<Vector2>& outline) {
    float top = plan.nearRows.back().floor;
    const size_t rowsInBand = plan.ringRows.size() / 2;
    for (size_t first = 0; first < plan.ringRows.size(); first += rowsInBand) {
        const SeatingPlan::Row& lowest = plan.ringRows[first];
        const SeatingPlan::Row& highest = plan.ringRows[first + rowsInBand - 1];
        // The slope begins half a row before the lowest row, and ends half a row after the highest one.
        const float halfDepth = SeatingPlan::RingDepth / 2;
        const float halfRise = (highest.floor - lowest.floor) / static_cast<float>(rowsInBand - 1) / 2;
        const Vector2 inner{lowest.radius - halfDepth, lowest.floor - halfRise};
        const Vector2 outer{highest.radius + halfDepth, highest.floor + halfRise};
        AddSlope(grounds, inner, outer, top, SeatingPlan::StandsHalf, SeatingPlan::RingDepth);
        AddWalkway(grounds, SeatingPlan::StandsHalf, outline.back().x, inner.x, top);

        outline.push_back(inner);
        outline.push_back(outer);
        top = outer.y;
    }
}

/// Adds the high stands, and returns their profile as (radius, height). `below`: the upper edge of the
/// grandstands below them.
std::vector<Vector2> AddHighSlopes(Prop& grounds, const SeatingPlan& plan, Vector2 below) {
    std::vector<Vector2> outline;
    Vector2 previous = below;
    for (const SeatingPlan::Tier& tier : plan.tiers) {
        AddWalkway(grounds, HighStandsHalf, previous.x, tier.from, previous.y);
        AddSlope(grounds, {tier.from, tier.foot}, {tier.to, tier.top}, previous.y, HighStandsHalf, 0.9f);
        outline.push_back({tier.from, tier.foot});
        outline.push_back({tier.to, tier.top});
        previous = outline.back();
    }
    return outline;
}

/// Closes the gap below both ends of the high stands, which extend beyond the other stands, with a wall.
void AddWallsBelowHighStands(Prop& grounds, const SeatingPlan::Tier& first) {
    for (const float side : {-1.0f, 1.0f}) {
        const float from = SeatingPlan::AudienceDirection + side * SeatingPlan::StandsHalf,
                    to = SeatingPlan::AudienceDirection + side * HighStandsHalf;
        AddSurface(grounds, "Smooth",
                   CurvedStrip(std::min(from, to), std::max(from, to), {first.from, -3},
                               {first.from, first.foot}, 3),
                   Stone);
    }
}

/// Adds a string of lamps from the stage's first hoop to a post. `post`: number of the post, from the middle
/// of the audience. `head`: upper end of the post.
void AddLampString(Prop& lanterns, int post, Vector3 head) {
    const float turn = (90 - 14.0f * post) * engine::DegreesToRadians;
    const Vector3 from{std::cos(turn) * HoopRadius, HoopMiddle + std::sin(turn) * HoopRadius, HoopFront};
    constexpr int Bulbs = 26;
    Vector3 last = from;
    for (int k = 1; k <= Bulbs; ++k) {
        const float t = static_cast<float>(k) / Bulbs;
        // The string sags by 2.6 m in its middle.
        const Vector3 position = Lerp(from, head, t) - Vector3{0, 2.6f * 4 * t * (1 - t), 0};
        lanterns.Add("Smooth", Panel(last, position - last, {0, 0.02f, 0}), Iron);
        last = position;
        const bool isAtPost = k == Bulbs;
        if (isAtPost) break;
        lanterns.AddUnlit(Lathe({{0, -0.13f}, {0.06f, -0.06f}, {0, 0.01f}}, 3, 180).Move(position),
                          {1.0f, 0.88f, 0.62f, 1});
    }
}

/// Adds masts with lamps between the high stands.
void AddMasts(Prop& lanterns, const SeatingPlan& plan) {
    for (const SeatingPlan::Tier& tier : plan.tiers) {
        for (int i = 0; i < 9; ++i) {
            const Vector3 foot = SeatingPlan::FromPolar(
                tier.to + 0.6f, SeatingPlan::AudienceDirection + 30.0f * (i - 4), tier.top);
            const Vector3 head = foot + Vector3{0, 5.5f, 0};
            lanterns.Add("Smooth", Rod({foot, head}, 0.10f, 3), Iron);
            lanterns.AddUnlit(Lathe({{0, -0.5f}, {0.42f, 0}, {0, 0.5f}}, 6, 180).Move(head),
                              {1.0f, 0.84f, 0.58f, 1});
            lanterns.lamps.push_back({head - Vector3{0, 0.4f, 0}, {1.0f, 0.70f, 0.42f, 1}, 34, 34});
        }
    }
}

}  // namespace

Prop Grounds(const SeatingPlan& plan) {
    Prop grounds{"Grounds", {}};
    AddFloor(grounds);
    AddNearSteps(grounds, plan);
    std::vector<Vector2> outline;
    for (const SeatingPlan::Row& row : plan.nearRows) outline.push_back({row.radius - 0.4f, row.floor});
    AddRingSlopes(grounds, plan, outline);
    const std::vector<Vector2> highOutline = AddHighSlopes(grounds, plan, outline.back());

    AddWallsBelowHighStands(grounds, plan.tiers.front());
    AddEndWalls(grounds, outline, SeatingPlan::StandsHalf);
    AddEndWalls(grounds, highOutline, HighStandsHalf);

    // The outer wall of the theatre.
    const Vector2 back = highOutline.back();
    AddSurface(grounds, "Rough",
               CurvedStrip(SeatingPlan::AudienceDirection - HighStandsHalf,
                           SeatingPlan::AudienceDirection + HighStandsHalf, {back.x, back.y + 1},
                           {back.x + 1, 0}, 48),
               Stone * 0.8f);
    AddMeadow(grounds, back.x);
    return grounds;
}

Prop Lanterns(const SeatingPlan& plan) {
    Prop lanterns{"Lanterns", {}};
    // The posts stand in front of the near stands.
    const float foot = plan.nearRows.front().floor, radius = plan.nearRows.front().radius - 0.75f;
    constexpr float High = 4.6f;
    for (int i = -4; i <= 4; ++i) {
        const Vector3 post =
            SeatingPlan::FromPolar(radius, SeatingPlan::AudienceDirection + 26.0f * i, foot - 0.2f);
        const Vector3 head = post + Vector3{0, High, 0};
        lanterns.Add("Smooth", Rod({post, head}, 0.07f, 4), Iron);
        // A lantern hangs from an arm that points towards the stage.
        const Vector3 in = Vector3{-post.x, 0, -post.z}.Normalised();
        lanterns.Add("Smooth", Rod({head - Vector3{0, 0.1f, 0}, head + in * 0.7f}, 0.03f, 3), Iron);
        lanterns.Add(PaperLantern(0.30f, 0.34f, {1.0f, 0.70f, 0.40f, 1}),
                     Matrix::Compose(head + in * 0.6f - Vector3{0, 0.55f, 0}, {}, Vector3::One()));
        lanterns.lamps.push_back({head + in * 0.6f - Vector3{0, 0.6f, 0}, {1.0f, 0.66f, 0.36f, 1}, 7, 15});

        const bool isEverySecond = i % 2 == 0;
        if (isEverySecond) AddLampString(lanterns, i, head);
    }
    AddMasts(lanterns, plan);
    return lanterns;
}

}  // namespace content
