#include "content/generators/plaza/SmallProps.h"

#include <cmath>

#include "content/generators/plaza/Palette.h"
#include "content/generators/shape/Noise.h"
#include "content/generators/shape/Sweep.h"

namespace content {

/// Returns a tea pot, and plates with cake, for a café table. The origin is on the table's top.
Prop TeaForTwo() {
    Prop tea{.name = "TeaForTwo"};
    // The tea pot and its spout.
    tea.Add("Smooth",
            Lathe({{0.035f, 0},
                   {0.065f, 0.03f},
                   {0.07f, 0.06f},
                   {0.04f, 0.095f},
                   {0.012f, 0.10f},
                   {0.012f, 0.115f},
                   {0, 0.12f}},
                  /*sides=*/12, /*creaseDegrees=*/60),
            {0.36f, 0.52f, 0.56f, 1});
    tea.Add("Smooth",
            Rod(CurveThrough({{0.06f, 0.03f, 0}, {0.10f, 0.05f, 0}, {0.115f, 0.09f, 0}}, /*between=*/2),
                0.009f, /*sides=*/5),
            {0.36f, 0.52f, 0.56f, 1});

    // Two plates, each with a piece of cake and a cherry.
    for (const auto& [x, z] : {std::pair{0.10f, 0.20f}, {-0.12f, -0.21f}}) {
        tea.Add("Smooth",
                Lathe({{0, 0}, {0.07f, 0.002f}, {0.085f, 0.012f}, {0.07f, 0.010f}, {0, 0.006f}}, /*sides=*/14,
                      /*creaseDegrees=*/60)
                    .Move({x, 0, z}),
                Porcelain);
        tea.Add("Soft",
                Slab({x - 0.030f, 0.009f, z - 0.022f}, {x + 0.030f, 0.045f, z + 0.022f}, /*bevel=*/0.006f),
                {0.80f, 0.56f, 0.32f, 1});
        tea.Add("Smooth",
                Lathe({{0, 0.04f}, {0.012f, 0.046f}, {0.010f, 0.06f}, {0, 0.064f}}, /*sides=*/6,
                      /*creaseDegrees=*/180)
                    .Move({x, 0.002f, z}),
                {0.80f, 0.20f, 0.20f, 1});
    }
    return tea;
}

/// Returns three flower pots of different sizes, to stand beside a door.
Prop DoorPots(uint32_t seed) {
    Prop pots{.name = "DoorPots" + std::to_string(seed)};
    const Colour petals[] = {{0.90f, 0.44f, 0.50f, 1}, {0.96f, 0.80f, 0.42f, 1}, {0.80f, 0.70f, 0.92f, 1}};
    for (int i = 0; i < 3; ++i) {
        const uint32_t potSeed = seed * 100 + i;
        const float size = 0.9f - 0.22f * i + 0.1f * Random(potSeed);
        const Vector3 foot{-0.34f + 0.36f * i, 0, 0.12f * (i % 2)};
        pots.Add("Rough",
                 Lathe({{0.13f, 0}, {0.18f, 0.26f}, {0.20f, 0.26f}, {0.20f, 0.31f}, {0, 0.29f}}, /*sides=*/10,
                       /*creaseDegrees=*/35)
                     .Transform(Matrix::Compose(foot, {}, Vector3::One() * size)),
                 VaryColour(Clay, potSeed, /*amount=*/0.2f));

        // The plant: a dome of leaves, arranged in a spiral. Every third one is a blossom.
        constexpr int Leaves = 20;
        for (int leaf = 0; leaf < Leaves; ++leaf) {
            const uint32_t leafSeed = potSeed * 50 + leaf;
            // 2.4 radians is the golden angle, which spreads the leaves evenly.
            const float angle = 2.4f * leaf, distance = 0.20f * std::sqrt((leaf + 0.5f) / Leaves) * size;
            const float height = (0.62f + 0.14f * Random(leafSeed)) * size - distance * 0.9f;
            const Vector3 position =
                foot + Vector3{std::sin(angle) * distance, height, std::cos(angle) * distance};
            const bool isBlossom = leaf % 3 == 0;
            pots.Add("Soft",
                     Lathe({{0, -0.5f}, {0.85f, 0.1f}, {0, 0.8f}}, /*sides=*/5, /*creaseDegrees=*/180)
                         .Transform(Matrix::Compose(
                             position, Quaternion::Euler({40 * Random(leafSeed + 1), 70 * angle, 0}),
                             Vector3::One() * (isBlossom ? 0.042f : 0.072f) * size)),
                     VaryColour(isBlossom ? petals[(seed + i) % 3] : Colour{0.32f, 0.47f, 0.25f, 1}, leafSeed,
                                /*amount=*/0.2f));
        }

        // The stem.
        pots.Add(
            "Smooth",
            Rod({foot + Vector3{0, 0.2f, 0} * size, foot + Vector3{0, 0.55f, 0} * size}, 0.02f, /*sides=*/4),
            {0.36f, 0.34f, 0.22f, 1});
    }
    return pots.BakeOcclusion(/*reach=*/0.4f);
}

namespace {

/// The hull of a rowing boat: a grid of points. There are `Ribs` ribs along the boat, each with
/// `PointsPerRib` points from the keel up to the rim.
struct Hull {
    static constexpr int Ribs = 9, PointsPerRib = 4;
    /// Half the length of the boat, height of the keel, and height of the sides above it, in metres.
    static constexpr float HalfLength = 1.75f, Keel = -0.22f, SideHeight = 0.60f;

