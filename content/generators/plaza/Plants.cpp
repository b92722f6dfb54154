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

/// Adds a leaf, or a small spray of leaves: two triangles with a bend along the middle. It faces `front`, and
/// its end points to `tip`. `light` is the normal of all its vertices.
void AddLeaf(Surface& leaves, Vector3 position, Vector3 front, Vector3 tip, float size, Vector3 light,
             Colour colour) {
    const Vector3 side = Cross(tip, front).Normalised();
    const uint32_t base = leaves.Add(position - tip * (size * 0.5f));
    leaves.Add(position + side * (size * 0.34f) - front * (size * 0.10f));
    leaves.Add(position + tip * (size * 0.5f) - front * (size * 0.08f));
    leaves.Add(position - side * (size * 0.34f) - front * (size * 0.10f));
    leaves.AddTriangle(base, base + 1, base + 2);
    leaves.AddTriangle(base, base + 2, base + 3);
    leaves.normals.insert(leaves.normals.end(), 4, light);
    // Make the leaf darker at its stalk, as if other leaves shaded it there.
    for (const float bright : {0.78f, 0.96f, 1.12f, 0.96f})
        leaves.colours.push_back({colour.r * bright, colour.g * bright, colour.b * bright, colour.a});
}

/// Returns a point on the foliage that is far from all points in `taken`, so that leaves hardly cover each
/// other. Ignores points that are too far inside the foliage: those where its field is below `deepest`.
Vector3 FreePlace(const Field& foliage, const std::vector<Cushion>& cushions, float deepest,
                  const std::vector<Vector3>& taken, Dice& dice) {
    // Compare several random points. `most`: squared distance from the best one to the nearest taken point.
    constexpr int Tries = 8;
    Vector3 best;
    float most = -1;
    int tries = 0;
    while (tries < Tries) {
        const Cushion& cushion = cushions[static_cast<size_t>(dice.Next(0, cushions.size() - 0.001f))];
        const Vector3 position = cushion.middle + dice.Direction() * cushion.radii * dice.Next(0.94f, 1.05f);
        const bool isTooDeep = foliage(position) < deepest;
        if (isTooDeep) continue;
        ++tries;

        float nearest = 1e9f;
        for (const Vector3& other : taken) nearest = std::min(nearest, (other - position).SquaredLength());
        if (nearest > most) {
            most = nearest;
            best = position;
        }
    }
    return best;
}

/// Returns leaves that cover the foliage. Their normals follow the shape of the whole crown, so that the
/// light on the crown is soft.
Surface Leaves(const Field& foliage, const std::vector<Cushion>& cushions, int count, float size,
               Colour colour, Dice& dice) {
    Surface leaves;
    std::vector<Vector3> taken;
    for (int i = 1; i <= count; ++i) {
        const Vector3 position = FreePlace(foliage, cushions, -size * 0.45f, taken, dice);
        taken.push_back(position);

        const float depth = foliage(position);
        const Vector3 out = NormalAt(foliage, position, 0.05f);
        const Vector3 front = (out + dice.Direction() * 0.55f).Normalised();
        const Vector3 tip = ProjectOnPlane(dice.Direction() + Vector3{0, -0.5f, 0}, front).Normalised();
        const Vector3 light = (out * 1.2f + front * 0.35f + Vector3{0, 0.25f, 0}).Normalised();

        // Leaves inside the foliage and on its underside see less of the sky, which is stored in the alpha.
        Colour own = VaryColour(colour, static_cast<uint32_t>(i * 31 + count), 0.10f);
        own.a = std::clamp(0.70f + depth / size * 0.4f + 0.25f * out.y, 0.45f, 1.0f);
        AddLeaf(leaves, position, front, tip, size * dice.Next(0.8f, 1.25f), light, own);
    }
    return leaves;
}

/// Returns a solid core for the crown, which closes most of the gaps between the leaves. It is smaller than
/// the foliage by `shrink` metres.
Surface FoliageCore(const Field& foliage, Box box, float shrink, float cell, size_t triangles,
                    Colour colour) {
    const Field heart = Grow(foliage, -shrink);
    Surface surface = Polygonise(heart, box, cell);
    Simplify(surface, {.triangles = triangles});
    SnapTo(heart, surface, cell);
    surface.Paint({colour.r * 0.88f, colour.g * 0.88f, colour.b * 0.84f, 0.62f});
    return surface;
}

/// Adds a branch or the trunk. Its radius changes from `from` to `to` along the path.
void AddBranch(Prop& tree, const std::vector<Vector3>& path, float from, float to) {
    const auto halfSize = [=](float t) {
        const float radius = Lerp(from, to, t);
        return Vector2{radius, radius};
    };
    const auto normal = [](Vector3) { return Vector3{0.3f, 0, 1}; };
    constexpr int Sides = 6;
    Surface branch = Sweep(SectionsAlong(path, halfSize, normal), Sides);
    branch.coordinates.clear();
    tree.Add("Smooth", branch.Paint(Bark));
}

}  // namespace

