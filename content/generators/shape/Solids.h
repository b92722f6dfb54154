#pragma once

#include "content/generators/shape/Surface.h"

namespace content {

// Hard things: what masons, carpenters and turners make. All closed, with normals, white.

/// A box; `bevel` metres are cut off its edges, which then catch the light.
Surface Slab(Vector3 low, Vector3 high, float bevel = 0);
/// A bar on a wall that is seen from z < 0: its front and its two long sides.
Surface Bar(Vector3 low, Vector3 high);
/// A closed plank, with `bevel` metres cut off the long edges of its front.
Surface Plank(Vector3 low, Vector3 high, float bevel);
/// Turned around the upright axis: (radius, height) from the bottom to the top. Edges sharper than
/// `creaseDegrees` stay edges.
Surface Lathe(const std::vector<Vector2>& outline, int sides, float creaseDegrees = 40);
/// An outline in the x-y plane, clockwise seen against z, drawn from `back` to `front`. Must be convex.
Surface Plate(const std::vector<Vector2>& outline, float back, float front);
/// A round bar along a path.
Surface Rod(const std::vector<Vector3>& path, float radius, int sides = 8);
/// One flat side: a rectangle from `corner` along two edges; its front is Cross(along, up)'s side.
Surface Panel(Vector3 corner, Vector3 along, Vector3 up, int pieces = 1, int rows = 1);

/// Texture coordinates from the place alone, one unit for `metres`, seen along the axis that a side faces.
void MapByPlace(Surface& surface, float metres);

}  // namespace content
