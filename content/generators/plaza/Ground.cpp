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

/// Difference in height between surfaces that lie on top of each other, in metres. Without it, they would
/// flicker.
constexpr float LayerHeight = 0.005f;

/// Returns a ring of paving between the radii `inner` and `outer`, with its stones in circles. `textureWidth`
/// is the width of the paving's texture.
Surface Ring(Vector3 middle, float inner, float outer, float textureWidth, int sides = 72) {
    // Divide the ring into bands of about 0.9 m, because shade is stored for each vertex.
    const int bands = std::max(1, static_cast<int>(std::lround((outer - inner) / 0.9f)));
    // Repeat the texture a whole number of times around the ring, so that it has no seam.
    const float circumference = FullCircle / 2 * (inner + outer);  // halfway between the edges
    const float repeats = std::max(1.0f, std::round(circumference / textureWidth));

    Surface ring;
    for (int circle = 0; circle <= bands; ++circle) {
        const float radius = Lerp(inner, outer, static_cast<float>(circle) / bands);
        for (int side = 0; side <= sides; ++side) {
            const float angle = FullCircle * side / sides;
            ring.Add(middle + Vector3{std::sin(angle) * radius, 0, std::cos(angle) * radius});
            ring.coordinates.push_back({repeats * side / sides, radius / textureWidth});
        }
    }
    const int nextCircle = sides + 1;
    for (int circle = 0; circle < bands; ++circle) {
        for (int side = 0; side < sides; ++side) {
            const auto at = static_cast<uint32_t>(circle * nextCircle + side);
            ring.AddQuad(at, at + nextCircle, at + nextCircle + 1, at + 1);
        }
    }
    ring.normals.assign(ring.VertexCount(), {0, 1, 0});
    return ring;
}

/// Returns a level rectangle of paving. `textureWidth` is the width of its texture.
Surface PavingRectangle(float x0, float x1, float z0, float z1, float height, float textureWidth) {
    // Divide the rectangle into pieces of about 1.7 m, because shade is stored for each vertex.
    const auto piecesFor = [](float length) {
        return std::max(1, static_cast<int>(std::lround(length / 1.7f)));
    };
    Surface paving =
        Panel({x0, height, z0}, {0, 0, z1 - z0}, {x1 - x0, 0, 0}, piecesFor(z1 - z0), piecesFor(x1 - x0));
    paving.colours.clear();  // AddPaving() sets them
    ProjectTexture(paving, textureWidth);
    return paving;
}

/// Adds the compass near the place where players arrive: a star with eight points, each half light and half
/// dark.
void AddCompass(Prop& ground, Vector3 middle, float radius) {
    const Vector3 oneLayer{0, LayerHeight, 0};
    const float starRadius = radius - 0.35f;
    ground.Add("Cobbles",
               Ring(middle + oneLayer, starRadius, radius, CobblesTextureWidth, /*sides=*/48).Paint(Slate));
    ground.Add(
        "Paving",
        Ring(middle + oneLayer, 0.2f, starRadius, PavingTextureWidth, /*sides=*/48).Paint(Sand * 0.94f));

    // Returns a position in the direction of a point of the star. `point` counts clockwise from the north.
    const auto positionAt = [&](float point, float distance, float layer) {
        const float angle = point * (FullCircle / 8);
        return middle + Vector3{std::sin(angle) * distance, layer * LayerHeight, std::cos(angle) * distance};
    };
    for (int point = 0; point < 8; ++point) {
        // The star has eight points. The points for north-east, south-east, south-west and north-west are
        // shorter, and lie below the other four.
        const bool isLong = point % 2 == 0;
        const float length = starRadius * (isLong ? 0.96f : 0.60f), notchDistance = starRadius * 0.24f,
                    layer = isLong ? 3 : 2;
        for (const float side : {-0.5f, 0.5f}) {
            // One half of the point: a triangle with clockwise corners. `notch` is the corner between this
            // point of the star and the next one on that side.
            const Vector3 centre = positionAt(0, 0, layer), tip = positionAt(point, length, layer),
                          notch = positionAt(point + side, notchDistance, layer);
            Surface half;
            for (const Vector3& position : {centre, side < 0 ? notch : tip, side < 0 ? tip : notch})
                half.Add(position);
            half.AddTriangle(0, 1, 2);
            half.normals.assign(3, {0, 1, 0});
            ProjectTexture(half, PavingTextureWidth);
            ground.Add("Paving", half.Paint(side < 0 ? Chalk : Slate * 0.85f));
        }
    }
}

