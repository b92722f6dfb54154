#pragma once

#include <functional>
#include <vector>

#include "content/generators/shape/Surface.h"

namespace content {

/// A solid as a signed distance function: returns the distance in metres from a point to the solid's surface,
/// negative inside. The result may be too small, but never much too large.
///
/// To model something soft, blend a few simple solids, then get its triangles from Polygonise():
///
///     Field snowman = SmoothUnion(0.05f, {Ball({0, 0.5f, 0}, 0.5f), Ball({0, 1.2f, 0}, 0.35f)});
using Field = std::function<float(Vector3)>;

Field Ball(Vector3 centre, float radius);
Field Ellipsoid(Vector3 centre, Vector3 radii, Quaternion rotation = {});
/// Returns two balls and everything between them: a rod with round ends.
Field Capsule(Vector3 from, Vector3 to, float fromRadius, float toRadius);
/// Returns the half-space behind the plane through `point`. `normal` points to the plane's front.
Field HalfSpace(Vector3 point, Vector3 normal);

struct Bead {
    Vector3 position;
    float radius;
};
/// Returns a tube through all beads, made of straight pieces that are blended over `softness` metres. It
/// bulges a little where the pieces meet.
Field Tube(const std::vector<Bead>& beads, float softness);
/// Returns a smooth tube through all beads. Unlike Tube(), it doesn't bulge at the beads.
Field SmoothTube(const std::vector<Bead>& beads);

/// Returns the union of several solids. Their seams are filled smoothly over `softness` metres.
Field SmoothUnion(float softness, std::vector<Field> fields);
/// Returns `solid` without `removed`. Rounds the new edges over `softness` metres.
Field SmoothDifference(float softness, Field solid, Field removed);
/// Returns the intersection of two solids. Rounds the new edges over `softness` metres.
Field SmoothIntersection(float softness, Field a, Field b);
Field Grow(Field field, float by);
/// Returns the half of a solid at x > 0 together with its mirror image. The halves are blended over
/// `softness` metres.
Field Symmetric(Field field, float softness = 0.004f);
/// Returns the solid with its surface moved outwards by `height` metres, or inwards where `height` is
/// negative. `height` may vary from place to place, but only gradually: otherwise, the solid's distances get
/// wrong.
Field Emboss(Field field, std::function<float(Vector3)> height);

float SoftMinimum(float a, float b, float softness);
/// Returns 0 if `value` is `from`, 1 if it is `to`, and a smooth transition between them. Outside this range,
/// the result stays 0 or 1. `from` may be larger than `to`.
float SmoothStep(float from, float to, float value);
/// Returns 1 if `distance` is 0, falling smoothly to 0 at `width` and beyond. Ignores the sign of `distance`.
inline float Falloff(float distance, float width) { return 1 - SmoothStep(0, width, std::fabs(distance)); }

/// Returns the direction in which the value of `field` grows fastest. On the solid's surface, this is the
/// surface's normal. Samples the field about `width` metres around the point.
Vector3 NormalAt(const Field& field, Vector3 at, float width = 0.001f);

}  // namespace content
