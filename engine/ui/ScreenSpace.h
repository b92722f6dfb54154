#pragma once

#include <optional>

#include "engine/ui/RectangleTransform.h"

namespace engine {
class Camera;
struct Ray;
}  // namespace engine

namespace engine::ui {

// Between the screen, in pixels from the lower left, and things on canvases. The camera is that of the canvas
// or of the press; none stands for an overlay, whose world is the screen.

Vector2 WorldToScreen(const Camera* camera, Vector3 point);
/// Where a screen point lies in the rectangle's own space; none when the camera looks past its plane.
std::optional<Vector2> ScreenToLocal(const RectangleTransform& rectangle, Vector2 screen,
                                     const Camera* camera);
/// Where a ray meets the plane of a rectangle that stands there; with `bothWays` also behind its origin.
std::optional<Vector2> PointOnPlane(const Matrix& place, const Ray& ray, bool bothWays);
bool ScreenPointInside(const RectangleTransform& rectangle, Vector2 screen, const Camera* camera);

Vector2 ScreenSize();
/// The part of the screen that no notch or rounded corner takes away, in pixels; all of it unless one was
/// set.
Rectangle SafeArea();
void SetSafeArea(const Rectangle& pixels);

}  // namespace engine::ui
