#pragma once

#include <utility>

#include "content/generators/shape/Surface.h"

namespace content {

/// Divides a surface along the line where `side` is zero; what is below zero comes first. Both parts meet in
/// the same vertices, with the same normals, so that no gap opens between them.
std::pair<Surface, Surface> Cut(Surface surface, const std::function<float(Vector3)>& side);

/// The open borders as loops of vertices, in the order in which the surface lies to the same side.
std::vector<std::vector<uint32_t>> Borders(const Surface& surface);

/// Brings the open borders of `surface` together again with those of another one, from which it was cut: each
/// vertex goes to its twin within `reach`, and takes its normal.
void Sew(Surface& surface, const Surface& to, float reach);

/// Adds a strip from an open border to copies of its vertices at other places, and gives the new border.
/// Only places and triangles are kept up; set normals and colours afterwards.
std::vector<uint32_t> Extend(Surface& surface, const std::vector<uint32_t>& border,
                             const std::function<Vector3(Vector3)>& to);
/// Gives every open border a hem: a strip `depth` metres wide that turns inwards, in a darker shade.
void AddHems(Surface& surface, float depth);
/// Fills a border with a fan around its middle.
void Fill(Surface& surface, const std::vector<uint32_t>& border);

}  // namespace content
