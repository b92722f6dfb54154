#include "content/generators/plaza/SmallProps.h"

#include <cmath>

#include "content/generators/plaza/Palette.h"
#include "content/generators/shape/Noise.h"
#include "content/generators/shape/Sweep.h"

namespace content {

Prop TeaForTwo() {
    Prop tea{"TeaForTwo", {}};
    // The tea pot and its spout.
    tea.Add("Smooth",
            Lathe({{0.035f, 0},
                   {0.065f, 0.03f},
                   {0.07f, 0.06f},
                   {0.04f, 0.095f},
                   {0.012f, 0.10f},
                   {0.012f, 0.115f},
                   {0, 0.12f}},
                  12, 60),
            {0.36f, 0.52f, 0.56f, 1});
    tea.Add("Smooth",
            Rod(CurveThrough({{0.06f, 0.03f, 0}, {0.10f, 0.05f, 0}, {0.115f, 0.09f, 0}}, 2), 0.009f, 5),
            {0.36f, 0.52f, 0.56f, 1});

    // Two plates, each with a piece of cake and a cherry.
    for (const auto& [x, z] : {std::pair{0.10f, 0.20f}, {-0.12f, -0.21f}}) {
        tea.Add("Smooth",
                Lathe({{0, 0}, {0.07f, 0.002f}, {0.085f, 0.012f}, {0.07f, 0.010f}, {0, 0.006f}}, 14, 60)
                    .Move({x, 0, z}),
                Porcelain);
        tea.Add("Soft", Slab({x - 0.030f, 0.009f, z - 0.022f}, {x + 0.030f, 0.045f, z + 0.022f}, 0.006f),
                {0.80f, 0.56f, 0.32f, 1});
        tea.Add(
            "Smooth",
            Lathe({{0, 0.04f}, {0.012f, 0.046f}, {0.010f, 0.06f}, {0, 0.064f}}, 6, 180).Move({x, 0.002f, z}),
            {0.80f, 0.20f, 0.20f, 1});
    }
    return tea;
}

Prop DoorPots(uint32_t seed) {
    Prop pots{"DoorPots" + std::to_string(seed), {}};
    const Colour petals[] = {{0.90f, 0.44f, 0.50f, 1}, {0.96f, 0.80f, 0.42f, 1}, {0.80f, 0.70f, 0.92f, 1}};
    for (int i = 0; i < 3; ++i) {
        const uint32_t potSeed = seed * 100 + i;
        const float size = 0.9f - 0.22f * i + 0.1f * Random(potSeed);
        const Vector3 foot{-0.34f + 0.36f * i, 0, 0.12f * (i % 2)};
        pots.Add("Rough",
                 Lathe({{0.13f, 0}, {0.18f, 0.26f}, {0.20f, 0.26f}, {0.20f, 0.31f}, {0, 0.29f}}, 10, 35)
                     .Transform(Matrix::Compose(foot, {}, Vector3::One() * size)),
                 VaryColour(Clay, potSeed, 0.2f));

        // The plant: a dome of leaves, arranged in a spiral. Every third one is a blossom.
        constexpr int Leaves = 20;
        for (int leaf = 0; leaf < Leaves; ++leaf) {
            const uint32_t leafSeed = potSeed * 50 + leaf;
            const float turn = 2.4f * leaf, out = 0.20f * std::sqrt((leaf + 0.5f) / Leaves) * size;
            const float high = (0.62f + 0.14f * Random(leafSeed)) * size - out * 0.9f;
            const Vector3 at = foot + Vector3{std::sin(turn) * out, high, std::cos(turn) * out};
            const bool isBlossom = leaf % 3 == 0;
            pots.Add("Soft",
                     Lathe({{0, -0.5f}, {0.85f, 0.1f}, {0, 0.8f}}, 5, 180)
                         .Transform(
                             Matrix::Compose(at, Quaternion::Euler({40 * Random(leafSeed + 1), 70 * turn, 0}),
                                             Vector3::One() * (isBlossom ? 0.042f : 0.072f) * size)),
                     VaryColour(isBlossom ? petals[(seed + i) % 3] : Colour{0.32f, 0.47f, 0.25f, 1}, leafSeed,
                                0.2f));
        }

        // The stem.
        pots.Add("Smooth",
                 Rod({foot + Vector3{0, 0.2f, 0} * size, foot + Vector3{0, 0.55f, 0} * size}, 0.02f, 4),
                 {0.36f, 0.34f, 0.22f, 1});
    }
    return pots.BakeOcclusion(0.4f);
}

namespace {

/// The hull of a rowing boat: a grid of points, with `Lines` points on each of the `Ribs` ribs, from the keel
/// up to the rim.
struct Hull {
    static constexpr int Ribs = 9, Lines = 4;
    /// Half the length of the boat, height of the keel, and height of the sides above it, in metres.
    static constexpr float Half = 1.75f, Keel = -0.22f, High = 0.60f;