/// Adds paving with one colour.
void AddPaving(Prop& ground, const char* material, Surface surface, Colour colour) {
    ground.Add(material, std::move(surface.Paint(colour)));
}

/// Decorates the strip of paving in front of the shops, where few things stand: with bands across it, and
/// framed lozenges between the bands. `side` is 1 in the east and -1 in the west.
void AddLozenges(Prop& ground, float side) {
    // Position and size of the strip in the east, and z of the southernmost lozenge.
    constexpr float StripMiddle = 20.55f, StripHalfWidth = 4.05f, FirstZ = -24.3f;
    for (int i = 0; i < 6; ++i) {
        constexpr float Spacing = 8.2f;
        const Vector3 middle{StripMiddle * side, 0, FirstZ + Spacing * static_cast<float>(i)};
        const auto addLozenge = [&](float halfWidth, float layer, Colour colour) {
            Surface lozenge = PavingRectangle(-halfWidth, halfWidth, -halfWidth, halfWidth,
                                              layer * LayerHeight, CobblesTextureWidth);
            lozenge.Transform(Matrix::Compose(middle, Quaternion::Euler({0, 45, 0}), Vector3::One()));
            // Only the outline is turned: the rows of stones run in the same direction as around the lozenge.
            ProjectTexture(lozenge, CobblesTextureWidth);
            AddPaving(ground, "Cobbles", std::move(lozenge), colour);
        };
        // The smaller lozenge lies on the larger one, which is visible as a frame.
        addLozenge(2.15f, /*layer=*/1, Slate);
        addLozenge(1.9f, /*layer=*/2, Rose);

        // There is no band between the northernmost lozenge and the terrace.
        const float bandZ = middle.z + Spacing / 2;
        const bool isAtTerrace = bandZ > TerraceFront - Spacing / 2;
        if (isAtTerrace) continue;
        AddPaving(ground, "Cobbles",
                  PavingRectangle(middle.x - StripHalfWidth, middle.x + StripHalfWidth, bandZ - 0.15f,
                                  bandZ + 0.15f, LayerHeight, CobblesTextureWidth),
                  Slate);
    }
}

/// The paving continues a little below the houses and the terrace, by `PavingOverlap` metres.
constexpr float PavingOverlap = 0.4f, PavingHalfWidth = SideFront + PavingOverlap;

/// Middle and outer radius of the rings around the fountain.
///
/// The rings are a layer above the other paving. The hole that AddStrip() cuts into the other paving has
/// straight edges, so some of that paving remains below the rings. At the same height, the two would flicker.
constexpr Vector3 RingsMiddle{0, LayerHeight, FountainZ};
constexpr float RingsRadius = 9.6f;

/// Adds four rings of paving around the fountain, in different colours.
void AddFountainRings(Prop& ground) {
    AddPaving(ground, "Paving", Ring(RingsMiddle, 2.9f, 5.6f, PavingTextureWidth), Sand);
    AddPaving(ground, "Cobbles", Ring(RingsMiddle, 5.6f, 6.2f, CobblesTextureWidth), Slate);
    AddPaving(ground, "Paving", Ring(RingsMiddle, 6.2f, 9.0f, PavingTextureWidth), Rose);
    AddPaving(ground, "Cobbles", Ring(RingsMiddle, 9.0f, RingsRadius, CobblesTextureWidth), Slate);
}

/// Adds a strip of paving from the lake to the terrace, between two values of x. Leaves out the rings around
/// the fountain.
void AddStrip(Prop& ground, const char* material, float from, float to, Colour colour) {
    const float textureWidth = material == std::string("Paving") ? PavingTextureWidth : CobblesTextureWidth;
    const float south = SouthFront - PavingOverlap, north = TerraceFront + PavingOverlap;
    Surface strip = PavingRectangle(std::min(from, to), std::max(from, to), south, north, 0, textureWidth);
    // The strip continues a little below the rings, so that there is no gap.
    constexpr float Overlap = 0.03f;
    const auto distanceInside = [](Vector3 p) { return RingsRadius - Overlap - Distance(p, RingsMiddle); };
    // Cut() returns first the part where this distance is negative: outside the rings.
    strip = Cut(std::move(strip), distanceInside).first;

    // Cut() has moved vertices. Set their texture coordinates again, or the joints between the stones would
    // be bent.
    ProjectTexture(strip, textureWidth);
    AddPaving(ground, material, std::move(strip), colour);
}

