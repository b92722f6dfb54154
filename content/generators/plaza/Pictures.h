#pragma once

#include <functional>
#include <string>

#include "content/generators/shape/Surface.h"

namespace content {

/// A picture painted by a function of the place: u to the right and v upwards, 0 to 1.
std::string PaintPng(int width, int height, const std::function<Colour(float u, float v)>& paint);

/// What one sees in the windows, as AddWindow() expects it: the panes by day, and the light behind them.
Colour WindowPane(float u, float v);
Colour WindowLight(float u, float v);

/// Slabs of stone in rows, 4.8 m across; light grey, to be tinted.
Colour Paving(float u, float v);
/// Small setts, 2.4 m across.
Colour Cobbles(float u, float v);
/// A row of steps from its riser to the next one, as wide as three people.
Colour Terrace(float u, float v);

}  // namespace content