Prop Tree(const std::string& name, float height, uint32_t seed) {
    Dice dice(seed);
    Prop tree{name, {}};
    // `fork`: height at which the trunk divides. `crown`: height of the crown's middle. `wide`: its radius.
    const float fork = height * 0.36f, crown = height * 0.66f, wide = height * 0.30f;
    const Vector3 lean{dice.Next(-0.12f, 0.12f), 0, dice.Next(-0.12f, 0.12f)};
    const Vector3 forkPlace = lean + Vector3{0, fork, 0};
    AddBranch(
        tree,
        {{0, -0.1f, 0}, lean * 0.3f + Vector3{0, fork * 0.5f, 0}, forkPlace, lean + Vector3{0, crown, 0}},
        height * 0.030f, height * 0.006f);

    // One cushion in the middle of the crown, and others around it, each at the end of a branch.
    std::vector<Cushion> cushions{
        {lean + Vector3{0, crown + height * 0.10f, 0}, {wide * 0.80f, height * 0.20f, wide * 0.80f}}};
    const int arms = 7;
    for (int i = 0; i < arms; ++i) {
        const float turn = 6.2831853f * (i + dice.Next(-0.25f, 0.25f)) / arms;
        const float out = wide * dice.Next(0.50f, 0.72f), up = crown + height * dice.Next(-0.11f, 0.08f);
        const Vector3 middle = lean + Vector3{std::cos(turn) * out, up, std::sin(turn) * out};
        const float size = wide * dice.Next(0.52f, 0.70f);
        cushions.push_back({middle, {size, size * 0.78f, size}});
        AddBranch(tree,
                  {forkPlace - Vector3{0, height * 0.06f, 0},
                   Lerp(forkPlace, middle, 0.5f) + Vector3{0, height * 0.03f, 0}, middle},
                  height * 0.014f, height * 0.005f);
    }

    const Field foliage = Foliage(cushions);
    const Box box{{-wide * 1.8f, fork, -wide * 1.8f}, {wide * 1.8f, height * 1.1f, wide * 1.8f}};
    const Colour colour = VaryColour(Leaf, seed, 0.10f);
    tree.Add("Soft", FoliageCore(foliage, box, height * 0.012f, height * 0.040f, 160, colour));
    tree.Add("Soft", Leaves(foliage, cushions, 845, height * 0.057f, colour, dice));

    // The trunk and the crown stop people. For the camera, a ball around each cushion fits the crown better.
    tree.AddBoxCollider({-0.28f, 0, -0.28f}, {0.28f, height * 0.9f, 0.28f});
    tree.colliders.push_back(
        {lean + Vector3{0, crown, 0}, Vector3::One() * (wide * 2.2f), PropCollider::Shape::Ball});
    tree.colliders.back().isIgnoredByCamera = true;
    for (const Cushion& cushion : cushions) {
        tree.colliders.push_back({.middle = cushion.middle,
                                  .size = Vector3::One() * (cushion.radii.x * 1.9f),
                                  .shape = PropCollider::Shape::Ball,
                                  .isForCamera = true});
    }
    return tree;
}

Prop Planter(const std::string& name, float length, uint32_t seed) {
    Dice dice(seed);
    Prop planter{name, {}};
    const float half = length * 0.5f, rim = 0.07f;
    const Colour stone{0.74f, 0.70f, 0.66f, 1};

    // The four walls of the trough, and the earth in it.
    for (const float side : {-1.0f, 1.0f}) {
        const float z = 0.45f * side, x = half * side;
        planter.Add(
            "Rough",
            Slab({-half, 0, std::min(z, z - rim * side)}, {half, 0.48f, std::max(z, z - rim * side)}, 0.015f),
            stone);
        planter.Add("Rough",
                    Slab({std::min(x, x - rim * side), 0, -0.45f + rim},
                         {std::max(x, x - rim * side), 0.48f, 0.45f - rim}, 0.015f),
                    stone);
    }
    planter.Add("Rough", Slab({-half + rim, 0.30f, -0.45f + rim}, {half - rim, 0.42f, 0.45f - rim}),
                {0.30f, 0.23f, 0.18f, 1});

    // The hedge, with leaves and some blossoms.
    std::vector<Cushion> cushions;
    const int count = std::max(2, static_cast<int>(length / 0.45f));
    for (int i = 0; i < count; ++i) {
        const float x = -half + 0.30f + (length - 0.60f) * i / (count - 1);
        cushions.push_back({{x, dice.Next(0.60f, 0.70f), dice.Next(-0.04f, 0.04f)},
                            {0.34f, dice.Next(0.26f, 0.34f), 0.33f}});
    }
    const Field hedge = Foliage(cushions);
    const Colour green{0.36f, 0.52f, 0.26f, 1};
    planter.Add("Soft", FoliageCore(hedge, {{-half - 0.2f, 0.38f, -0.6f}, {half + 0.2f, 1.2f, 0.6f}}, 0.03f,
                                    0.06f, 110, green));
    planter.Add("Soft", Leaves(hedge, cushions, static_cast<int>(length * 150), 0.115f, green, dice));
    const Colour blossoms[] = {{0.95f, 0.55f, 0.60f, 1}, {0.98f, 0.86f, 0.55f, 1}, {0.93f, 0.90f, 0.95f, 1}};
    planter.Add("Soft",
                Leaves(hedge, cushions, static_cast<int>(length * 34), 0.085f, blossoms[seed % 3], dice));

    planter.AddBoxCollider({-half, 0, -0.45f}, {half, 0.85f, 0.45f});
    return planter;
}

}  // namespace content
