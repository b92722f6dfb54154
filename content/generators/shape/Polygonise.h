#pragma once

#include "content/generators/shape/Field.h"

namespace content {

struct Box {
    Vector3 low, high;
};

/// Returns the surface of a solid as small, even triangles with normals. The triangles are about `cell`
/// metres wide. Parts of the solid that are thinner than two cells may get lost. The mesh is closed if the
/// solid lies inside the box, and open where it leaves the box.
Surface Polygonise(const Field& field, Box box, float cell);

/// Moves the vertices of `surface` exactly onto the surface of the solid `field`, but by at most twice
/// `reach` metres, and takes their normals from the solid.
void SnapTo(const Field& field, Surface& surface, float reach);

/// Darkens folds and corners: lowers the ambient occlusion value (the alpha of the vertex colours) where
/// another part of the solid is less than about `reach` metres away.
void ShadeFolds(Surface& surface, const Field& field, float reach);

/// Makes the triangles more even: moves each vertex along the solid's surface towards the middle of its
/// neighbours, and repeats that `rounds` times. `freedom` returns how freely vertices may move at a position,
/// from 0 (not at all) to 1. If it is null, all vertices move freely. Open borders stay as they are.
void Relax(const Field& field, Surface& surface, int rounds,
           const std::function<float(Vector3)>& freedom = {});

}  // namespace content
