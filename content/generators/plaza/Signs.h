#pragma once

#include "content/generators/plaza/Prop.h"

namespace content {

/// The trades of the shops on the town square. The shops' names are in Signs.cpp, their goods in Wares.cpp.
enum class Trade {
    Tea,
    Books,
    Lanterns,
    Bread,
    Flowers,
    Records,
    Coffee,
    Noodles,
    Clocks,
    Paper,
    Tailor,
    Inn,
    Post,
    None
};

/// Returns the texture of the material "Signs" as a PNG picture. It contains all lettering on the town
/// square.
std::string PaintSigns();
constexpr int SignsSize = 1024;

/// Adds the board with a shop's name. It faces z < 0, and its height follows from `width`.
void AddNameBoard(Prop& prop, Trade trade, Vector3 middle, float width);
/// Adds the board with the town's name. It is twice as wide as a shop's board of the same height.
void AddTownName(Prop& prop, Vector3 middle, float width);
/// Adds a round sign on an iron arm, at a right angle to the wall.
void AddHangingSign(Prop& prop, Trade trade, float x, float y);

}  // namespace content
