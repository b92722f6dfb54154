#pragma once

#include <functional>
#include <string>

#include "content/generators/shape/Surface.h"

namespace content {

/// Returns a PNG picture. `paint` returns the colour at a point: `u` runs to the right and `v` upwards, both
/// from 0 to 1. It's called on several threads at once.
std::string PaintPng(int width, int height, const std::function<Colour(float u, float v)>& paint);

/// The next two functions return the colour at a point of the windows' textures, in the layout that
/// AddWindow() expects. WindowPane(): the panes. WindowLight(): the light from the rooms, which is added.
Colour WindowPane(float u, float v);
Colour WindowLight(float u, float v);

/// Returns the colour at a point of a texture with rows of stone slabs. The texture is 4.8 m wide. It is
/// light grey, so that vertex colours can tint it.
Colour Paving(float u, float v);
/// Returns the colour at a point of a texture with rows of small paving stones. The texture is 2.4 m wide.
Colour Cobbles(float u, float v);
/// Returns the colour at a point of the texture for the theatre's stands. The texture shows one step, from
/// its riser to the next one, and is as wide as three people who sit side by side.
Colour Terrace(float u, float v);

}  // namespace content
