#include <algorithm>
#include <cmath>

#include "content/generators/plaza/Furniture.h"
#include "content/generators/shape/Field.h"
#include "content/generators/shape/Noise.h"
#include "content/generators/theatre/Palette.h"
#include "content/generators/theatre/Scenery.h"

namespace content {

namespace {

/// Height at which walls by the lake end. It is below the water.
constexpr float LakeWallFoot = -3;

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
/// texture repeats every `textureWidth` metres. `vAt` returns v, which grows from the inner edge to the outer
/// one.
void MapAroundStage(Surface& surface, float textureWidth,
                    const std::function<float(float radius, float height)>& vAt) {
    surface.coordinates.clear();
    // Use one radius for all vertices. With the radius of each vertex, the texture would be slanted.
    float averageRadius = 0;
    for (const Vector3& position : surface.positions)
        averageRadius += std::hypot(position.x, position.z) / static_cast<float>(surface.VertexCount());
    for (const Vector3& position : surface.positions) {
        // At the lake, the angle jumps by a full circle. There are no stands there, so nobody sees this seam
        // in the texture.
        const float angle = std::atan2(position.x, -position.z);
        surface.coordinates.push_back(
            {angle * averageRadius / textureWidth, vAt(std::hypot(position.x, position.z), position.y)});
    }
}

/// Adds a surface in one colour, and gives it normals if it has none.
void AddSurface(Prop& prop, const char* material, Surface surface, Colour colour) {
    if (surface.normals.empty()) surface.ComputeNormals(/*creaseDegrees=*/40);
    prop.Add(material, std::move(surface.Paint(Colour::White())), colour);
}

/// Adds the ground around the stage. In the parterre, the area with chairs in front of the stage, it rises
/// towards the stands. Beside and behind the stage, it is level and ends at the lake.
void AddFloor(Prop& grounds) {
    constexpr int Pieces = 72, Rings = 8;
    const auto angleFromAudience = [](float direction) {
        return std::fabs(std::remainder(direction - SeatingPlan::AudienceDirection, 360.0f));
    };
    Surface floor = MakeGrid(Pieces + 1, Rings + 1, [&](int column, int row) {
        // Count down from 360 degrees. The other way round, the ground would face downwards.
        const float direction = 360.0f - 360.0f * column / Pieces,
                    fromAudience = angleFromAudience(direction);
        // The ground reaches from below the stage's edge to the near stands or, at the lake, to the quay.
        constexpr float StandsRadius = 32.8f;
        const float lakeShare = SmoothStep(122, 132, fromAudience);
        const float outerRadius = Lerp(StandsRadius, QuayRadius, lakeShare);
        const float radius = Lerp(StageRadius - 0.4f, outerRadius, static_cast<float>(row) / Rings);
        return SeatingPlan::FromPolar(radius, direction, SeatingPlan::GroundAt(radius, fromAudience));
    });
    floor.ComputeNormals();
    constexpr float TextureWidth = 4.8f;
    ProjectTexture(floor, TextureWidth);
    grounds.Add("Paving", std::move(floor.Paint(Colour::White())), Sand);

    // The quay's wall.
    AddSurface(grounds, "Rough",
               CurvedStrip(SeatingPlan::AudienceDirection + 124, SeatingPlan::AudienceDirection + 236,
                           {QuayRadius, 0}, {QuayRadius + 0.4f, LakeWallFoot}, /*pieces=*/14),
               Stone * 0.8f);
}

/// Adds the steps of the near stands. Each has a front, which rises from the step before, and a floor.
void AddNearSteps(Prop& grounds, const SeatingPlan& plan) {
    constexpr float FirstDirection = SeatingPlan::AudienceDirection - SeatingPlan::StandsHalfAngle,
                    LastDirection = SeatingPlan::AudienceDirection + SeatingPlan::StandsHalfAngle;
    constexpr int Pieces = 48;
    float previousFloor = 0;
    for (const SeatingPlan::Row& row : plan.nearRows) {
        // People sit a little behind the middle of their step.
        const float frontRadius = row.radius - SeatingPlan::NearDepth * 0.55f;
        AddSurface(grounds, "Smooth",
                   CurvedStrip(FirstDirection, LastDirection, {frontRadius, previousFloor},
                               {frontRadius, row.floor}, Pieces),
                   Oak * 0.72f);
        AddSurface(grounds, "Smooth",
                   CurvedStrip(FirstDirection, LastDirection, {frontRadius, row.floor},
                               {frontRadius + SeatingPlan::NearDepth, row.floor}, Pieces),
                   Oak);
        previousFloor = row.floor;
    }
}

/// Adds stands for distant spectators, who are drawn as flat pictures: a slope, and a wall in front of it.
/// The rows are only in the slope's texture. `inner` and `outer`: the slope's lower and upper edge, as
/// (radius, height). `wallFoot`: height at which the wall begins. `halfAngle`: angle from the middle of the
/// audience to each end, in degrees.
void AddSlope(Prop& grounds, Vector2 inner, Vector2 outer, float wallFoot, float halfAngle, float rowDepth) {
    const float from = SeatingPlan::AudienceDirection - halfAngle,
                to = SeatingPlan::AudienceDirection + halfAngle;
    const int pieces = static_cast<int>(halfAngle / 2.5f);  // one for every 5 degrees
    Surface slope = CurvedStrip(from, to, inner, outer, pieces, /*rows=*/3);
    slope.ComputeNormals();
    // The texture shows a single row, so repeat it for each row.
    MapAroundStage(slope, /*textureWidth=*/2.4f,
                   [&](float radius, float) { return (radius - inner.x) / rowDepth; });
    grounds.Add("Terrace", std::move(slope.Paint(Colour::White())), Stone);

    const float wallTop = inner.y + 0.5f;
    AddSurface(grounds, "Smooth", CurvedStrip(from, to, {inner.x, wallFoot}, {inner.x, wallTop}, pieces),
               Oak * 0.6f);
    // A bright rail along the top of the wall.
    grounds.AddUnlit(
        CurvedStrip(from, to, {inner.x - 0.03f, inner.y + 0.38f}, {inner.x - 0.03f, wallTop}, pieces)
            .ComputeNormals()
            .Paint(Colour::White()),
        {0.98f, 0.74f, 0.44f, 1});
}

/// Adds the two walls that close the ends of the stands at the lake. `outline`: profile of the stands, from
/// the stage outwards, as (radius, height). `halfAngle`: angle from the middle of the audience to each end,
/// in degrees.
void AddEndWalls(Prop& grounds, const std::vector<Vector2>& outline, float halfAngle) {
    for (const float side : {-1.0f, 1.0f}) {
        const float direction = SeatingPlan::AudienceDirection + side * halfAngle;
        Surface wall = MakeGrid(static_cast<int>(outline.size()), 2, [&](int column, int row) {
            const Vector2 upperEdge = outline[static_cast<size_t>(column)];
            return SeatingPlan::FromPolar(upperEdge.x, direction, row == 0 ? upperEdge.y : LakeWallFoot);
        });
        if (side < 0) wall.Flip();  // so that both walls face the lake
        AddSurface(grounds, "Rough", std::move(wall), Stone * 0.8f);
    }
}

/// Adds the meadows behind the stands, which reach from below the theatre's outer wall to the lake.
/// `wallRadius`: radius of this wall.
void AddMeadow(Prop& grounds, float wallRadius) {
    constexpr int Pieces = 40;
    // `HalfAngle`: angle from the middle of the audience to each end of the meadows, in degrees.
    // `OuterRadius`: radius at which they end, in metres.
    constexpr float HalfAngle = 150, OuterRadius = 210;
    Surface meadow = MakeGrid(Pieces + 1, 5, [&](int column, int row) {
        const float fromMiddle = Lerp(HalfAngle, -HalfAngle, static_cast<float>(column) / Pieces);
        const float radius = Lerp(wallRadius - 1, OuterRadius, static_cast<float>(row) / 4);
        // Towards both ends, the meadows fall until they are below the water.
        const float height = Lerp(1.5f, -3.5f, SmoothStep(120, HalfAngle, std::fabs(fromMiddle)));
        return SeatingPlan::FromPolar(radius, SeatingPlan::AudienceDirection + fromMiddle, height);
    });
    AddSurface(grounds, "Soft", std::move(meadow), Grass);
}

/// Angle from the middle of the audience to each end of the high stands, in degrees. They extend farther
/// towards the lake than the stands below them.
constexpr float HighStandsHalfAngle = SeatingPlan::StandsHalfAngle + 8;

/// Adds a level walkway between two stands, from the radius `from` to the radius `to`. `halfAngle`: angle
/// from the middle of the audience to each end, in degrees.
void AddWalkway(Prop& grounds, float halfAngle, float from, float to, float height) {
    AddSurface(
        grounds, "Smooth",
        CurvedStrip(SeatingPlan::AudienceDirection - halfAngle, SeatingPlan::AudienceDirection + halfAngle,
                    {from, height}, {to, height}, /*pieces=*/48),
        Stone);
}

/// Adds the ring stands, which consist of two bands with a walkway in front of each. `outline`: profile of
/// the near stands, as (radius, height). This function appends the profile of the ring stands.
void AddRingSlopes(Prop& grounds, const SeatingPlan& plan, std::vector<Vector2>& outline) {
    float previousTop = plan.nearRows.back().floor;
    const size_t rowsInBand = plan.ringRows.size() / 2;
    for (size_t firstRow = 0; firstRow < plan.ringRows.size(); firstRow += rowsInBand) {
        const SeatingPlan::Row& lowest = plan.ringRows[firstRow];
        const SeatingPlan::Row& highest = plan.ringRows[firstRow + rowsInBand - 1];
        // The slope begins half a row before the lowest row, and ends half a row after the highest one.
        const float halfDepth = SeatingPlan::RingDepth / 2;
        const float halfRise = (highest.floor - lowest.floor) / static_cast<float>(rowsInBand - 1) / 2;
        const Vector2 inner{lowest.radius - halfDepth, lowest.floor - halfRise};
        const Vector2 outer{highest.radius + halfDepth, highest.floor + halfRise};
        AddSlope(grounds, inner, outer, previousTop, SeatingPlan::StandsHalfAngle, SeatingPlan::RingDepth);
        AddWalkway(grounds, SeatingPlan::StandsHalfAngle, outline.back().x, inner.x, previousTop);

        outline.push_back(inner);
        outline.push_back(outer);
        previousTop = outer.y;
    }
}

/// Adds the high stands, with a walkway in front of each tier. Returns their profile as (radius, height).
/// `ringStandsTop`: upper edge of the ring stands, which are in front of them.
std::vector<Vector2> AddHighSlopes(Prop& grounds, const SeatingPlan& plan, Vector2 ringStandsTop) {
    std::vector<Vector2> outline;
    Vector2 previous = ringStandsTop;
    for (const SeatingPlan::Tier& tier : plan.tiers) {
        AddWalkway(grounds, HighStandsHalfAngle, previous.x, tier.from, previous.y);
        AddSlope(grounds, {tier.from, tier.foot}, {tier.to, tier.top}, previous.y, HighStandsHalfAngle,
                 /*rowDepth=*/0.9f);
        outline.push_back({tier.from, tier.foot});
        outline.push_back({tier.to, tier.top});
        previous = outline.back();
    }
    return outline;
}

/// Closes the gap below both ends of the high stands, which extend beyond the other stands, with a wall.
void AddWallsBelowHighStands(Prop& grounds, const SeatingPlan::Tier& lowestTier) {
    for (const float side : {-1.0f, 1.0f}) {
        // Directions in which the high stands and the stands below them end.
        const float highEnd = SeatingPlan::AudienceDirection + side * HighStandsHalfAngle,
                    lowEnd = SeatingPlan::AudienceDirection + side * SeatingPlan::StandsHalfAngle;
        AddSurface(grounds, "Smooth",
                   CurvedStrip(std::min(lowEnd, highEnd), std::max(lowEnd, highEnd),
                               {lowestTier.from, LakeWallFoot}, {lowestTier.from, lowestTier.foot},
                               /*pieces=*/3),
                   Stone);
    }
}

/// Adds a string of lamps from the stage's first hoop to a post. `post`: number of the post, from the middle
/// of the audience. `postHead`: upper end of the post.
void AddLampString(Prop& lanterns, int post, Vector3 postHead) {
    // The string of post 0 begins at the top of the hoop. The others begin 28 degrees apart, since only every
    // second post has one.
    const float angle = (90 - 14.0f * post) * engine::DegreesToRadians;
    const Vector3 from{std::cos(angle) * HoopRadius, HoopMiddle + std::sin(angle) * HoopRadius, HoopFront};
    // The string consists of straight pieces, with a bulb at the end of each piece except the last one.
    constexpr int Pieces = 26;
    constexpr float Sag = 2.6f;
    Vector3 previous = from;
    for (int piece = 1; piece <= Pieces; ++piece) {
        // `4 * t * (1 - t)` is 0 at both ends of the string, and 1 in its middle.
        const float t = static_cast<float>(piece) / Pieces;
        const Vector3 position = Lerp(from, postHead, t) - Vector3{0, Sag * 4 * t * (1 - t), 0};
        lanterns.Add("Smooth", Panel(previous, position - previous, {0, 0.02f, 0}), Iron);
        previous = position;
        const bool isAtPost = piece == Pieces;
        if (isAtPost) break;
        lanterns.AddUnlit(
            Lathe({{0, -0.13f}, {0.06f, -0.06f}, {0, 0.01f}}, /*sides=*/3, /*creaseDegrees=*/180)
                .Move(position),
            {1.0f, 0.88f, 0.62f, 1});
    }
}

/// Adds masts with lamps behind each tier of the high stands.
void AddMasts(Prop& lanterns, const SeatingPlan& plan) {
    for (const SeatingPlan::Tier& tier : plan.tiers) {
        // The masts are 30 degrees apart, with number 4 in the middle of the audience.
        for (int i = 0; i < 9; ++i) {
            const Vector3 foot = SeatingPlan::FromPolar(
                tier.to + 0.6f, SeatingPlan::AudienceDirection + 30.0f * (i - 4), tier.top);
            const Vector3 head = foot + Vector3{0, 5.5f, 0};
            lanterns.Add("Smooth", Rod({foot, head}, 0.10f, /*sides=*/3), Iron);
            lanterns.AddUnlit(
                Lathe({{0, -0.5f}, {0.42f, 0}, {0, 0.5f}}, /*sides=*/6, /*creaseDegrees=*/180).Move(head),
                {1.0f, 0.84f, 0.58f, 1});
            lanterns.lamps.push_back({.position = head - Vector3{0, 0.4f, 0},
                                      .colour = {1.0f, 0.70f, 0.42f, 1},
                                      .intensity = 34,
                                      .range = 34});
        }
    }
}

}  // namespace

/// Returns the parterre (the area with chairs in front of the stage), the stands, and the ground around them.
Prop Grounds(const SeatingPlan& plan) {
    Prop grounds{.name = "Grounds"};
    AddFloor(grounds);
    AddNearSteps(grounds, plan);
    // The profiles of the stands, from the stage outwards, as (radius, height). They are needed for the walls
    // at both ends. The high stands have their own profile, because they extend farther towards the lake.
    std::vector<Vector2> lowOutline;
    for (const SeatingPlan::Row& row : plan.nearRows) lowOutline.push_back({row.radius - 0.4f, row.floor});
    AddRingSlopes(grounds, plan, lowOutline);
    const std::vector<Vector2> highOutline = AddHighSlopes(grounds, plan, lowOutline.back());

    AddWallsBelowHighStands(grounds, plan.tiers.front());
    AddEndWalls(grounds, lowOutline, SeatingPlan::StandsHalfAngle);
    AddEndWalls(grounds, highOutline, HighStandsHalfAngle);

    // The outer wall of the theatre, behind the last row.
    const Vector2 upperEdge = highOutline.back();
    AddSurface(grounds, "Rough",
               CurvedStrip(SeatingPlan::AudienceDirection - HighStandsHalfAngle,
                           SeatingPlan::AudienceDirection + HighStandsHalfAngle,
                           {upperEdge.x, upperEdge.y + 1}, {upperEdge.x + 1, 0}, /*pieces=*/48),
               Stone * 0.8f);
    AddMeadow(grounds, upperEdge.x);
    return grounds;
}

/// Returns the lamps above the audience: lanterns on posts around the parterre, strings of lamps from there
/// to the stage, and masts on the high stands.
Prop Lanterns(const SeatingPlan& plan) {
    Prop lanterns{.name = "Lanterns"};
    // The posts stand in front of the near stands, 26 degrees apart. Post 0 is in the middle of the audience.
    const SeatingPlan::Row& firstRow = plan.nearRows.front();
    const float postRadius = firstRow.radius - 0.75f;
    constexpr float PostHeight = 4.6f;
    for (int post = -4; post <= 4; ++post) {
        const Vector3 postFoot = SeatingPlan::FromPolar(
            postRadius, SeatingPlan::AudienceDirection + 26.0f * post, firstRow.floor - 0.2f);
        const Vector3 postHead = postFoot + Vector3{0, PostHeight, 0};
        lanterns.Add("Smooth", Rod({postFoot, postHead}, 0.07f, /*sides=*/4), Iron);
        // A lantern hangs from an arm that points towards the stage.
        const Vector3 towardsStage = Vector3{-postFoot.x, 0, -postFoot.z}.Normalised();
        lanterns.Add(
            "Smooth",
            Rod({postHead - Vector3{0, 0.1f, 0}, postHead + towardsStage * 0.7f}, 0.03f, /*sides=*/3), Iron);
        const Vector3 hook = postHead + towardsStage * 0.6f;
        lanterns.Add(PaperLantern(/*radius=*/0.30f, /*halfHeight=*/0.34f, {1.0f, 0.70f, 0.40f, 1}),
                     Matrix::Compose(hook - Vector3{0, 0.55f, 0}, {}, Vector3::One()));
        lanterns.lamps.push_back({.position = hook - Vector3{0, 0.6f, 0},
                                  .colour = {1.0f, 0.66f, 0.36f, 1},
                                  .intensity = 7,
                                  .range = 15});

        // Strings of lamps lead to the stage only from every second post.
        const bool hasLampString = post % 2 == 0;
        if (hasLampString) AddLampString(lanterns, post, postHead);
    }
    AddMasts(lanterns, plan);
    return lanterns;
}

}  // namespace content
