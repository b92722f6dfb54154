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
    if (!camera) {
        // On an overlay, positions in the world are positions on the screen, so the ray goes straight
        // forward. Widgets there can have any depth, so they may also lie behind the ray's origin.
        const Ray ray{{screen.x, screen.y, -1}, Vector3::Forward()};
        return PointOnPlane(rectangle.WorldMatrix(), ray, /*allowBehind=*/true);
    }
    const Ray ray = camera->ScreenPointToRay(screen);
    return PointOnPlane(rectangle.WorldMatrix(), ray, /*allowBehind=*/false);
}

std::optional<Vector2> PointOnPlane(const Matrix& place, const Ray& ray, bool allowBehind) {
    // Solve for u and v with Cramer's rule: origin + t * direction = position + u * right + v * up
    const Vector3 right{place.m[0], place.m[1], place.m[2]}, up{place.m[4], place.m[5], place.m[6]};
    const Vector3 offset = ray.origin - place.Position(), normal = Cross(right, up);
    const float determinant = Dot(normal, ray.direction);
    const bool isParallel = determinant == 0;
    if (isParallel) return std::nullopt;

    // Here, t is -Dot(normal, offset) / determinant. If it's negative, the plane lies behind the ray's
    // origin.
    const bool isBehindOrigin = Dot(normal, offset) / determinant > 0;
    if (isBehindOrigin && !allowBehind) return std::nullopt;
    const Vector3 cross = Cross(ray.direction, offset);
    return Vector2{Dot(up, cross) / determinant, -Dot(right, cross) / determinant};
}

bool ScreenPointInside(const RectangleTransform& rectangle, Vector2 screen, const Camera* camera) {
    const std::optional<Vector2> point = ScreenToLocal(rectangle, screen, camera);
    return point && rectangle.Rect().Contains(*point);
}

Vector2 ScreenSize() { return render::ScreenSize(); }

Rectangle SafeArea() {
    const bool isSet = g_safeArea.width > 0;
    if (isSet) return g_safeArea;
    const Vector2 screen = ScreenSize();
    return {0, 0, screen.x, screen.y};
}

void SetSafeArea(const Rectangle& pixels) { g_safeArea = pixels; }

}  // namespace engine::ui
