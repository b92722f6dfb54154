#pragma once

#include "content/generators/shape/Field.h"

namespace content {

struct Box {
    Vector3 low, high;
};

/// The skin of a solid as a closed surface of small, even triangles, about `cell` metres wide, with normals.
/// What is thinner than two cells may get lost. The solid must lie inside the box.
Surface Polygonise(const Field& field, Box box, float cell);

/// Puts vertices exactly onto the skin and takes the normals from it.
void SnapTo(const Field& field, Surface& surface, float reach);

/// Lowers the openness to the sky (the colours' alpha) of what lies in folds and corners of a solid.
void Shade(Surface& surface, const Field& field, float reach);

/// Evens out the triangles: vertices slide along the skin towards the middle of their neighbours, as far as
/// `freedom` (0 to 1) lets them at their place. Open borders stay.
void Relax(const Field& field, Surface& surface, int rounds,
           const std::function<float(Vector3)>& freedom = {});

}  // namespace content
