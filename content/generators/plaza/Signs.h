#pragma once

#include "content/generators/plaza/Prop.h"

namespace content {

/// Who lives behind a ground floor on the square. Their names stand in one table, their wares in Wares.cpp.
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

/// The picture of the material "Signs": all that is written on the square.
std::string PaintSigns();
constexpr int SignsSize = 1024;

/// The name above a shop, seen from z < 0; `width` decides the height.
void AddNameBoard(Prop& prop, Trade trade, Vector3 middle, float width);
/// The town's name; four times as wide as a shop's board for the same height.
void AddTownName(Prop& prop, Vector3 middle, float width);
/// A round sign that hangs from an iron arm at right angles to the wall.
void AddHangingSign(Prop& prop, Trade trade, float x, float y);

}  // namespace content
