#pragma once

#include <array>

#include "content/generators/plaza/Signs.h"

namespace content {

// Wooden buildings with curved roofs, in an older style than the other houses of the town square.

/// A roof with corners that turn upwards. Its eaves form a rectangle around the origin.
struct SweptRoof {
    float halfWidth, halfDepth;
    /// Half the length of the ridge.
    float halfRidge;
    /// Height of the eaves above the origin, and of the ridge above the eaves.
    float eavesHeight, rise;
    /// Height by which the corners turn upwards.
    float lift = 0.55f;
    Colour tileColour{0.30f, 0.36f, 0.37f, 1}, woodColour{0.50f, 0.26f, 0.19f, 1};
};
void AddRoof(Prop& prop, const SweptRoof& roof);

/// Returns the tea house, 11 m wide, with a gallery above its windows. It faces z < 0 like the other houses.
Prop TeaHouse(const std::string& name);

/// Returns two props: an open pavilion on piles in the lake, and its roof with the posts, which fades alone
/// while it hides the player from the camera. There are benches along all four sides, with a gap at z > 0,
/// where people enter.
std::array<Prop, 2> LakePavilion();
constexpr float PavilionHalfWidth = 3.2f;
/// Returns a wooden bridge along z, with its middle at the origin. Invisible walls keep people out of the
/// water on both sides.
Prop Footbridge(float length);
constexpr float FootbridgeWidth = 2.6f;

}  // namespace content
