#pragma once

#include <utility>

#include "content/generators/shape/Surface.h"

namespace content {

/// Cuts a surface along the line where `side` is zero. Returns first the part where `side` is negative, then
/// the rest. Both parts have the same vertices and normals along the cut, so no gap shows between them.
std::pair<Surface, Surface> Cut(Surface surface, const std::function<float(Vector3)>& side);

/// Returns the open borders of a surface, each as a closed loop of vertex indices. A loop runs in the same
/// direction as the corners of the triangles beside it, so the surface is always on the same side.
std::vector<std::vector<uint32_t>> Borders(const Surface& surface);

/// Closes the gaps between two surfaces that were cut apart. Each vertex on an open border of `surface` moves
/// to the nearest border vertex of `to`, if there is one within `reach` metres, and takes over its normal.
void SnapBorders(Surface& surface, const Surface& to, float reach);

/// Extends a surface beyond an open border: copies the border's vertices, moves each copy to the position
/// that `newPosition` returns for it, and fills the gap with triangles. Returns the copies, which are the new
/// border. Sets only positions and triangles; set normals and colours afterwards.
std::vector<uint32_t> ExtendBorder(Surface& surface, const std::vector<uint32_t>& border,
                                   const std::function<Vector3(Vector3)>& newPosition);
/// Adds a hem to every open border: a darker strip, `depth` metres wide, that is turned inwards. It makes the
/// surface look as thick as cloth.
void AddHems(Surface& surface, float depth);
/// Closes an open border with triangles around a new vertex in its middle. Sets only positions and triangles.
void FillHole(Surface& surface, const std::vector<uint32_t>& border);

}  // namespace content
