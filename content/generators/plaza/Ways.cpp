// Where one can walk in the square, and what is in the way.

#include <cmath>

#include "content/generators/plaza/Square.h"

namespace content {

void Square::AddSolids() {
    const auto box = [&](Vector3 low, Vector3 high, bool ground) {
        solids.push_back({(low + high) * 0.5f, high - low, {}, ground});
    };
    box({-60, -1, -27}, {60, 0, 60}, true);
    box({-34, 0, 22}, {34, TerraceHeight, 36}, true);
    // Feet glide up the steps on a slope.
    const float run = 1.7f, slope = std::atan2(TerraceHeight, run);
    const float length = std::hypot(TerraceHeight, run);
    const Vector3 middle{0, TerraceHeight / 2, 20.4f + run / 2};
    const Quaternion turned = Quaternion::Euler({-slope * engine::RadiansToDegrees, 0, 0});
    solids.push_back({middle - turned * Vector3{0, 0.1f, 0},
                      {22, 0.2f, length},
                      {-slope * engine::RadiansToDegrees, 0, 0},
                      true});
    box({-35, 0, -27}, {-25, 12, 32}, false);
    box({25, 0, -27}, {35, 12, 32}, false);
    box({-34, 0, 32}, {34, 12, 42}, false);
    for (const float side : {-1.0f, 1.0f}) {
        box({side > 0 ? 16.0f : -26.0f, 0, -35}, {side > 0 ? 26.0f : -16.0f, 12, -27}, false);
        box({side > 0 ? 11.0f : -25.0f, TerraceHeight, 21.9f},
            {side > 0 ? 25.0f : -11.0f, TerraceHeight + 1.1f, 22.3f}, false);
    }
    box({-15, 0, -26.8f}, {15, 1.1f, -26.4f}, false);
    // Half the width and depth of what stands about, and its height.
    const std::map<std::string, Vector3> sizes{
        {"Fountain", {2.4f, 2.5f, 2.4f}},       {"TreeA", {0.25f, 3, 0.25f}},
        {"TreeB", {0.25f, 3, 0.25f}},           {"TreeC", {0.25f, 3, 0.25f}},
        {"StreetLamp", {0.15f, 3, 0.15f}},      {"CafeTable", {0.36f, 0.75f, 0.36f}},
        {"PlanterSmall", {0.45f, 0.9f, 0.65f}}, {"PlanterLong", {1.2f, 0.9f, 0.45f}},
        {"Bench", {0.30f, 0.46f, 0.92f}}};
    for (const Placement& placement : placements) {
        const auto size = sizes.find(placement.prop);
        if (size == sizes.end()) continue;
        const Vector3 half = size->second;
        box(placement.position - Vector3{half.x, 0, half.z}, placement.position + half, false);
    }
}

void Square::AddWalks() {
    for (int i = 0; i < 12; ++i) {
        // Three loose rows near the railing, looking at the fountain.
        const float x = -6.6f + 4.4f * (i % 4) + 1.1f * (i / 4), z = -17.5f + 2.6f * (i / 4);
        starts.push_back({{x, 0, z}, std::round(std::atan2(-x, FountainZ - z) * engine::RadiansToDegrees)});
    }
    // A ring around the fountain.
    std::vector<int> ring;
    for (int i = 0; i < 12; ++i) {
        const float turn = 6.2831853f * i / 12;
        ring.push_back(walks.Add({std::sin(turn) * 7.4f, 0, FountainZ + std::cos(turn) * 7.4f}));
        if (i > 0) walks.Join(ring[i - 1], ring[i]);
    }
    walks.Join(ring[11], ring[0]);
    // Along the houses on both sides, and across where no bench stands.
    const float rows[] = {-22.5f, -12.2f, -3.3f, 9.5f, 18.8f};
    const int south = walks.Add({0, 0, -12}), foot = walks.Add({0, 0, 19.4f});
    walks.Join(south, ring[6]);
    walks.Join(foot, ring[0]);
    for (const float side : {-1.0f, 1.0f}) {
        int inner[5], outer[5];
        for (int i = 0; i < 5; ++i) {
            inner[i] = walks.Add({10.6f * side, 0, rows[i]});
            outer[i] = walks.Add({18.0f * side, 0, rows[i]});
            if (i > 0) walks.Join(inner[i - 1], inner[i]);
            if (i > 0) walks.Join(outer[i - 1], outer[i]);
            if (i % 2 == 0) walks.Join(inner[i], outer[i]);
        }
        walks.Join(inner[2], ring[side < 0 ? 8 : 4]);
        walks.Join(inner[0], south);
        walks.Join(inner[4], foot);
    }
    // Up the steps and along the terrace.
    const int head = walks.Add({0, TerraceHeight, 23.2f}), hall = walks.Add({0, TerraceHeight, 29});
    walks.Join(foot, head);
    walks.Join(head, hall);
    for (const float side : {-1.0f, 1.0f}) {
        const int corner = walks.Add({7.5f * side, TerraceHeight, 26}),
                  end = walks.Add({18 * side, TerraceHeight, 27});
        walks.Join(head, corner);
        walks.Join(hall, corner);
        walks.Join(corner, end);
    }
}

}  // namespace content
