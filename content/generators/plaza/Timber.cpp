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
    Vector3 left, right, topLeft, topRight;
    float rise, lift;

    /// Returns a point of the slope. `across` runs from the left (0) to the right (1), `up` from the eaves
    /// (0) to the ridge (1).
    Vector3 At(float across, float up) const {
        Vector3 position = Lerp(Lerp(left, right, across), Lerp(topLeft, topRight, across), up);
        // The slope is concave, and its corners bend upwards and outwards.
        position.y = left.y + rise * (0.42f * up + 0.58f * up * up);
        const float corner = std::pow(std::fabs(2 * across - 1), 5.0f) * (1 - up) * (1 - up);
        const Vector3 out = Vector3{position.x, 0, position.z}.Normalised();
        return position + (out * 0.5f + Vector3{0, 1, 0}) * (lift * corner);
    }
};

/// Adds rows of round tiles, which run down to the eaves. `rows`: number of pieces from the eaves to the
/// ridge.
void AddRoundTiles(Prop& prop, const RoofSide& slope, int rows, Colour colour) {
    const int ribs = static_cast<int>(Distance(slope.left, slope.right) / 0.42f);
    Surface rib;
    for (int i = 1; i < ribs; ++i) {
        const float across = static_cast<float>(i) / ribs;
        const Vector3 side = (slope.right - slope.left).Normalised() * 0.055f;
        const uint32_t base = static_cast<uint32_t>(rib.VertexCount());
        // Three points across the rib, whose middle is higher than its edges.
        for (int row = 0; row <= rows; ++row) {
            const Vector3 position = slope.At(across, static_cast<float>(row) / rows);
            rib.Add(position - side);
            rib.Add(position + Vector3{0, 0.06f, 0});
            rib.Add(position + side);
        }
        for (uint32_t row = 0; row < static_cast<uint32_t>(rows); ++row) {
            const uint32_t here = base + row * 3;
            rib.AddQuad(here, here + 3, here + 4, here + 1);
            rib.AddQuad(here + 1, here + 4, here + 5, here + 2);
        }
    }
    prop.Add("Rough", rib.ComputeNormals(70).Paint(Colour::White()), colour);
}

void AddRoofSide(Prop& prop, const RoofSide& slope, const SweptRoof& roof) {
    const float width = Distance(slope.left, slope.right);
    const int columns = std::max(8, static_cast<int>(width / 0.9f)), rows = slope.rise < 1 ? 2 : 4;

    // The slope, as a grid of points.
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
    Surface below = Surface(tiles).Flip();
    prop.Add("Rough", tiles.ComputeNormals(60).Paint(Colour::White()), roof.tiles);
    prop.Add("Smooth", below.Move({0, -0.07f, 0}).ComputeNormals(60).Paint(Colour::White()), Beam);

    AddRoundTiles(prop, slope, rows, roof.tiles * 1.25f);

    // `edge`: the lower edge of this slope. `corner`: the ridge between this slope and the next one.
    std::vector<Vector3> edge, corner;
    for (int i = 0; i <= columns; ++i)
        edge.push_back(slope.At(static_cast<float>(i) / columns, 0) - Vector3{0, 0.04f, 0});
    for (int i = 0; i <= rows; ++i)
        corner.push_back(slope.At(0, static_cast<float>(i) / rows) + Vector3{0, 0.05f, 0});
    prop.Add("Smooth", Rod(edge, 0.06f, 4), roof.wood);
    prop.Add("Rough", Rod(corner, 0.085f, 5), roof.tiles * 1.1f);
}

/// Adds a paper window: crossed bars in front of bright paper.
void AddLattice(Prop& prop, const Opening& hole, Colour wood) {
    prop.AddUnlit(Panel({hole.left, hole.bottom, -0.01f}, {0, hole.height, 0}, {hole.width, 0, 0}, 2, 1)
                      .Paint([&](Vector3 p, Vector3) {
                          // The lamps in the room stand low, so the paper is brightest at the bottom.
                          const float high = (p.y - hole.bottom) / hole.height;
                          return Lerp(Colour{1, 1, 1, 1}, Colour{0.78f, 0.62f, 0.50f, 1}, high);
                      }),
                  Paper);

    // The bars. Those at the edges are thicker.
    const int columns = std::max(2, static_cast<int>(std::lround(hole.width / 0.26f))), rows = 5;
    for (int i = 0; i <= columns; ++i) {
        const float x = hole.left + hole.width * i / columns, half = i % columns == 0 ? 0.04f : 0.014f;
        prop.Add("Flat", Bar({x - half, hole.bottom, -0.05f}, {x + half, hole.Top(), -0.01f}), wood);
    }
    for (int i = 0; i <= rows; ++i) {
        const float y = hole.bottom + hole.height * i / rows, half = i % rows == 0 ? 0.04f : 0.014f;
        prop.Add("Flat", Bar({hole.left, y - half, -0.05f}, {hole.Right(), y + half, -0.01f}), wood);
    }
}