    /// Returns half the boat's width. `along` runs from -1 to 1 along the boat, `up` from 0 to 1 up its side.
    static float HalfWidth(float along, float up) {
        return 0.62f * std::sqrt(std::max(0.0f, 1 - along * along)) * std::pow(up, 0.55f);
    }
    /// Returns the height by which the boat rises towards its ends.
    static float Rise(float along) { return 0.14f * along * along; }

    /// Returns a point of the grid, moved inwards by `in` metres.
    static Vector3 PositionAt(int rib, int line, float in) {
        const float along = -1 + 2.0f * rib / (Ribs - 1), up = static_cast<float>(line) / (Lines - 1);
        return {HalfWidth(along, up) - in, Keel + High * up + Rise(along) + in * 0.4f, along * (Half - in)};
    }
    /// Returns half the width of the space inside the boat, at a position along it and a height.
    static float InnerHalfWidth(float z, float y) {
        const float along = z / Half;
        return std::max(HalfWidth(along, (y - Keel - Rise(along)) / High) - 0.03f, 0.0f);
    }
};

/// Adds the outside of the hull, or its inside, which is smaller by `in` metres. Builds one half and mirrors
/// it.
void AddHull(Prop& boat, float in, Colour colour) {
    Surface half;
    for (int rib = 0; rib < Hull::Ribs; ++rib) {
        for (int line = 0; line < Hull::Lines; ++line) {
            Vector3 at = Hull::PositionAt(rib, line, in);
            at.x = std::max(at.x, 0.0f);
            half.Add(at);
        }
    }
    for (int rib = 0; rib + 1 < Hull::Ribs; ++rib) {
        for (int line = 0; line + 1 < Hull::Lines; ++line) {
            const auto a = static_cast<uint32_t>(rib * Hull::Lines + line);
            half.AddQuad(a, a + 1, a + Hull::Lines + 1, a + Hull::Lines);
        }
    }

    Surface otherHalf = half.Mirrored();
    const bool isInside = in > 0;
    if (isInside) {
        half.Flip();
        otherHalf.Flip();
    }
    boat.Add("Smooth", half.ComputeNormals(50), colour);
    boat.Add("Smooth", otherHalf.ComputeNormals(50), colour);
}

}  // namespace

Prop RowingBoat(const std::string& name, Colour paint) {
    Prop boat{name, {}};
    AddHull(boat, 0, paint);
    AddHull(boat, 0.035f, Oak);

    // The rim, with a path on each side of the boat.
    std::vector<Vector3> rim[2];
    for (int rib = 0; rib < Hull::Ribs; ++rib) {
        const Vector3 at = Hull::PositionAt(rib, Hull::Lines - 1, 0.01f);
        rim[0].push_back({std::max(at.x, 0.0f), at.y, at.z});
        rim[1].push_back({-std::max(at.x, 0.0f), at.y, at.z});
    }
    for (const auto& edge : rim) boat.Add("Smooth", Rod(edge, 0.028f, 5), VaryColour(Oak, 7) * 0.8f);

    // The floor boards, a little above the water line, and the seats.
    Surface boards;
    for (const float z : {-1.4f, -0.9f, -0.3f, 0.3f, 0.9f, 1.4f}) {
        constexpr float Dry = 0.07f;
        for (const float side : {-1.0f, 1.0f}) boards.Add({Hull::InnerHalfWidth(z, Dry) * side, Dry, z});
    }
    for (uint32_t i = 0; i + 3 < boards.VertexCount(); i += 2) boards.AddQuad(i, i + 2, i + 3, i + 1);
    boat.Add("Smooth", boards.ComputeNormals(50), Oak * 0.8f);
    for (const float z : {-0.75f, 0.15f, 0.95f}) {
        const float half = Hull::InnerHalfWidth(std::fabs(z) + 0.12f, 0.16f);
        boat.Add("Smooth", Slab({-half, 0.16f, z - 0.12f}, {half, 0.195f, z + 0.12f}, 0.008f),
                 VaryColour(Oak, 11 + z * 10));
    }

    // Two oars that lie in the boat.
    for (const float side : {-1.0f, 1.0f}) {
        boat.Add("Smooth", Rod({{0.13f * side, 0.23f, -1.0f}, {0.26f * side, 0.24f, 1.05f}}, 0.018f, 5), Oak);
        boat.Add("Smooth",
                 Slab({0.13f * side - 0.06f, 0.222f, -1.4f}, {0.13f * side + 0.06f, 0.238f, -0.98f}, 0.006f),
                 Oak);
    }
    return boat;
}

}  // namespace content
