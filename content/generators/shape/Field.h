#pragma once

#include <functional>
#include <vector>

#include "content/generators/shape/Surface.h"

namespace content {

/// A solid as the distance to its skin in metres: below zero inside. Distances may come out too small, never
/// much too large.
///
/// Soft bodies are built from a few simple solids that melt into each other, and then get their triangles
/// from Polygonise():
///
///     Field snowman = Join(0.05f, {Ball({0, 0.5f, 0}, 0.5f), Ball({0, 1.2f, 0}, 0.35f)});
using Field = std::function<float(Vector3)>;

Field Ball(Vector3 centre, float radius);
Field Egg(Vector3 centre, Vector3 radii, Quaternion turned = {});
/// A limb: two balls and everything between them.
Field Limb(Vector3 from, Vector3 to, float fromRadius, float toRadius);
/// Everything on the far side of a plane: where `normal` points away from it.
Field Below(Vector3 point, Vector3 normal);

struct Bead {
    Vector3 place;
    float radius;
};
/// A string of limbs, melting into each other over `softness`, which makes their joints stand out a little.
Field Chain(const std::vector<Bead>& beads, float softness);
/// The same without knots: its outline runs smoothly through all beads.
Field Strand(const std::vector<Bead>& beads);

/// One solid of many; their seams fill up smoothly over `softness` metres.
Field Join(float softness, std::vector<Field> fields);
/// `from` without `what`, its new edge rounded by `softness`.
Field Carve(float softness, Field from, Field what);
/// What both hold.
Field Overlap(float softness, Field a, Field b);
Field Grow(Field field, float by);
/// The side x > 0 counts for both; they meet smoothly over `softness` metres.
Field Symmetric(Field field, float softness = 0.004f);
/// Pushes the skin outwards by `height` metres, place by place. Gentle slopes only.
Field Emboss(Field field, std::function<float(Vector3)> height);

float SoftMinimum(float a, float b, float softness);
/// 0 up to `from`, 1 from `to` on, smooth between.
float Step(float from, float to, float value);
/// 1 at the middle, 0 from `width` away on, smooth between.
inline float Bump(float distance, float width) { return 1 - Step(0, width, std::fabs(distance)); }

/// The direction in which the distance grows fastest.
Vector3 Slope(const Field& field, Vector3 at, float width = 0.001f);

}  // namespace content