/// Adds a railing of upright bars along x.
void AddRailing(Prop& prop, float left, float right, float foot, float z, Colour wood) {
    AddBar(prop, "Smooth", {left, foot + 0.86f, z - 0.04f}, {right, foot + 0.93f, z + 0.04f}, wood);
    AddBar(prop, "Smooth", {left, foot + 0.12f, z - 0.03f}, {right, foot + 0.18f, z + 0.03f}, wood);
    AddBar(prop, "Smooth", {left, foot + 0.64f, z - 0.02f}, {right, foot + 0.68f, z + 0.02f}, wood);
    const int count = std::max(1, static_cast<int>((right - left) / 0.30f));
    for (int i = 1; i < count; ++i) {
        const float x = Lerp(left, right, static_cast<float>(i) / count);
        AddBar(prop, "Smooth", {x - 0.016f, foot + 0.18f, z - 0.016f}, {x + 0.016f, foot + 0.64f, z + 0.016f},
               wood);
    }
}

void AddPost(Prop& prop, float x, float z, float foot, float top, Colour wood, float radius = 0.11f) {
    prop.Add("Rough",
             Lathe({{radius * 1.7f, foot}, {radius * 1.5f, foot + 0.14f}, {0, foot + 0.14f}}, 10, 50)
                 .Move({x, 0, z}),
             {0.66f, 0.62f, 0.58f, 1});
    prop.Add("Smooth", Lathe({{radius, foot + 0.12f}, {radius * 0.92f, top}}, 10, 60).Move({x, 0, z}), wood);
}

/// Colour of the boards of pavilion and bridge.
constexpr Colour Decking{0.58f, 0.42f, 0.31f, 1};

/// Height of the pavilion's posts, which carry the roof.
constexpr float PavilionTop = 3.1f;

/// Adds a bench along the pavilion's edge at z < 0, between two values of x, and the railing behind it.
void AddPavilionBench(Prop& side, float from, float to) {
    constexpr float Edge = -PavilionHalf;
    AddBar(side, "Smooth", {from, 0.40f, Edge + 0.18f}, {to, 0.45f, Edge + 0.62f}, Decking * 1.1f, 0.01f);
    AddBar(side, "Smooth", {from + 0.1f, 0, Edge + 0.34f}, {to - 0.1f, 0.40f, Edge + 0.40f}, Lacquer);
    AddRailing(side, from, to, 0, Edge + 0.10f, Lacquer);
}

/// Adds one of the pavilion's four sides: benches and railing, and the beams below the roof. `turn` is the
/// side's direction in degrees, `gap` half the width of the entrance in its middle, or 0.
void AddPavilionSide(Prop& pavilion, Prop& roof, float turn, float gap) {
    constexpr float Half = PavilionHalf, End = Half - 0.36f;
    Prop side, beams;
    if (gap > 0) {
        AddPavilionBench(side, -End, -gap);
        AddPavilionBench(side, gap, End);
    } else {
        AddPavilionBench(side, -End, End);
    }

    AddBar(beams, "Smooth", {-Half, PavilionTop - 0.26f, -Half + 0.17f},
           {Half, PavilionTop - 0.02f, -Half + 0.33f}, Lacquer);
    AddBar(beams, "Smooth", {-Half, PavilionTop - 0.55f, -Half + 0.22f},
           {Half, PavilionTop - 0.48f, -Half + 0.28f}, Lacquer);

    const Matrix place = Matrix::Compose({}, Quaternion::Euler({0, turn, 0}), Vector3::One());
    pavilion.Add(side, place);
    roof.Add(beams, place);
}

}  // namespace

void AddRoof(Prop& prop, const SweptRoof& roof) {
    // The four corners of the eaves, both ends of the ridge, and for each corner the end to which it belongs.
    const float x = roof.halfWidth, z = roof.halfDepth;
    const Vector3 corners[] = {
        {-x, roof.eaves, -z}, {x, roof.eaves, -z}, {x, roof.eaves, z}, {-x, roof.eaves, z}};
    const Vector3 ends[] = {{-roof.ridge, roof.eaves, 0}, {roof.ridge, roof.eaves, 0}};
    const int endOfCorner[] = {0, 1, 1, 0};
    for (int i = 0; i < 4; ++i) {
        const int next = (i + 1) % 4;
        AddRoofSide(
            prop,
            {corners[i], corners[next], ends[endOfCorner[i]], ends[endOfCorner[next]], roof.rise, roof.lift},
            roof);
    }

    // A roof without a ridge ends in a point, which has an ornament.
    const float ridge = roof.eaves + roof.rise;
    const bool hasRidge = roof.ridge > 0.2f;
    if (hasRidge) {
        // The ends of the ridge turn upwards, like the corners of the roof.
        prop.Add("Rough",
                 Rod(CurveThrough({{-roof.ridge - 0.25f, ridge + 0.42f, 0},
                                   {-roof.ridge + 0.3f, ridge + 0.12f, 0},
                                   {0, ridge + 0.08f, 0},
                                   {roof.ridge - 0.3f, ridge + 0.12f, 0},
                                   {roof.ridge + 0.25f, ridge + 0.42f, 0}},
                                  2),
                     0.13f, 6),
                 roof.tiles * 1.1f);
    } else {
        prop.Add("Rough",
                 Lathe({{0.26f, ridge - 0.1f},
                        {0.20f, ridge + 0.12f},
                        {0.09f, ridge + 0.20f},
                        {0.17f, ridge + 0.38f},
                        {0.05f, ridge + 0.56f},
                        {0, ridge + 0.95f}},
                       10, 60),
                 {0.80f, 0.64f, 0.40f, 1});
    }
}

