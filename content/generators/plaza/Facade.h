#pragma once

#include "content/generators/plaza/Prop.h"

namespace content {

// What stands in and before the walls of houses. Walls lie at z = 0 and are seen from z < 0.

constexpr float WallDepth = 0.16f;  // of openings

struct Opening {
    float left, bottom, width, height;
};

/// A wall with openings beside each other, from left to right.
void AddWall(Prop& prop, const std::string& material, float left, float right, float bottom, float top,
             const std::vector<Opening>& openings, Colour colour);
void AddBar(Prop& prop, const std::string& material, Vector3 low, Vector3 high, Colour colour,
            float bevel = 0);

/// The pictures of the material "Windows": eight windows, the last three dark, and two wide shop windows.
constexpr int WindowCount = 8, DarkWindow = 5, ShopWindow = 8;

/// A pane in its frame, in an opening.
void AddWindow(Prop& prop, const Opening& hole, int picture, Colour frame, int columns = 2, int rows = 3);
/// Two wings with panels, a small window above.
void AddDoor(Prop& prop, const Opening& hole, Colour colour);
void AddShutters(Prop& prop, const Opening& hole, Colour colour);
void AddFlowerBox(Prop& prop, const Opening& hole, uint32_t seed);
void AddBalcony(Prop& prop, const Opening& hole, Colour stone);
void AddAwning(Prop& prop, float left, float right, float height, Colour colour);
void AddWallLamp(Prop& prop, float x, float y);

}  // namespace content
