#include "engine/ui/ScreenSpace.h"

#include "engine/render/Camera.h"
#include "engine/render/Drawing.h"

namespace engine::ui {

namespace {
Rectangle g_safeArea;
}

Vector2 WorldToScreen(const Camera* camera, Vector3 point) {
    const Vector3 screen = camera ? camera->WorldToScreenPoint(point) : point;
    return {screen.x, screen.y};
}

std::optional<Vector2> ScreenToLocal(const RectangleTransform& rectangle, Vector2 screen,
                                     const Camera* camera) {
    const Ray ray =
        camera ? camera->ScreenPointToRay(screen) : Ray{{screen.x, screen.y, -1}, Vector3::Forward()};
    return PointOnPlane(rectangle.WorldMatrix(), ray, !camera);
}

std::optional<Vector2> PointOnPlane(const Matrix& place, const Ray& ray, bool bothWays) {
    // Solve for u and v: origin + t * direction = position + u * right + v * up
    const Vector3 right{place.m[0], place.m[1], place.m[2]}, up{place.m[4], place.m[5], place.m[6]};
    const Vector3 offset = ray.origin - place.Position(), across = Cross(right, up);
    const float slope = Dot(across, ray.direction);
    if (slope == 0) return std::nullopt;
    if (!bothWays && Dot(across, offset) / slope > 0) return std::nullopt;
    const Vector3 turn = Cross(ray.direction, offset);
    return Vector2{Dot(up, turn) / slope, -Dot(right, turn) / slope};
}

bool ScreenPointInside(const RectangleTransform& rectangle, Vector2 screen, const Camera* camera) {
    const std::optional<Vector2> point = ScreenToLocal(rectangle, screen, camera);
    return point && rectangle.Rect().Contains(*point);
}

Vector2 ScreenSize() { return render::ScreenSize(); }

Rectangle SafeArea() {
    const Vector2 screen = ScreenSize();
    return g_safeArea.width > 0 ? g_safeArea : Rectangle{0, 0, screen.x, screen.y};
}

void SetSafeArea(const Rectangle& pixels) { g_safeArea = pixels; }

}  // namespace engine::ui
