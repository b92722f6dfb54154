#include "content/generators/plaza/Ground.h"

#include <algorithm>
#include <cmath>

#include "content/generators/plaza/Palette.h"
#include "content/generators/plaza/Square.h"
#include "content/generators/shape/AmbientOcclusion.h"
#include "content/generators/shape/Cut.h"
#include "content/generators/shape/Field.h"
#include "content/generators/shape/Noise.h"

namespace content {

namespace {

/// Returns a ring of paving between the radii `from` and `to`, with its stones in circles. `metres` is the
/// width of the paving's texture.
Surface Ring(Vector3 middle, float from, float to, float metres, int sides = 72) {
    const int rings = std::max(1, static_cast<int>(std::lround((to - from) / 0.9f)));
    // Repeat the texture a whole number of times around the ring, so that it has no seam.
    const float repeats = std::max(1.0f, std::round(3.1415927f * (from + to) / metres));

    Surface ring;
    for (int circle = 0; circle <= rings; ++circle) {
        const float radius = Lerp(from, to, static_cast<float>(circle) / rings);
        for (int side = 0; side <= sides; ++side) {
            const float turn = 6.2831853f * side / sides;
            ring.Add(middle + Vector3{std::sin(turn) * radius, 0, std::cos(turn) * radius});
            ring.coordinates.push_back({repeats * side / sides, radius / metres});
        }
    }
    const int nextCircle = sides + 1;
    for (int circle = 0; circle < rings; ++circle) {
        for (int side = 0; side < sides; ++side) {
            const auto at = static_cast<uint32_t>(circle * nextCircle + side);
            ring.AddQuad(at, at + nextCircle, at + nextCircle + 1, at + 1);
        }
    }
    ring.normals.assign(ring.VertexCount(), {0, 1, 0});
    return ring;
}

/// Returns a level rectangle, divided into pieces of about 1.7 m. `metres` is the width of its texture.
Surface PavingRectangle(float x0, float x1, float z0, float z1, float height, float metres) {
    const auto pieces = [](float length) {
        return std::max(1, static_cast<int>(std::lround(length / 1.7f)));
    };
    Surface level =
        Panel({x0, height, z0}, {0, 0, z1 - z0}, {x1 - x0, 0, 0}, pieces(z1 - z0), pieces(x1 - x0));
    level.colours.clear();
    ProjectTexture(level, metres);
    return level;
}

/// Adds the compass near the place where players arrive: a star with eight points, each half light and half
/// dark. Its layers are 5 mm apart in height, so that they don't flicker.
void AddCompass(Prop& ground, Vector3 middle, float radius) {
    constexpr float Layer = 0.005f;
    const Vector3 up{0, Layer, 0};
    const float edge = radius - 0.35f;
    ground.Add("Cobbles", Ring(middle + up, edge, radius, SettsWidth, 48).Paint(Slate));
    ground.Add("Paving", Ring(middle + up, 0.2f, edge, SlabsWidth, 48).Paint(Sand * 0.94f));

    // Returns a position in the direction of a point of the star. `point` counts clockwise from the north.
    const auto positionAt = [&](float point, float away, float layer) {
        const float turn = point * 0.7853982f;
        return middle + Vector3{std::sin(turn) * away, layer * Layer, std::cos(turn) * away};
    };
    for (int point = 0; point < 8; ++point) {
        // The star has eight points. The points for north-east, south-east, south-west and north-west are
        // shorter, and lie below the other four.
        const bool isLong = point % 2 == 0;
        const float reach = edge * (isLong ? 0.96f : 0.60f), waist = edge * 0.24f, layer = isLong ? 3 : 2;
        for (const float side : {-0.5f, 0.5f}) {
            // One half of the point: a triangle with clockwise corners.
            const Vector3 centre = positionAt(0, 0, layer), tip = positionAt(point, reach, layer),
                          corner = positionAt(point + side, waist, layer);
            Surface half;
            for (const Vector3& position : {centre, side < 0 ? corner : tip, side < 0 ? tip : corner})
                half.Add(position);
            half.AddTriangle(0, 1, 2);
            half.normals.assign(3, {0, 1, 0});
            ProjectTexture(half, SlabsWidth);
            ground.Add("Paving", half.Paint(side < 0 ? Chalk : Slate * 0.85f));
        }
    }
}

/// Adds paving with one colour.
void AddPaving(Prop& ground, const char* material, Surface surface, Colour colour) {
    ground.Add(material, std::move(surface.Paint(colour)));
}

/// Decorates the paving in front of the shops, where few things stand: with bands across it, and framed
/// lozenges between the bands. `side` is 1 in the east and -1 in the west.
void AddLozenges(Prop& ground, float side) {
    for (int i = 0; i < 6; ++i) {
        constexpr float Apart = 8.2f, Layer = 0.005f;
        const Vector3 middle{20.55f * side, 0, -24.3f + Apart * static_cast<float>(i)};
        const auto addLozenge = [&](float half, float layer, Colour colour) {
            Surface field = PavingRectangle(-half, half, -half, half, layer * Layer, SettsWidth);
            field.Transform(Matrix::Compose(middle, Quaternion::Euler({0, 45, 0}), Vector3::One()));
            ProjectTexture(field, SettsWidth);
            AddPaving(ground, "Cobbles", std::move(field), colour);
        };
        // The smaller lozenge lies on the larger one, which is visible as a frame.
        addLozenge(2.15f, 1, Slate);
        addLozenge(1.9f, 2, Rose);

        // There is no band between the last lozenge and the terrace.
        const float band = middle.z + Apart / 2;
        const bool isAtTerrace = band > TerraceFront - Apart / 2;
        if (isAtTerrace) continue;
        AddPaving(ground, "Cobbles",
                  PavingRectangle(middle.x - 4.05f, middle.x + 4.05f, band - 0.15f, band + 0.15f, Layer,
                                  SettsWidth),
                  Slate);
    }
}

}  // namespace

Prop Ground(const std::vector<Surface>& around) {
    Prop ground{"Ground", {}};

    // Put the rings around the fountain 5 mm above the other paving. The hole that is cut into the other
    // paving has straight edges, so some of that paving remains below the rings. At the same height, the two
    // would flicker.
    const Vector3 fountain{0, 0.005f, FountainZ};
    const float outer = 9.6f;
    AddPaving(ground, "Paving", Ring(fountain, 2.9f, 5.6f, SlabsWidth), Sand);
    AddPaving(ground, "Cobbles", Ring(fountain, 5.6f, 6.2f, SettsWidth), Slate);
    AddPaving(ground, "Paving", Ring(fountain, 6.2f, 9.0f, SlabsWidth), Rose);
    AddPaving(ground, "Cobbles", Ring(fountain, 9.0f, outer, SettsWidth), Slate);
    AddCompass(ground, {0, 0, CompassZ}, 2.7f);

    // The paving continues a little below the houses and the terrace.
    const float under = 0.4f, south = SouthFront - under, north = TerraceFront + under,
                far = SideFront + under;

    // Adds a strip of paving from the lake to the terrace, between two values of x. Leaves out the rings
    // around the fountain.
    const auto addStrip = [&](const char* material, float from, float to, Colour colour) {
        const float metres = material == std::string("Paving") ? SlabsWidth : SettsWidth;
        Surface level = PavingRectangle(std::min(from, to), std::max(from, to), south, north, 0, metres);
        level = Cut(std::move(level), [&](Vector3 p) { return outer - 0.03f - Distance(p, fountain); }).first;
        // Cut() has moved vertices. Set their texture coordinates again, or the joints between the stones
        // would be bent.
        ProjectTexture(level, metres);
        AddPaving(ground, material, std::move(level), colour);
    };

    // A light path leads from the lake past the fountain to the steps. Dark bands run along the path, the
    // trees and the houses.
    addStrip("Paving", -2.4f, 2.4f, Chalk);
    for (const float side : {-1.0f, 1.0f}) {
        addStrip("Cobbles", 2.4f * side, 2.7f * side, Slate);
        addStrip("Paving", 2.7f * side, 11.1f * side, Sand);
        addStrip("Cobbles", 11.1f * side, 11.7f * side, Slate);
        addStrip("Cobbles", 11.7f * side, 15.9f * side, Rose);
        addStrip("Cobbles", 15.9f * side, 16.5f * side, Slate);
        addStrip("Paving", 16.5f * side, 24.6f * side, Sand);
        addStrip("Cobbles", 24.6f * side, far * side, Slate);
        AddLozenges(ground, side);

        // The terrace's wall beside the steps.
        const float from = StairsHalf - 0.1f;
        Surface wall = Panel({side > 0 ? from : -far, 0, TerraceFront}, {0, TerraceHeight, 0},
                             {far - from, 0, 0}, 1, 12);
        ProjectTexture(wall, SlabsWidth);
        AddPaving(ground, "Paving", std::move(wall), Sand);
    }

    // The terrace.
    AddPaving(ground, "Paving",
              PavingRectangle(-far, far, TerraceFront, NorthFront + under, TerraceHeight, SlabsWidth), Sand);

    std::vector<Surface*> own;
    for (auto& [material, surface] : ground.parts) own.push_back(&surface);
    constexpr float Reach = 2.5f;
    constexpr bool OnGround = false;  // since this is the ground
    constexpr int Rays = 40;
    BakeAmbientOcclusion(own, Reach, OnGround, Rays, around);
    return ground;
}

Prop ShopLight() {
    Prop light{"ShopLight", {}};
    const float reach = 4.2f, length = TerraceFront - SouthFront - 1;
    for (const float side : {-1.0f, 1.0f}) {
        Surface pool =
            Panel({SideFront - reach, 0.015f, SouthFront + 0.5f}, {0, 0, length}, {reach, 0, 0}, 24, 6);
        if (side < 0) pool = pool.Mirrored();
        pool.Paint([&](Vector3 p, Vector3) {
            // 0 at the shops, 1 where the light ends.
            const float away = (SideFront - std::fabs(p.x)) / reach;
            // Vary the brightness along the shops: more light comes through the panes than through doors and
            // walls.
            const float bright = std::pow(1 - away, 1.5f) * (0.85f + 0.15f * std::sin(p.z * 1.3f));
            return ToUnlitColour(Colour{0.62f, 0.33f, 0.10f, 1} * bright);
        });
        light.parts["Shine"].Append(pool);
    }
    return light;
}

}  // namespace content
