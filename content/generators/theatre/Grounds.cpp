#include <algorithm>
#include <cmath>

#include "content/generators/plaza/Furniture.h"
#include "content/generators/shape/Field.h"
#include "content/generators/shape/Noise.h"
#include "content/generators/theatre/Palette.h"
#include "content/generators/theatre/Scenery.h"

namespace content {

namespace {

/// A strip around the stage, from one bearing to another, between two edges (radius and height each). Its
/// front is up when it runs outwards, and towards the stage when it runs up.
Surface Strip(float from, float to, Vector2 inner, Vector2 outer, int pieces, int rows = 1) {
    return Sheet(pieces + 1, rows + 1, [&](int column, int row) {
        const float along = static_cast<float>(row) / static_cast<float>(rows);
        return House::At(Lerp(inner.x, outer.x, along),
                         Lerp(to, from, static_cast<float>(column) / static_cast<float>(pieces)),
                         Lerp(inner.y, outer.y, along));
    });
}

/// With a picture that repeats every `metres` around, and once for each unit from the inner edge outwards.
void Map(Surface& surface, float metres, const std::function<float(float radius, float height)>& outwards) {
    surface.coordinates.clear();
    float middle = 0;
    for (const Vector3& p : surface.positions)
        middle += std::hypot(p.x, p.z) / static_cast<float>(surface.VertexCount());
    for (const Vector3& p : surface.positions) {
        // Counted from the lake, where no stands are.
        const float turn = std::atan2(p.x, -p.z);
        surface.coordinates.push_back({turn * middle / metres, outwards(std::hypot(p.x, p.z), p.y)});
    }
}

void Lay(Prop& prop, const char* material, Surface surface, Colour colour) {
    if (surface.normals.empty()) surface.Smooth(40);
    prop.Add(material, std::move(surface.Paint(Colour::White())), colour);
}

/// The parterre rises in front of the stage; beside the stage the ground is level, and ends at the water.
void AddFloor(Prop& grounds) {
    constexpr int Pieces = 72, Rings = 8;
    const auto away = [](float bearing) {
        return std::fabs(std::remainder(bearing - House::Middle, 360.0f));
    };
    Surface floor = Sheet(Pieces + 1, Rings + 1, [&](int column, int row) {
        const float bearing = 360.0f - 360.0f * column / Pieces, side = away(bearing);
        const float edge = Lerp(32.8f, QuayRadius, Step(122, 132, side));
        const float radius = Lerp(StageRadius - 0.4f, edge, static_cast<float>(row) / Rings);
        return House::At(radius, bearing, House::GroundAt(radius) * (1 - Step(80, 104, side)));
    });
    floor.Smooth();
    MapByPlace(floor, 4.8f);
    grounds.Add("Paving", std::move(floor.Paint(Colour::White())), Sand);
    // The quay's wall.
    Lay(grounds, "Rough",
        Strip(House::Middle + 124, House::Middle + 236, {QuayRadius, 0}, {QuayRadius + 0.4f, -3}, 14),
        Stone * 0.8f);
}

void AddNearSteps(Prop& grounds, const House& house) {
    constexpr float From = House::Middle - House::StandsHalf, To = House::Middle + House::StandsHalf;
    constexpr int Pieces = 48;
    float before = 0;
    for (const House::Row& row : house.nearRows) {
        const float front = row.radius - House::NearDepth * 0.55f;
        Lay(grounds, "Smooth", Strip(From, To, {front, before}, {front, row.floor}, Pieces), Oak * 0.72f);
        Lay(grounds, "Smooth",
            Strip(From, To, {front, row.floor}, {front + House::NearDepth, row.floor}, Pieces), Oak);
        before = row.floor;
    }
}

/// Stands on which people are drawn as pictures: a slope with painted steps, and a wall below its first row.
void AddSlope(Prop& grounds, Vector2 inner, Vector2 outer, float wallFrom, float half, float rowDepth) {
    const float from = House::Middle - half, to = House::Middle + half;
    const int pieces = static_cast<int>(half / 2.5f);
    Surface slope = Strip(from, to, inner, outer, pieces, 3);
    slope.Smooth();
    Map(slope, 2.4f, [&](float radius, float) { return (radius - inner.x) / rowDepth; });
    grounds.Add("Terrace", std::move(slope.Paint(Colour::White())), Stone);
    Lay(grounds, "Smooth", Strip(from, to, {inner.x, wallFrom}, {inner.x, inner.y + 0.5f}, pieces),
        Oak * 0.6f);
    // A light rail along the top of that wall.
    grounds.Glow(
        Strip(from, to, {inner.x - 0.03f, inner.y + 0.38f}, {inner.x - 0.03f, inner.y + 0.50f}, pieces)
            .Smooth()
            .Paint(Colour::White()),
        {0.98f, 0.74f, 0.44f, 1});
}

/// Where the stands end at the lake: a wall as high as they are.
void AddEnds(Prop& grounds, const std::vector<Vector2>& outline, float half) {
    for (const float side : {-1.0f, 1.0f}) {
        const float bearing = House::Middle + side * half;
        Surface wall = Sheet(static_cast<int>(outline.size()), 2, [&](int column, int row) {
            const Vector2 top = outline[static_cast<size_t>(column)];
            return House::At(top.x, bearing, row == 0 ? top.y : -3.0f);
        });
        if (side < 0) wall.Flip();
        Lay(grounds, "Rough", std::move(wall), Stone * 0.8f);
    }
}

/// Meadows behind the stands, down to the water.
void AddMeadow(Prop& grounds, float inner) {
    constexpr int Pieces = 40;
    constexpr float Half = 150;
    Surface meadow = Sheet(Pieces + 1, 5, [&](int column, int row) {
        const float side = Lerp(Half, -Half, static_cast<float>(column) / Pieces);
        const float radius = Lerp(inner - 1, 210.0f, static_cast<float>(row) / 4);
        return House::At(radius, House::Middle + side, Lerp(1.5f, -3.5f, Step(120, 150, std::fabs(side))));
    });
    Lay(grounds, "Soft", std::move(meadow), Grass);
}

}  // namespace

Prop Grounds(const House& house) {
    Prop grounds{"Grounds", {}};
    AddFloor(grounds);
    AddNearSteps(grounds, house);
    std::vector<Vector2> near, high;
    for (const House::Row& row : house.nearRows) near.push_back({row.radius - 0.4f, row.floor});
    float top = house.nearRows.back().floor;
    const size_t band = house.ringRows.size() / 2;
    for (size_t first = 0; first < house.ringRows.size(); first += band) {
        const House::Row &low = house.ringRows[first], &last = house.ringRows[first + band - 1];
        const float half = House::RingDepth / 2,
                    rise = (last.floor - low.floor) / static_cast<float>(band - 1) / 2;
        const Vector2 inner{low.radius - half, low.floor - rise},
            outer{last.radius + half, last.floor + rise};
        AddSlope(grounds, inner, outer, top, House::StandsHalf, House::RingDepth);
        // One walks between the stands.
        Lay(grounds, "Smooth",
            Strip(House::Middle - House::StandsHalf, House::Middle + House::StandsHalf, {near.back().x, top},
                  {inner.x, top}, 48),
            Stone);
        near.push_back(inner);
        near.push_back(outer);
        top = outer.y;
    }
    constexpr float HighHalf = House::StandsHalf + 8;
    for (const House::Tier& tier : house.tiers) {
        Lay(grounds, "Smooth",
            Strip(House::Middle - HighHalf, House::Middle + HighHalf,
                  {(high.empty() ? near : high).back().x, top}, {tier.from, top}, 48),
            Stone);
        AddSlope(grounds, {tier.from, tier.foot}, {tier.to, tier.top}, top, HighHalf, 0.9f);
        high.push_back({tier.from, tier.foot});
        high.push_back({tier.to, tier.top});
        top = tier.top;
    }
    // The high stands reach further to the lake than those below them.
    const House::Tier& first = house.tiers.front();
    for (const float side : {-1.0f, 1.0f}) {
        const float from = House::Middle + side * House::StandsHalf, to = House::Middle + side * HighHalf;
        Lay(grounds, "Smooth",
            Strip(std::min(from, to), std::max(from, to), {first.from, -3}, {first.from, first.foot}, 3),
            Stone);
    }
    AddEnds(grounds, near, House::StandsHalf);
    AddEnds(grounds, high, HighHalf);
    const float back = house.tiers.back().to;
    Lay(grounds, "Rough",
        Strip(House::Middle - HighHalf, House::Middle + HighHalf, {back, top + 1}, {back + 1, 0}, 48),
        Stone * 0.8f);
    AddMeadow(grounds, back);
    return grounds;
}

Prop Lanterns(const House& house) {
    Prop lanterns{"Lanterns", {}};
    const float foot = house.nearRows.front().floor, radius = house.nearRows.front().radius - 0.75f;
    constexpr float High = 4.6f;
    for (int i = -4; i <= 4; ++i) {
        const Vector3 post = House::At(radius, House::Middle + 26.0f * i, foot - 0.2f);
        const Vector3 head = post + Vector3{0, High, 0};
        lanterns.Add("Smooth", Rod({post, head}, 0.07f, 4), Iron);
        const Vector3 in = Vector3{-post.x, 0, -post.z}.Normalised();
        lanterns.Add("Smooth", Rod({head - Vector3{0, 0.1f, 0}, head + in * 0.7f}, 0.03f, 3), Iron);
        lanterns.Add(PaperLantern(0.30f, 0.34f, {1.0f, 0.70f, 0.40f, 1}),
                     Matrix::Place(head + in * 0.6f - Vector3{0, 0.55f, 0}, {}, Vector3::One()));
        lanterns.lamps.push_back({head + in * 0.6f - Vector3{0, 0.6f, 0}, {1.0f, 0.66f, 0.36f, 1}, 7, 15});
        // Strings of lamps run from the stage's first hoop to every second one.
        if (i % 2 != 0) continue;
        const float turn = (90 - 14.0f * i) * engine::DegreesToRadians;
        const Vector3 from{std::cos(turn) * HoopRadius, HoopMiddle + std::sin(turn) * HoopRadius, HoopFront};
        constexpr int Bulbs = 26;
        Vector3 last = from;
        for (int k = 1; k <= Bulbs; ++k) {
            const float t = static_cast<float>(k) / Bulbs;
            const Vector3 place = Lerp(from, head, t) - Vector3{0, 2.6f * 4 * t * (1 - t), 0};
            lanterns.Add("Smooth", Panel(last, place - last, {0, 0.02f, 0}), Iron);
            last = place;
            if (k == Bulbs) break;
            lanterns.Glow(Lathe({{0, -0.13f}, {0.06f, -0.06f}, {0, 0.01f}}, 3, 180).Move(place),
                          {1.0f, 0.88f, 0.62f, 1});
        }
    }
    // Masts between the high stands.
    for (const House::Tier& tier : house.tiers) {
        for (int i = 0; i < 9; ++i) {
            const Vector3 foot_ = House::At(tier.to + 0.6f, House::Middle + 30.0f * (i - 4), tier.top);
            const Vector3 head = foot_ + Vector3{0, 5.5f, 0};
            lanterns.Add("Smooth", Rod({foot_, head}, 0.10f, 3), Iron);
            lanterns.Glow(Lathe({{0, -0.5f}, {0.42f, 0}, {0, 0.5f}}, 6, 180).Move(head),
                          {1.0f, 0.84f, 0.58f, 1});
            lanterns.lamps.push_back({head - Vector3{0, 0.4f, 0}, {1.0f, 0.70f, 0.42f, 1}, 34, 34});
        }
    }
    return lanterns;
}

}  // namespace content