    /// Returns half the boat's width. `along` runs from -1 to 1 along the boat, `up` from 0 to 1 up its side.
    static float HalfWidth(float along, float up) {
        return 0.62f * std::sqrt(std::max(0.0f, 1 - along * along)) * std::pow(up, 0.55f);
    }
    /// Returns the height by which the boat rises towards its ends.
    static float Rise(float along) { return 0.14f * along * along; }

    /// Returns a point of the grid, moved inwards by `inset` metres.
    static Vector3 PositionAt(int rib, int point, float inset) {
        const float along = -1 + 2.0f * rib / (Ribs - 1), up = static_cast<float>(point) / (PointsPerRib - 1);
        return {HalfWidth(along, up) - inset, Keel + SideHeight * up + Rise(along) + inset * 0.4f,
                along * (HalfLength - inset)};
    }
    /// Returns half the width of the space inside the boat, at a position along it and a height.
    static float InnerHalfWidth(float z, float y) {
        const float along = z / HalfLength;
        return std::max(HalfWidth(along, (y - Keel - Rise(along)) / SideHeight) - 0.03f, 0.0f);
    }
};

/// Adds the outside of the hull if `inset` is 0. Otherwise, adds its inside, which is smaller by `inset`
/// metres. Builds one half of the boat and mirrors it.
void AddHull(Prop& boat, float inset, Colour colour) {
    Surface half;
    for (int rib = 0; rib < Hull::Ribs; ++rib) {
        for (int point = 0; point < Hull::PointsPerRib; ++point) {
            Vector3 position = Hull::PositionAt(rib, point, inset);
            // At the ends of the boat, `inset` can exceed half the width.
            position.x = std::max(position.x, 0.0f);
            half.Add(position);
        }
    }
    // Connect neighbouring points. The triangles face outwards.
    for (int rib = 0; rib + 1 < Hull::Ribs; ++rib) {
        for (int point = 0; point + 1 < Hull::PointsPerRib; ++point) {
            const auto index = static_cast<uint32_t>(rib * Hull::PointsPerRib + point);
            half.AddQuad(index, index + 1, index + Hull::PointsPerRib + 1, index + Hull::PointsPerRib);
        }
    }

    Surface otherHalf = half.Mirrored();
    const bool isInside = inset > 0;
    if (isInside) {
        half.Flip();
        otherHalf.Flip();
    }
    boat.Add("Smooth", half.ComputeNormals(/*creaseDegrees=*/50), colour);
    boat.Add("Smooth", otherHalf.ComputeNormals(/*creaseDegrees=*/50), colour);
}

}  // namespace

/// Returns a rowing boat that lies along z, with its water line at y = 0.
Prop RowingBoat(const std::string& name, Colour paint) {
    Prop boat{.name = name};
    // The outside of the hull, and its inside.
    AddHull(boat, /*inset=*/0, paint);
    AddHull(boat, /*inset=*/0.035f, Oak);

    // The rim: a round bar on each side of the boat.
    std::vector<Vector3> rim[2];
    for (int rib = 0; rib < Hull::Ribs; ++rib) {
        const Vector3 position = Hull::PositionAt(rib, Hull::PointsPerRib - 1, /*inset=*/0.01f);
        rim[0].push_back({std::max(position.x, 0.0f), position.y, position.z});
        rim[1].push_back({-std::max(position.x, 0.0f), position.y, position.z});
    }
    for (const auto& edge : rim)
        boat.Add("Smooth", Rod(edge, 0.028f, /*sides=*/5), VaryColour(Oak, /*seed=*/7) * 0.8f);

    // The floor boards, a little above the water line, and the seats.
    Surface boards;
    for (const float z : {-1.4f, -0.9f, -0.3f, 0.3f, 0.9f, 1.4f}) {
        constexpr float BoardsHeight = 0.07f;
        for (const float side : {-1.0f, 1.0f})
            boards.Add({Hull::InnerHalfWidth(z, BoardsHeight) * side, BoardsHeight, z});
    }
    // Each pair of points forms a quad with the next pair.
    for (uint32_t i = 0; i + 3 < boards.VertexCount(); i += 2) boards.AddQuad(i, i + 2, i + 3, i + 1);
    boat.Add("Smooth", boards.ComputeNormals(/*creaseDegrees=*/50), Oak * 0.8f);
    for (const float z : {-0.75f, 0.15f, 0.95f}) {
        // The boat gets narrower towards its ends. Make the seat fit at the edge that is nearer to an end.
        const float halfWidth = Hull::InnerHalfWidth(std::fabs(z) + 0.12f, 0.16f);
        boat.Add("Smooth",
                 Slab({-halfWidth, 0.16f, z - 0.12f}, {halfWidth, 0.195f, z + 0.12f}, /*bevel=*/0.008f),
                 VaryColour(Oak, /*seed=*/11 + z * 10));
    }

    // Two oars that lie in the boat, each with its blade.
    for (const float side : {-1.0f, 1.0f}) {
        boat.Add("Smooth",
                 Rod({{0.13f * side, 0.23f, -1.0f}, {0.26f * side, 0.24f, 1.05f}}, 0.018f, /*sides=*/5), Oak);
        boat.Add("Smooth",
                 Slab({0.13f * side - 0.06f, 0.222f, -1.4f}, {0.13f * side + 0.06f, 0.238f, -0.98f},
                      /*bevel=*/0.006f),
                 Oak);
    }
    return boat;
}

}  // namespace content
