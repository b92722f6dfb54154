#pragma once

#include "content/generators/plaza/Signs.h"

namespace content {

// Parts of house fronts. Walls are at z = 0 and face z < 0.

constexpr float WallDepth = 0.16f;  // depth of openings, in metres

/// A hole in a wall, for a window or a door. All lengths are in metres.
struct Opening {
    float left, bottom, width, height;

    float Right() const { return left + width; }
    float Top() const { return bottom + height; }
};

/// Adds a wall with openings. The openings must be side by side, sorted from left to right.
void AddWall(Prop& prop, const std::string& material, float left, float right, float bottom, float top,
             const std::vector<Opening>& openings, Colour colour);
void AddBar(Prop& prop, const std::string& material, Vector3 low, Vector3 high, Colour colour,
            float bevel = 0);

/// Number of windows in the texture of the material "Windows", and index of the first dark one.
constexpr int WindowCount = 12, FirstDarkWindow = 8;

/// Adds a frame to an opening, with bars that divide it into `columns` times `rows` panes.
void AddFrame(Prop& prop, const Opening& hole, Colour frame, int columns, int rows);
/// Adds a window with its frame to an opening. `picture` is the window's index in the texture.
void AddWindow(Prop& prop, const Opening& hole, int picture, Colour frame, int columns = 2, int rows = 3);
/// Adds a double door. Its upper part is a frame without glass, so callers must put something behind it: a
/// lit panel or a room.
void AddDoor(Prop& prop, const Opening& hole, Colour colour);
void AddShutters(Prop& prop, const Opening& hole, Colour colour);
void AddFlowerBox(Prop& prop, const Opening& hole, uint32_t seed);
void AddBalcony(Prop& prop, const Opening& hole, Colour stone);
/// Adds a striped awning. `height`: y at which it is fixed to the wall.
void AddAwning(Prop& prop, float left, float right, float height, Colour colour);
void AddWallLamp(Prop& prop, float x, float y);
/// Adds ivy that grows up from the ground, between `left` and `right`.
void AddIvy(Prop& prop, float left, float right, float height, uint32_t seed);

/// The plan of a ground floor with a shop: a front of painted wood, and the room behind it.
struct ShopPlan {
    Trade trade = Trade::None;
    /// Position of the door, from -1 at the left end of the front to 1 at the right end.
    float doorPosition = -1;
    Colour wood, awning{0, 0, 0, 0};
    uint32_t seed = 1;
};
void AddShop(Prop& prop, float width, float height, const ShopPlan& plan);

}  // namespace content