/// Adds the terrace's wall beside the steps. `side` is 1 in the east and -1 in the west.
void AddTerraceWall(Prop& ground, float side) {
    // The wall begins 10 cm behind the steps, at `innerEnd`.
    const float innerEnd = StairsHalfWidth - 0.1f, left = side > 0 ? innerEnd : -PavingHalfWidth;
    Surface wall = Panel({left, 0, TerraceFront}, {0, TerraceHeight, 0}, {PavingHalfWidth - innerEnd, 0, 0},
                         /*pieces=*/1, /*rows=*/12);
    ProjectTexture(wall, PavingTextureWidth);
    AddPaving(ground, "Paving", std::move(wall), Sand);
}

}  // namespace

/// Returns the paving of the town square and its terrace. The things in `around` stand on the paving and
/// shade it.
Prop Ground(const std::vector<Surface>& around) {
    Prop ground{.name = "Ground"};
    AddFountainRings(ground);
    AddCompass(ground, {0, 0, CompassZ}, /*radius=*/2.7f);

    // A light path leads from the lake past the fountain to the steps.
    AddStrip(ground, "Paving", -2.4f, 2.4f, Chalk);
    // On each side of the path: open space, a strip with the trees, and a strip in front of the shops, with
    // dark bands in between.
    for (const float side : {-1.0f, 1.0f}) {
        AddStrip(ground, "Cobbles", 2.4f * side, 2.7f * side, Slate);
        AddStrip(ground, "Paving", 2.7f * side, 11.1f * side, Sand);
        AddStrip(ground, "Cobbles", 11.1f * side, 11.7f * side, Slate);
        AddStrip(ground, "Cobbles", 11.7f * side, 15.9f * side, Rose);
        AddStrip(ground, "Cobbles", 15.9f * side, 16.5f * side, Slate);
        AddStrip(ground, "Paving", 16.5f * side, 24.6f * side, Sand);
        AddStrip(ground, "Cobbles", 24.6f * side, PavingHalfWidth * side, Slate);
        AddLozenges(ground, side);
        AddTerraceWall(ground, side);
    }

    // The terrace.
    AddPaving(ground, "Paving",
              PavingRectangle(-PavingHalfWidth, PavingHalfWidth, TerraceFront, NorthFront + PavingOverlap,
                              TerraceHeight, PavingTextureWidth),
              Sand);

    std::vector<Surface*> surfaces;
    for (auto& [material, surface] : ground.parts) surfaces.push_back(&surface);
    constexpr float Reach = 2.5f;
    constexpr bool DarkenedByGround = false;  // these surfaces are the ground
    constexpr int Rays = 40;
    BakeAmbientOcclusion(surfaces, Reach, DarkenedByGround, Rays, around);
    return ground;
}

/// Returns the light that falls from the shops' windows onto the paving, on both sides of the town square.
Prop ShopLight() {
    Prop light{.name = "ShopLight"};
    const float reach = 4.2f, length = TerraceFront - SouthFront - 1;
    for (const float side : {-1.0f, 1.0f}) {
        Surface glow = Panel({SideFront - reach, 0.015f, SouthFront + 0.5f}, {0, 0, length}, {reach, 0, 0},
                             /*pieces=*/24, /*rows=*/6);
        if (side < 0) glow = glow.Mirrored();  // from the eastern side to the western one
        glow.Paint([&](Vector3 position, Vector3) {
            // The distance from the shops: 0 at their fronts, 1 where the light ends.
            const float distance = (SideFront - std::fabs(position.x)) / reach;
            // Vary the brightness along the shops: more light comes through the panes than through doors and
            // walls.
            const float brightness =
                std::pow(1 - distance, 1.5f) * (0.85f + 0.15f * std::sin(position.z * 1.3f));
            return ToUnlitColour(Colour{0.62f, 0.33f, 0.10f, 1} * brightness);
        });
        light.parts["Shine"].Append(glow);
    }
    return light;
}

}  // namespace content
