#pragma once

#include <array>

#include "content/generators/plaza/Signs.h"

namespace content {

// Houses of wood with swept roofs, as they have stood at the lake for longer than the square.

/// A roof whose corners turn upwards. Its eaves form a rectangle around the origin.
struct SweptRoof {
    float halfWidth, halfDepth;
    /// Half the length of the ridge.
    float ridge;
    float eaves, rise;
    float lift = 0.55f;
    Colour tiles{0.30f, 0.36f, 0.37f, 1}, wood{0.50f, 0.26f, 0.19f, 1};
};
void AddRoof(Prop& prop, const SweptRoof& roof);

/// The tea house, 11 m wide, with a gallery above its windows. Looks towards z < 0 like the other houses.
Prop TeaHouse(const std::string& name);

/// An open pavilion on piles in the lake, with benches along three sides, and its roof on posts. One enters
/// from z > 0.
std::array<Prop, 2> LakePavilion();
constexpr float PavilionHalf = 3.2f;
/// A wooden bridge along z, its middle at the origin; water on both sides.
Prop Footbridge(float length);
constexpr float FootbridgeWidth = 2.6f;

}  // namespace content
