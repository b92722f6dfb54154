#pragma once

#include <functional>
#include <string>
#include <vector>

#include "content/generators/Icons.h"
#include "engine/base/Vector.h"

namespace content {

using engine::Colour;
using engine::Vector2;

/// A two-dimensional shape: a function that returns the distance of a point to the shape's edge, negative for
/// points inside. An icon shows the area from -1 to 1 in both directions, with y upwards.
using Shape = std::function<float(Vector2)>;

Shape Disc(Vector2 middle, float radius);
Shape Oval(Vector2 middle, Vector2 half);
/// Returns a rectangle with round corners. `half`: half of its width and height; `turn`: counter-clockwise
/// rotation in degrees.
Shape RoundedRectangle(Vector2 middle, Vector2 half, float radius = 0.03f, float turn = 0);
Shape Stroke(std::vector<Vector2> path, float width);
/// Returns a line that runs through all points in a smooth curve.
Shape Curve(const std::vector<Vector2>& path, float width);
/// Returns a polygon, enlarged by `radius` on all sides, which also rounds its corners.
Shape Polygon(std::vector<Vector2> corners, float radius = 0.03f);
/// Returns the area inside a smooth closed curve through all points.
Shape Blob(const std::vector<Vector2>& points);

/// The next three functions return the union, the intersection and the difference of shapes.
Shape Union(std::vector<Shape> shapes);
Shape Intersection(Shape shape, Shape frame);
Shape Difference(Shape shape, Shape hole);
/// Returns a line along the edge of `shape`.
Shape EdgeLine(Shape shape, float width);
Shape Mirror(Shape shape);
/// Returns the points of a symmetric outline: `right`, followed by its mirror image at x = 0 in reverse
/// order.
std::vector<Vector2> SymmetricOutline(std::vector<Vector2> right);

/// Width of a layer's rounded edge, which is light where it faces the light and dark on the other side. A
/// flat layer, such as a print, has none.
using Bevel = float;
constexpr Bevel Flat = 0;

/// A shape in one colour. Each layer of a drawing covers the layers before it.
struct Layer {
    Shape shape;
    Colour colour;
    Bevel bevel = 0.12f;
};
using Drawing = std::vector<Layer>;

/// Draws an icon, lit from the upper right and with a soft shadow below.
Icon Paint(const std::string& name, const Drawing& drawing);

struct Sketch {
    const char* name;
    Drawing (*draw)();
};
/// Returns the sketches of the client's icons, such as things that users carry or put up, and parts of the
/// face and the body for the avatar editor.
const std::vector<Sketch>& IconSketches();
/// Returns the client's own icon, which is simple enough for a size of 16 pixels.
Drawing Sunset();

}  // namespace content
