// The paths of the residents (characters that the server controls) on the town square, and the places where
// players arrive.

#include <cmath>

#include "content/generators/plaza/Square.h"

namespace content {

namespace {

/// Adds a ring of paths around the fountain, and returns the indices of its 12 places. They are in the order
/// of a clock's hours: 0 is in the north, 3 in the east, 6 in the south, 9 in the west.
std::vector<int> AddFountainPaths(PathNetwork& network) {
    constexpr float Radius = 7.4f;
    std::vector<int> ring;
    for (int i = 0; i < 12; ++i) {
        const float angle = FullCircle * i / 12;
        ring.push_back(network.Add({std::sin(angle) * Radius, 0, FountainZ + std::cos(angle) * Radius}));
        // In the south, the market's stalls leave no free space on the left, which is the ring's outer side.
        const bool isAtMarket = i >= 5 && i <= 8;
        if (i > 0) network.AddPath(ring[i - 1], ring[i], /*left=*/isAtMarket ? 0 : PathNetwork::Room);
    }
    network.AddPath(ring[11], ring[0]);
    return ring;
}

/// Returns the free space north of the northernmost paths on a side of the town square. In the east, the big
/// screen leaves none.
float RoomBesideScreen(float side) {
    const bool isEast = side > 0;
    return isEast ? 0 : PathNetwork::Room;
}

/// Indices of the places at which other paths join the inner path of a side of the town square.
struct SidePlaces {
    int atLake, atFountain, atStairs;
};

/// Adds an inner and an outer path that run parallel to the houses on a side of the town square. `side` is 1
/// in the east and -1 in the west.
SidePlaces AddSidePaths(PathNetwork& network, float side) {
    const bool isEast = side > 0;
    const float rows[] = {-22.5f, -12.2f, -3.3f, 9.5f, 18.8f};  // z, from the lake to the terrace
    int inner[5], outer[5];
    for (int i = 0; i < 5; ++i) {
        inner[i] = network.Add({10.6f * side, 0, rows[i]});
        outer[i] = network.Add({18.0f * side, 0, rows[i]});
        // In the east, this part of the inner path has little room beside it: it leads between the cinema and
        // the benches.
        const float room = isEast && i == 1 ? 0.3f : PathNetwork::Room;
        if (i > 0) {
            network.AddPath(inner[i - 1], inner[i], room, room);
            network.AddPath(outer[i - 1], outer[i]);
        }

        // Join the two paths wherever no benches are between them.
        const bool hasNoBenches = i % 2 == 0, isNorthernmost = i == 4;
        if (hasNoBenches)
            network.AddPath(inner[i], outer[i],
                            /*left=*/isNorthernmost ? RoomBesideScreen(side) : PathNetwork::Room);
    }
    return {.atLake = inner[0], .atFountain = inner[2], .atStairs = inner[4]};
}

/// Adds a path from the place `quay` over the bridge, and from there to two places in the pavilion, left and
/// right of its middle.
void AddPavilionPaths(PathNetwork& network, int quay) {
    const int entrance = network.Add({0, 0, SouthFront - 7.0f});
    network.AddPath(quay, entrance);
    for (const float side : {-1.0f, 1.0f}) {
        const int place = network.Add({1.3f * side, 0, SouthFront - 9.8f});
        network.AddPath(entrance, place);
    }
}

/// Adds paths from the place `stairsFoot` up the steps, and along the terrace.
void AddTerracePaths(PathNetwork& network, int stairsFoot) {
    const int stairsHead = network.Add({0, TerraceHeight, 23.2f}), hall = network.Add({0, TerraceHeight, 29});
    network.AddPath(stairsFoot, stairsHead);
    network.AddPath(stairsHead, hall);
    for (const float side : {-1.0f, 1.0f}) {
        const int corner = network.Add({7.5f * side, TerraceHeight, 26.5f}),
                  end = network.Add({18 * side, TerraceHeight, 27});
        network.AddPath(stairsHead, corner);
        network.AddPath(hall, corner);
        network.AddPath(corner, end);
    }
}

}  // namespace

/// Adds the places where players arrive.
void Square::AddStarts() {
    // Players arrive in four loose rows near the railing. From there, all of them see the fountain between
    // the stalls, and the theatre's poster. The rows are to the left of the pavilion's shadow, because some
    // clothes look like bare skin in this shadow.
    //
    // Players get these places in turn. Neighbours in the list are near each other, so four players who
    // arrive together can always hear each other. No player stands so close behind another one that the
    // camera would fade the player in front.
    constexpr struct {
        int row, column;
    } Places[] = {{0, 0}, {0, 1}, {0, 2}, {1, 1}, {1, 2}, {2, 2},
                  {3, 2}, {3, 1}, {3, 0}, {2, 1}, {2, 0}, {1, 0}};
    for (const auto& [row, column] : Places) {
        const float x = -4.4f + 1.6f * column + 0.8f * (row % 2), z = -22.8f + 1.6f * row;
        // Players look towards the fountain.
        const float turn = std::round(std::atan2(-x, FountainZ - z) * engine::RadiansToDegrees);
        starts.push_back({{x, 0, z}, turn});
    }
}

/// Adds the network of paths on which residents walk: characters that the server controls.
void Square::AddPaths() {
    // The places of the ring are in the order of a clock's hours, with 6 in the south.
    const std::vector<int> ring = AddFountainPaths(pathNetwork);
    // `beforeMarket` is between the market and the lake, `quay` at the bridge.
    const int beforeMarket = pathNetwork.Add({0, 0, -13.6f}), stairsFoot = pathNetwork.Add({0, 0, 19.4f}),
              quay = pathNetwork.Add({0, 0, SouthFront + 2.2f});
    pathNetwork.AddPath(beforeMarket, ring[6]);

    for (const float side : {-1.0f, 1.0f}) {
        const bool isEast = side > 0;
        const SidePlaces places = AddSidePaths(pathNetwork, side);
        pathNetwork.AddPath(places.atFountain, ring[isEast ? 4 : 8]);
        pathNetwork.AddPath(places.atStairs, stairsFoot, PathNetwork::Room, /*right=*/RoomBesideScreen(side));

        // Add the next two paths only in the west. In the east, the cinema is in the way.
        if (!isEast) {
            pathNetwork.AddPath(places.atLake, beforeMarket);
            pathNetwork.AddPath(places.atLake, quay);
        }
    }

    AddPavilionPaths(pathNetwork, quay);
    AddTerracePaths(pathNetwork, stairsFoot);
}

}  // namespace content
