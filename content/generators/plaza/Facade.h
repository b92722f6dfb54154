#pragma once

#include "content/generators/plaza/Signs.h"

namespace content {

// What stands in and before the walls of houses. Walls lie at z = 0 and are seen from z < 0.

constexpr float WallDepth = 0.16f;  // of openings

struct Opening {
    float left, bottom, width, height;

    float Right() const { return left + width; }
    float Top() const { return bottom + height; }
};

/// A wall with openings beside each other, from left to right.
void AddWall(Prop& prop, const std::string& material, float left, float right, float bottom, float top,
             const std::vector<Opening>& openings, Colour colour);
void AddBar(Prop& prop, const std::string& material, Vector3 low, Vector3 high, Colour colour,
            float bevel = 0);

/// The pictures of the material "Windows": twelve windows, the last four dark.
constexpr int WindowCount = 12, DarkWindow = 8;

/// Wood around an opening and across it.
void AddFrame(Prop& prop, const Opening& hole, Colour frame, int columns, int rows);
/// A pane in its frame, in an opening.
void AddWindow(Prop& prop, const Opening& hole, int picture, Colour frame, int columns = 2, int rows = 3);
/// Two wings with panels, and glass above that needs something behind it.
void AddDoor(Prop& prop, const Opening& hole, Colour colour);
void AddShutters(Prop& prop, const Opening& hole, Colour colour);
void AddFlowerBox(Prop& prop, const Opening& hole, uint32_t seed);
void AddBalcony(Prop& prop, const Opening& hole, Colour stone);
void AddAwning(Prop& prop, float left, float right, float height, Colour colour);
void AddWallLamp(Prop& prop, float x, float y);
/// Leaves that climb from the ground, from `left` to `right`.
void AddIvy(Prop& prop, float left, float right, float height, uint32_t seed);

/// A ground floor of painted wood with a shop behind it.
struct ShopPlan {
    Trade trade = Trade::None;
    /// Where its door is, from -1 at the left end to 1 at the right.
    float door = -1;
    Colour wood, awning{0, 0, 0, 0};
    uint32_t seed = 1;
};
void AddShop(Prop& prop, float width, float height, const ShopPlan& plan);

}  // namespace content
