// Where one can walk in the square.

#include <cmath>

#include "content/generators/plaza/Square.h"

namespace content {

void Square::AddWalks() {
    // Four loose rows near the railing, looking between the stalls at the fountain: so far back that all have
    // the theatre's poster in view, and left of the pavilion's shadow, in which clothes pass for skin. Taken
    // in turn they make a ring, so that four who come together always hear each other; and nobody stands so
    // close before somebody else that the camera would see through them.
    constexpr struct {
        int row, column;
    } Places[] = {{0, 0}, {0, 1}, {0, 2}, {1, 1}, {1, 2}, {2, 2},
                  {3, 2}, {3, 1}, {3, 0}, {2, 1}, {2, 0}, {1, 0}};
    for (const auto& [row, column] : Places) {
        const float x = -4.4f + 1.6f * column + 0.8f * (row % 2), z = -22.8f + 1.6f * row;
        starts.push_back({{x, 0, z}, std::round(std::atan2(-x, FountainZ - z) * engine::RadiansToDegrees)});
    }
    // A ring around the fountain.
    std::vector<int> ring;
    for (int i = 0; i < 12; ++i) {
        const float turn = 6.2831853f * i / 12;
        ring.push_back(walks.Add({std::sin(turn) * 7.4f, 0, FountainZ + std::cos(turn) * 7.4f}));
        // In the south, the market's stalls stand close.
        if (i > 0) walks.Join(ring[i - 1], ring[i], i >= 5 && i <= 8 ? 0 : Walks::Room);
    }
    walks.Join(ring[11], ring[0]);
    // Along the houses on both sides, and across where no bench stands.
    const float rows[] = {-22.5f, -12.2f, -3.3f, 9.5f, 18.8f};
    const int south = walks.Add({0, 0, -13.6f}), foot = walks.Add({0, 0, 19.4f}),
              quay = walks.Add({0, 0, SouthFront + 2.2f});
    walks.Join(south, ring[6]);
    for (const float side : {-1.0f, 1.0f}) {
        int inner[5], outer[5];
        const float beforeScreen = side > 0 ? 0 : Walks::Room;
        for (int i = 0; i < 5; ++i) {
            inner[i] = walks.Add({10.6f * side, 0, rows[i]});
            outer[i] = walks.Add({18.0f * side, 0, rows[i]});
            // Between the cinema and the benches.
            const float room = i == 1 ? 0.3f : Walks::Room;
            if (i > 0) walks.Join(inner[i - 1], inner[i], room, room);
            if (i > 0) walks.Join(outer[i - 1], outer[i]);
            if (i % 2 == 0) walks.Join(inner[i], outer[i], i == 4 ? beforeScreen : Walks::Room);
        }
        walks.Join(inner[2], ring[side < 0 ? 8 : 4]);
        walks.Join(inner[4], foot, Walks::Room, beforeScreen);
        // In the east, the cinema lies between.
        if (side > 0) continue;
        walks.Join(inner[0], south);
        walks.Join(inner[0], quay);
    }
    // Over the bridge, around the pavilion's middle.
    const int door = walks.Add({0, 0, SouthFront - 7.0f});
    walks.Join(quay, door);
    for (const float side : {-1.0f, 1.0f}) {
        const int here = walks.Add({1.3f * side, 0, SouthFront - 9.8f});
        walks.Join(door, here);
    }
    // Up the steps and along the terrace.
    const int head = walks.Add({0, TerraceHeight, 23.2f}), hall = walks.Add({0, TerraceHeight, 29});
    walks.Join(foot, head);
    walks.Join(head, hall);
    for (const float side : {-1.0f, 1.0f}) {
        const int corner = walks.Add({7.5f * side, TerraceHeight, 26.5f}),
                  end = walks.Add({18 * side, TerraceHeight, 27});
        walks.Join(head, corner);
        walks.Join(hall, corner);
        walks.Join(corner, end);
    }
}

}  // namespace content
