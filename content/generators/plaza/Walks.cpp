// The paths on which people walk on the town square, and the places where players arrive.

#include <cmath>

#include "content/generators/plaza/Square.h"

namespace content {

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

void Square::AddPaths() {
    // Add a ring of paths around the fountain. Its 12 places are numbered clockwise, from the north: 3 is in
    // the east, 6 in the south, 9 in the west.
    std::vector<int> ring;
    for (int i = 0; i < 12; ++i) {
        const float turn = 6.2831853f * i / 12;
        ring.push_back(pathNetwork.Add({std::sin(turn) * 7.4f, 0, FountainZ + std::cos(turn) * 7.4f}));
        // In the south, the market's stalls leave no free space on the outer side of the ring.
        const bool isAtMarket = i >= 5 && i <= 8;
        if (i > 0) pathNetwork.AddPath(ring[i - 1], ring[i], isAtMarket ? 0 : PathNetwork::Room);
    }
    pathNetwork.AddPath(ring[11], ring[0]);

    // `south`: between the market and the lake. `foot`: at the foot of the steps. `quay`: at the bridge.
    const int south = pathNetwork.Add({0, 0, -13.6f}), foot = pathNetwork.Add({0, 0, 19.4f}),
              quay = pathNetwork.Add({0, 0, SouthFront + 2.2f});
    pathNetwork.AddPath(south, ring[6]);

    // On both sides of the town square, add an inner and an outer path that run parallel to the houses. Join
    // the two wherever no benches are between them.
    const float rows[] = {-22.5f, -12.2f, -3.3f, 9.5f, 18.8f};
    for (const float side : {-1.0f, 1.0f}) {
        const bool isEast = side > 0;
        // In the east, the big screen leaves no free space beside the northernmost paths.
        const float besideScreen = isEast ? 0 : PathNetwork::Room;
        int inner[5], outer[5];
        for (int i = 0; i < 5; ++i) {
            inner[i] = pathNetwork.Add({10.6f * side, 0, rows[i]});
            outer[i] = pathNetwork.Add({18.0f * side, 0, rows[i]});
            // In the east, this part of the inner path has little room beside it: it leads between the cinema
            // and the benches.
            const float room = isEast && i == 1 ? 0.3f : PathNetwork::Room;
            if (i > 0) {
                pathNetwork.AddPath(inner[i - 1], inner[i], room, room);
                pathNetwork.AddPath(outer[i - 1], outer[i]);
            }

            const bool hasNoBenches = i % 2 == 0;
            if (hasNoBenches)
                pathNetwork.AddPath(inner[i], outer[i], i == 4 ? besideScreen : PathNetwork::Room);
        }

        // Join the inner path to the ring and to the steps.
        pathNetwork.AddPath(inner[2], ring[isEast ? 4 : 8]);
        pathNetwork.AddPath(inner[4], foot, PathNetwork::Room, besideScreen);

        // Add the next two paths only in the west. In the east, the cinema is in the way.
        if (!isEast) {
            pathNetwork.AddPath(inner[0], south);
            pathNetwork.AddPath(inner[0], quay);
        }
    }

    // Add a path over the bridge, and from there to two places in the pavilion, left and right of its middle.
    const int door = pathNetwork.Add({0, 0, SouthFront - 7.0f});
    pathNetwork.AddPath(quay, door);
    for (const float side : {-1.0f, 1.0f}) {
        const int here = pathNetwork.Add({1.3f * side, 0, SouthFront - 9.8f});
        pathNetwork.AddPath(door, here);
    }

    // Add paths up the steps and along the terrace. `head` is at the head of the steps.
    const int head = pathNetwork.Add({0, TerraceHeight, 23.2f}),
              hall = pathNetwork.Add({0, TerraceHeight, 29});
    pathNetwork.AddPath(foot, head);
    pathNetwork.AddPath(head, hall);
    for (const float side : {-1.0f, 1.0f}) {
        const int corner = pathNetwork.Add({7.5f * side, TerraceHeight, 26.5f}),
                  end = pathNetwork.Add({18 * side, TerraceHeight, 27});
        pathNetwork.AddPath(head, corner);
        pathNetwork.AddPath(hall, corner);
        pathNetwork.AddPath(corner, end);
    }
}

}  // namespace content