Prop TeaHouse(const std::string& name) {
    Prop house{name, {}};
    // `ground`: height of the ground floor. `out`: z of the gallery's front.
    const float half = 5.5f, deep = 8, ground = 3.9f, top = 7.3f, out = -1.15f;
    AddShop(house, 2 * half, ground,
            {.trade = Trade::Tea, .door = 0, .wood = Beam * 1.15f, .awning = {0, 0, 0, 0}, .seed = 2});

    // The gallery, which stands on posts.
    AddBar(house, "Smooth", {-half, ground - 0.12f, out - 0.1f}, {half, ground + 0.08f, 0.02f}, Beam, 0.02f);
    house.AddBoxCollider({-half, ground - 0.12f, out - 0.1f}, {half, ground + 0.08f, 0});
    // Add a collider for the lanterns below the gallery's edge, so that the house also fades when they hide
    // the player.
    house.AddBoxCollider({-half, ground - 0.75f, out - 0.16f}, {half, ground, out + 0.16f});

    // There is no post near the middle, so that people see the shop's name and the door.
    const float posts[] = {-half + 0.2f, -3.55f, -1.85f, 1.85f, 3.55f, half - 0.2f};
    for (size_t i = 0; i < std::size(posts); ++i) {
        const float x = posts[i];
        AddPost(house, x, out, 0, top, Lacquer, 0.10f);
        house.AddBoxCollider({x - 0.14f, 0, out - 0.14f}, {x + 0.14f, top, out + 0.14f});

        // Between this post and the next one: a railing, a paper window, and two lanterns.
        const bool isLast = i + 1 == std::size(posts);
        if (isLast) continue;
        const float next = posts[i + 1];
        AddRailing(house, x + 0.1f, next - 0.1f, ground + 0.08f, out, Lacquer);
        AddLattice(house, {x + 0.18f, ground + 0.35f, next - x - 0.36f, 2.5f}, Lacquer * 0.8f);
        house.Add(PaperLantern(0.19f, 0.23f, {1.0f, 0.42f, 0.24f, 1}),
                  Matrix::Compose({(x + next) / 2, top - 0.55f, out}, {}, Vector3::One()));
        house.Add(PaperLantern(0.15f, 0.18f, {1.0f, 0.46f, 0.26f, 1}),
                  Matrix::Compose({(x + next) / 2, ground - 0.55f, out}, {}, Vector3::One()));
    }

    // The walls of the upper floor and of both sides.
    AddWall(house, "Smooth", -half, half, ground, top, {}, Beam);
    AddBar(house, "Smooth", {-half, top - 0.22f, out - 0.08f}, {half, top, out + 0.08f}, Lacquer, 0.02f);
    for (const float side : {-1.0f, 1.0f}) {
        const float turn = -90 * side;
        Prop wall;
        AddWall(wall, "Rough", -deep / 2, deep / 2, 0, top, {}, {0.80f, 0.73f, 0.62f, 1});
        house.Add(wall, Matrix::Compose({half * side, 0, deep / 2}, Quaternion::Euler({0, turn, 0}),
                                        Vector3::One()));
    }

    Prop roof;
    AddRoof(roof, {.halfWidth = half + 0.25f,
                   .halfDepth = deep / 2 + 1.0f,
                   .ridge = 3.4f,
                   .eaves = top,
                   .rise = 3.4f,
                   .lift = 0.7f});
    house.Add(roof, Matrix::Compose({0, 0, deep / 2 - 0.7f}, {}, Vector3::One()));

    house.AddBoxCollider({-half, 0, 0}, {half, top + 3, deep});
    return house.BakeOcclusion(2.0f);
}

