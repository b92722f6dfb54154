#pragma once

#include <functional>
#include <string>
#include <vector>

#include "content/generators/Icons.h"
#include "engine/base/Vector.h"

namespace content {

using engine::Colour;
using engine::Vector2;

/// A flat shape as the distance to its edge: below zero inside. An icon reaches from -1 to 1, y upwards.
using Shape = std::function<float(Vector2)>;

Shape Disc(Vector2 middle, float radius);
Shape Oval(Vector2 middle, Vector2 half);
/// Turned to the left, in degrees.
Shape Plate(Vector2 middle, Vector2 half, float radius = 0.03f, float turn = 0);
Shape Stroke(std::vector<Vector2> path, float width);
/// A stroke that bends softly through its points.
Shape Curve(const std::vector<Vector2>& path, float width);
/// With straight sides; `radius` rounds the corners outwards.
Shape Corners(std::vector<Vector2> corners, float radius = 0.03f);
/// Round, through all points.
Shape Blob(const std::vector<Vector2>& points);

Shape Either(std::vector<Shape> shapes);
Shape Within(Shape shape, Shape frame);
Shape Without(Shape shape, Shape hole);
Shape Ring(Shape shape, float width);
Shape Mirror(Shape shape);
/// The points, and the same on the left side from the last to the first.
std::vector<Vector2> Sides(std::vector<Vector2> right);

/// A piece of a drawing, over those before it.
struct Layer {
    Shape shape;
    Colour colour;
    /// How far from the edge the surface bends away from the light; 0 for what is printed on.
    float bend = 0.12f;
};
using Drawing = std::vector<Layer>;

/// Lit from the upper right, with a soft shadow below.
Icon Paint(const std::string& name, const Drawing& drawing);

struct Sketch {
    const char* name;
    Drawing (*draw)();
};
/// What people carry and put up.
const std::vector<Sketch>& Things();
/// The client itself; plain enough for 16 pixels.
Drawing Sunset();

}  // namespace content
