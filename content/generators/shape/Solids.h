#pragma once

#include "content/generators/shape/Surface.h"

namespace content {

// Building blocks with hard edges. All of them are white and have normals.

/// Returns a box. Its edges are cut off by `bevel` metres, so that they catch the light.
Surface Slab(Vector3 low, Vector3 high, float bevel = 0);
/// Returns the visible sides of a bar on a wall that faces z < 0: its front and its two long sides.
Surface Bar(Vector3 low, Vector3 high);
/// Returns a plank that is closed on all sides. The two long edges of its front, which is at `low.z`, are
/// bevelled by `bevel` metres.
Surface Plank(Vector3 low, Vector3 high, float bevel);
/// Returns the solid that `outline` forms when it rotates around the vertical axis. The points of `outline`
/// are (radius, height), from the bottom to the top. Edges sharper than `creaseDegrees` stay sharp.
Surface Lathe(const std::vector<Vector2>& outline, int sides, float creaseDegrees = 40);
/// Returns a flat, closed body between the planes z = `back` and z = `front`, where `front` is larger.
/// `outline` must be convex and clockwise, seen with x to the right and y up.
Surface Extrude(const std::vector<Vector2>& outline, float back, float front);
/// Returns a round bar along a path.
Surface Rod(const std::vector<Vector3>& path, float radius, int sides = 8);
/// Returns a flat rectangle with one corner at `corner`; `along` and `up` are the two edges that begin there.
/// It is divided into `pieces` times `rows` parts, and its front faces the direction Cross(along, up).
Surface Panel(Vector3 corner, Vector3 along, Vector3 up, int pieces = 1, int rows = 1);

/// Sets texture coordinates from the positions alone. `textureWidth`: distance in metres after which the
/// texture repeats. Each vertex is projected along the axis that its normal is closest to.
void ProjectTexture(Surface& surface, float textureWidth);

}  // namespace content