std::array<Prop, 2> LakePavilion() {
    Prop pavilion{"LakePavilion", {}}, roof{"PavilionRoof", {}};
    constexpr float half = PavilionHalf, top = PavilionTop;

    // The floor, the posts of the roof, and the piles below them.
    for (int i = 0; i < 12; ++i) {
        const float x = Lerp(-half, half, i / 12.0f);
        AddBar(pavilion, "Smooth", {x + 0.006f, -0.10f, -half}, {x + half / 6 - 0.006f, 0, half},
               VaryColour(Decking, static_cast<uint32_t>(i), 0.1f));
    }
    for (const float x : {-half + 0.25f, half - 0.25f}) {
        for (const float z : {-half + 0.25f, half - 0.25f}) {
            AddPost(roof, x, z, 0, top, Lacquer, 0.12f);
            roof.AddCameraBox({x - 0.15f, 0, z - 0.15f}, {x + 0.15f, top, z + 0.15f});
            pavilion.Add("Smooth", Rod({{x, -3.6f, z}, {x, -0.1f, z}}, 0.14f, 7), Decking * 0.7f);
        }
    }

    // Three closed sides, and the one where people enter from the bridge.
    for (const float turn : {0.0f, 90.0f, 270.0f}) AddPavilionSide(pavilion, roof, turn, /*gap=*/0);
    AddPavilionSide(pavilion, roof, 180, FootbridgeWidth / 2);

    constexpr float Out = 0.9f, Rise = 2.9f;
    AddRoof(roof, {.halfWidth = half + Out,
                   .halfDepth = half + Out,
                   .ridge = 0.05f,
                   .eaves = top,
                   .rise = Rise,
                   .lift = 0.75f});
    // The slopes are concave, so the roof is narrow at the top. Two colliders fit it better than one.
    constexpr float Eaves = half + Out, Beams = top - 0.55f, Middle = top + 0.4f * Rise;
    roof.AddCameraBox({-Eaves, Beams, -Eaves}, {Eaves, Middle, Eaves});
    roof.AddCameraBox({-half / 2, Middle, -half / 2}, {half / 2, top + Rise, half / 2});
    Prop::BakeOcclusion({&pavilion, &roof}, 1.6f);
    pavilion.lamps.push_back(
        {.position = {0, 2.5f, 0}, .colour = {1.0f, 0.76f, 0.50f, 1}, .intensity = 4, .range = 8});

    // Invisible walls keep people out of the water. They are too high to jump over.
    const float high = 6;
    pavilion.AddInvisibleWall({-half, 0, -half}, {half, high, -half + 0.62f});
    for (const float x : {-half, half - 0.62f})
        pavilion.AddInvisibleWall({x, 0, -half}, {x + 0.62f, high, half});
    for (const float x : {-half, FootbridgeWidth / 2})
        pavilion.AddInvisibleWall({x, 0, half - 0.62f}, {x + half - FootbridgeWidth / 2, high, half});
    pavilion.colliders.push_back({.middle = {0, -0.5f, 0}, .size = {2 * half, 1, 2 * half}, .floor = true});
    return {std::move(pavilion), std::move(roof)};
}

Prop Footbridge(float length) {
    Prop bridge{"Footbridge", {}};
    const float half = length / 2, wide = FootbridgeWidth / 2;
    const int count = static_cast<int>(length / 0.32f);
    for (int i = 0; i < count; ++i) {
        const float z = Lerp(-half, half, static_cast<float>(i) / count);
        AddBar(bridge, "Smooth", {-wide, -0.07f, z + 0.006f}, {wide, 0, z + length / count - 0.006f},
               VaryColour(Decking, static_cast<uint32_t>(i + 40), 0.1f));
    }

    for (const float side : {-1.0f, 1.0f}) {
        Prop rail;
        AddRailing(rail, -half, half, 0, 0, Lacquer);
        bridge.Add(rail, Matrix::Compose({(wide - 0.08f) * side, 0, 0}, Quaternion::Euler({0, 90, 0}),
                                         Vector3::One()));
        // The beam below the boards, and the piles that carry it.
        AddBar(bridge, "Smooth", {side * wide - 0.06f, -0.30f, -half}, {side * wide + 0.06f, -0.07f, half},
               Decking * 0.7f);
        for (const float z : {-half * 0.4f, half * 0.5f})
            bridge.Add("Smooth",
                       Rod({{side * (wide - 0.1f), -3.6f, z}, {side * (wide - 0.1f), 0, z}}, 0.12f, 6),
                       Decking * 0.7f);
        bridge.AddInvisibleWall({side > 0 ? wide - 0.14f : -wide - 0.1f, 0, -half},
                                {side > 0 ? wide + 0.1f : -wide + 0.14f, 6, half});
    }

    bridge.colliders.push_back({.middle = {0, -0.5f, 0}, .size = {2 * wide, 1, length + 1}, .floor = true});
    return bridge.BakeOcclusion(0.8f, /*onGround=*/false);
}

}  // namespace content
