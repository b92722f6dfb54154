#pragma once

#include <optional>

#include "engine/ui/RectangleTransform.h"

namespace engine {
class Camera;
struct Ray;
}  // namespace engine

namespace engine::ui {

// Conversions between canvases and the screen. Screen positions are in pixels from the lower left. `camera`
// comes from Canvas::EventCamera() or PointerData::PressCamera(). It's null for overlays, where positions in
// the world are positions on the screen.

Vector2 WorldToScreen(const Camera* camera, Vector3 point);
/// Converts a screen position to the rectangle's own space. Returns std::nullopt if the view ray doesn't hit
/// the rectangle's plane.
std::optional<Vector2> ScreenToLocal(const RectangleTransform& rectangle, Vector2 screen,
                                     const Camera* camera);
/// Returns where a ray hits the plane of a rectangle, in the rectangle's own space; std::nullopt if it
/// doesn't. `place` is the rectangle's world matrix. With `allowBehind`, the plane may also lie behind the
/// ray's origin.
std::optional<Vector2> PointOnPlane(const Matrix& place, const Ray& ray, bool allowBehind);
bool ScreenPointInside(const RectangleTransform& rectangle, Vector2 screen, const Camera* camera);

Vector2 ScreenSize();
/// Returns the part of the screen without notches and rounded corners, in pixels. That's the whole screen
/// until SetSafeArea() is called.
Rectangle SafeArea();
void SetSafeArea(const Rectangle& pixels);

}  // namespace engine::ui
