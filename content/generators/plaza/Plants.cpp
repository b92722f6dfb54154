#include "content/generators/plaza/Plants.h"

#include <algorithm>
#include <cmath>

#include "content/generators/plaza/Palette.h"
#include "content/generators/shape/Noise.h"
#include "content/generators/shape/Polygonise.h"
#include "content/generators/shape/Simplify.h"
#include "content/generators/shape/Sweep.h"

namespace content {

namespace {

/// A part of the foliage with the shape of an egg. Several of them form a crown or a hedge.
struct Cushion {
    Vector3 middle, radii;
};

/// Returns the shape of the foliage: all cushions, smoothly joined.
Field Foliage(const std::vector<Cushion>& cushions) {
    std::vector<Field> eggs;
    for (const Cushion& cushion : cushions) eggs.push_back(Ellipsoid(cushion.middle, cushion.radii));
    return SmoothUnion(0.25f, std::move(eggs));
}

/// Adds a leaf, or a small spray of leaves: two triangles with a bend along the middle. `front` is the
/// direction in which the leaf faces, and `along` the one from its stalk to its tip. All vertices get the
/// same `normal`, which decides how the leaf is lit.
void AddLeaf(Surface& leaves, Vector3 position, Vector3 front, Vector3 along, float size, Vector3 normal,
             Colour colour) {
    const Vector3 side = Cross(along, front).Normalised();
    const uint32_t stalk = leaves.Add(position - along * (size * 0.5f));
    leaves.Add(position + side * (size * 0.34f) - front * (size * 0.10f));
    leaves.Add(position + along * (size * 0.5f) - front * (size * 0.08f));
    leaves.Add(position - side * (size * 0.34f) - front * (size * 0.10f));
    leaves.AddTriangle(stalk, stalk + 1, stalk + 2);
    leaves.AddTriangle(stalk, stalk + 2, stalk + 3);
    leaves.normals.insert(leaves.normals.end(), 4, normal);
    // Make the leaf darker at its stalk, as if other leaves shaded it there.
    for (const float brightness : {0.78f, 0.96f, 1.12f, 0.96f})
        leaves.colours.push_back(
            {colour.r * brightness, colour.g * brightness, colour.b * brightness, colour.a});
}

/// Returns a place for a leaf, on the foliage or at most `maxDepth` metres inside it. The place is far from
/// all `takenPlaces`, so that leaves hardly cover each other.
Vector3 FreePlace(const Field& foliage, const std::vector<Cushion>& cushions, float maxDepth,
                  const std::vector<Vector3>& takenPlaces, Dice& dice) {
    // Compare several random points, and choose the one that is farthest from its nearest taken point.
    constexpr int Tries = 8;
    Vector3 bestPlace;
    float bestDistance = -1;  // squared, like all distances here
    int tries = 0;
    while (tries < Tries) {
        const Cushion& cushion = cushions[dice.Pick(cushions.size())];
        const Vector3 position = cushion.middle + dice.Direction() * cushion.radii * dice.Next(0.94f, 1.05f);
        const bool isTooDeep = foliage(position) < -maxDepth;  // the field is negative inside the foliage
        if (isTooDeep) continue;
        ++tries;

        float nearestTaken = 1e9f;
        for (const Vector3& other : takenPlaces)
            nearestTaken = std::min(nearestTaken, (other - position).SquaredLength());
        if (nearestTaken > bestDistance) {
            bestDistance = nearestTaken;
            bestPlace = position;
        }
    }
    return bestPlace;
}

/// Returns leaves that cover the foliage. Their normals follow the shape of the whole crown, so that the
/// light on the crown is soft.
Surface Leaves(const Field& foliage, const std::vector<Cushion>& cushions, int count, float size,
               Colour colour, Dice& dice) {
    Surface leaves;
    std::vector<Vector3> takenPlaces;
    for (int i = 1; i <= count; ++i) {
        const Vector3 position = FreePlace(foliage, cushions, /*maxDepth=*/size * 0.45f, takenPlaces, dice);
        takenPlaces.push_back(position);

        // Distance in metres from the foliage's surface, negative inside.
        const float distance = foliage(position);
        // The leaf faces outwards, more or less, and hangs down a little.
        const Vector3 outwards = NormalAt(foliage, position, 0.05f);
        const Vector3 front = (outwards + dice.Direction() * 0.55f).Normalised();
        const Vector3 along = ProjectOnPlane(dice.Direction() + Vector3{0, -0.5f, 0}, front).Normalised();
        const Vector3 normal = (outwards * 1.2f + front * 0.35f + Vector3{0, 0.25f, 0}).Normalised();

        Colour leafColour =
            VaryColour(colour, /*seed=*/static_cast<uint32_t>(i * 31 + count), /*amount=*/0.10f);
        // The alpha says how much of the sky the leaf sees: less inside the foliage and on its underside.
        leafColour.a = std::clamp(0.70f + distance / size * 0.4f + 0.25f * outwards.y, 0.45f, 1.0f);
        AddLeaf(leaves, position, front, along, size * dice.Next(0.8f, 1.25f), normal, leafColour);
    }
    return leaves;
}

/// Returns a solid core, which closes most of the gaps between the leaves. It is smaller than the foliage by
/// `inset` metres. `cell`: size of its details, in metres.
Surface FoliageCore(const Field& foliage, Box box, float inset, float cell, size_t triangles, Colour colour) {
    const Field core = Grow(foliage, -inset);
    Surface surface = Polygonise(core, box, cell);
    Simplify(surface, {.triangles = triangles});
    SnapTo(core, surface, cell);  // restores the normals, which Simplify() has removed
    // The core is darker than the leaves. Its alpha says that it sees little of the sky.
    surface.Paint({colour.r * 0.88f, colour.g * 0.88f, colour.b * 0.84f, 0.62f});
    return surface;
}

/// Adds a branch or the trunk. Its radius changes from `startRadius` to `endRadius` along the path.
void AddBranch(Prop& tree, const std::vector<Vector3>& path, float startRadius, float endRadius) {
    const auto halfSize = [=](float t) {
        const float radius = Lerp(startRadius, endRadius, t);
        return Vector2{radius, radius};
    };
    // The branch is round, so it doesn't matter which way is up.
    const auto up = [](Vector3) { return Vector3{0.3f, 0, 1}; };
    constexpr int Sides = 6;
    Surface branch = Sweep(SectionsAlong(path, halfSize, up), Sides);
    branch.coordinates.clear();  // the material has no texture
    tree.Add("Smooth", branch.Paint(Bark));
}

}  // namespace

/// Returns a broad-leaved tree, about `height` metres high. The same seed gives the same tree.
Prop Tree(const std::string& name, float height, uint32_t seed) {
    Dice dice(seed);
    Prop tree{.name = name};
    // `forkHeight`: height at which the branches leave the trunk. `crownHeight`: height of the crown's
    // middle.
    const float forkHeight = height * 0.36f, crownHeight = height * 0.66f, crownRadius = height * 0.30f;
    const Vector3 lean{dice.Next(-0.12f, 0.12f), 0, dice.Next(-0.12f, 0.12f)};
    const Vector3 forkPlace = lean + Vector3{0, forkHeight, 0};
    AddBranch(tree,
              {{0, -0.1f, 0},
               lean * 0.3f + Vector3{0, forkHeight * 0.5f, 0},
               forkPlace,
               lean + Vector3{0, crownHeight, 0}},
              height * 0.030f, height * 0.006f);

    // The crown consists of egg-shaped cushions of leaves: one in its middle, and others around it, each at
    // the end of a branch.
    std::vector<Cushion> cushions{{lean + Vector3{0, crownHeight + height * 0.10f, 0},
                                   {crownRadius * 0.80f, height * 0.20f, crownRadius * 0.80f}}};
    const int branches = 7;
    for (int i = 0; i < branches; ++i) {
        const float angle = FullCircle * (i + dice.Next(-0.25f, 0.25f)) / branches;
        const float distance = crownRadius * dice.Next(0.50f, 0.72f),
                    y = crownHeight + height * dice.Next(-0.11f, 0.08f);
        const Vector3 middle = lean + Vector3{std::cos(angle) * distance, y, std::sin(angle) * distance};
        const float size = crownRadius * dice.Next(0.52f, 0.70f);
        cushions.push_back({middle, {size, size * 0.78f, size}});
        AddBranch(tree,
                  {forkPlace - Vector3{0, height * 0.06f, 0},
                   Lerp(forkPlace, middle, 0.5f) + Vector3{0, height * 0.03f, 0}, middle},
                  height * 0.014f, height * 0.005f);
    }

    const Field foliage = Foliage(cushions);
    const Box box{{-crownRadius * 1.8f, forkHeight, -crownRadius * 1.8f},
                  {crownRadius * 1.8f, height * 1.1f, crownRadius * 1.8f}};
    const Colour colour = VaryColour(Leaf, seed, /*amount=*/0.10f);
    tree.Add("Soft", FoliageCore(foliage, box, /*inset=*/height * 0.012f, /*cell=*/height * 0.040f,
                                 /*triangles=*/160, colour));
    tree.Add("Soft", Leaves(foliage, cushions, /*count=*/845, /*size=*/height * 0.057f, colour, dice));

    // The trunk stops people, and the ball around the crown stops those who jump. For the camera, a ball
    // around each cushion fits the crown better.
    tree.AddBoxCollider({-0.28f, 0, -0.28f}, {0.28f, height * 0.9f, 0.28f});
    tree.colliders.push_back({lean + Vector3{0, crownHeight, 0}, Vector3::One() * (crownRadius * 2.2f),
                              PropCollider::Shape::Ball});
    tree.colliders.back().isIgnoredByCamera = true;
    for (const Cushion& cushion : cushions) {
        tree.colliders.push_back({.middle = cushion.middle,
                                  .size = Vector3::One() * (cushion.radii.x * 1.9f),
                                  .shape = PropCollider::Shape::Ball,
                                  .isOnlyForCamera = true});
    }
    return tree;
}

/// Returns a stone trough with a hedge and flowers, which is `length` metres long along x.
Prop Planter(const std::string& name, float length, uint32_t seed) {
    Dice dice(seed);
    Prop planter{.name = name};
    const float halfLength = length * 0.5f, halfDepth = 0.45f, wallThickness = 0.07f;
    const Colour stone{0.74f, 0.70f, 0.66f, 1};

    // The four walls of the trough, and the earth in it.
    for (const float side : {-1.0f, 1.0f}) {
        const float z = halfDepth * side, x = halfLength * side;
        planter.Add("Rough",
                    Slab({-halfLength, 0, std::min(z, z - wallThickness * side)},
                         {halfLength, 0.48f, std::max(z, z - wallThickness * side)}, /*bevel=*/0.015f),
                    stone);
        planter.Add(
            "Rough",
            Slab({std::min(x, x - wallThickness * side), 0, -halfDepth + wallThickness},
                 {std::max(x, x - wallThickness * side), 0.48f, halfDepth - wallThickness}, /*bevel=*/0.015f),
            stone);
    }
    planter.Add("Rough",
                Slab({-halfLength + wallThickness, 0.30f, -halfDepth + wallThickness},
                     {halfLength - wallThickness, 0.42f, halfDepth - wallThickness}),
                {0.30f, 0.23f, 0.18f, 1});

    // The hedge, with leaves and some blossoms.
    std::vector<Cushion> cushions;
    const int cushionCount = std::max(2, static_cast<int>(length / 0.45f));
    for (int i = 0; i < cushionCount; ++i) {
        const float x = -halfLength + 0.30f + (length - 0.60f) * i / (cushionCount - 1);
        cushions.push_back({{x, dice.Next(0.60f, 0.70f), dice.Next(-0.04f, 0.04f)},
                            {0.34f, dice.Next(0.26f, 0.34f), 0.33f}});
    }
    const Field hedge = Foliage(cushions);
    const Colour green{0.36f, 0.52f, 0.26f, 1};
    planter.Add("Soft",
                FoliageCore(hedge, {{-halfLength - 0.2f, 0.38f, -0.6f}, {halfLength + 0.2f, 1.2f, 0.6f}},
                            /*inset=*/0.03f, /*cell=*/0.06f, /*triangles=*/110, green));
    planter.Add("Soft",
                Leaves(hedge, cushions, static_cast<int>(length * 150), /*size=*/0.115f, green, dice));
    const Colour blossoms[] = {{0.95f, 0.55f, 0.60f, 1}, {0.98f, 0.86f, 0.55f, 1}, {0.93f, 0.90f, 0.95f, 1}};
    planter.Add("Soft", Leaves(hedge, cushions, static_cast<int>(length * 34), /*size=*/0.085f,
                               blossoms[seed % 3], dice));

    planter.AddBoxCollider({-halfLength, 0, -halfDepth}, {halfLength, 0.85f, halfDepth});
    return planter;
}

}  // namespace content
