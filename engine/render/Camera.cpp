#include "engine/render/Camera.h"

#include <algorithm>
#include <cmath>

#include "engine/base/Settings.h"
#include "engine/render/Drawing.h"
#include "engine/render/frame/CameraFrame.h"
#include "engine/render/frame/DrawWorld.h"

namespace engine {

Maybe<Camera> Camera::Main() {
    for (Camera* camera : DrawWorld::Get().cameras) {
        if (camera->Owner().Tag() == "MainCamera") return camera;
    }
    return nullptr;
}

void Camera::OnJoin() { DrawWorld::Get().cameras.push_back(this); }
void Camera::OnLeave() { std::erase(DrawWorld::Get().cameras, this); }

void Camera::CopyFrom(const Camera& other) {
    fieldOfView = other.fieldOfView;
    nearPlane = other.nearPlane;
    farPlane = other.farPlane;
    cullingMask = other.cullingMask;
    shadowMask = other.shadowMask;
    clear = other.clear;
    background = other.background;
    depth = other.depth;
    hdr = other.hdr;
    viewport = other.viewport;
    target = other.target;
    eye = other.eye;
    m_aspect = other.m_aspect;
}

Rectangle Camera::PixelRectangle() const {
    const Vector2 size =
        target ? Vector2{static_cast<float>(target->Width()), static_cast<float>(target->Height())}
               : render::ScreenSize();
    const float left = std::round(Clamp01(viewport.x) * size.x),
                low = std::round(Clamp01(viewport.y) * size.y);
    return {left, low, std::round(Clamp01(viewport.Right()) * size.x) - left,
            std::round(Clamp01(viewport.Top()) * size.y) - low};
}

void Camera::SetPixelRectangle(const Rectangle& pixels) {
    const Vector2 size =
        target ? Vector2{static_cast<float>(target->Width()), static_cast<float>(target->Height())}
               : render::ScreenSize();
    viewport = {pixels.x / size.x, pixels.y / size.y, pixels.width / size.x, pixels.height / size.y};
}

float Camera::Aspect() const {
    if (m_aspect > 0) return m_aspect;
    const Rectangle pixels = PixelRectangle();
    return pixels.height > 0 ? pixels.width / pixels.height : 1;
}

Matrix Camera::Projection() const {
    const float high = 1 / std::tan(fieldOfView * 0.5f * DegreesToRadians), depthRange = farPlane - nearPlane;
    Matrix m;
    m.m[0] = high / Aspect();
    m.m[5] = high;
    m.m[10] = (farPlane + nearPlane) / depthRange;
    m.m[11] = 1;
    m.m[14] = -2 * farPlane * nearPlane / depthRange;
    m.m[15] = 0;
    return m;
}

/// Ignores the object's scale, which would distort what the camera sees.
Matrix Camera::WorldToCamera() const {
    return Matrix::Compose(Transform().Position(), Transform().Rotation(), Vector3::One()).Inverse();
}

std::array<Plane, 6> Camera::FrustumPlanes() const { return ExtractFrustum(Projection() * WorldToCamera()); }

Ray Camera::ScreenPointToRay(Vector2 pixel) const {
    const Rectangle area = PixelRectangle();
    const float high = std::tan(fieldOfView * 0.5f * DegreesToRadians);
    const Vector3 inCamera{((pixel.x - area.x) / area.width * 2 - 1) * high * Aspect(),
                           ((pixel.y - area.y) / area.height * 2 - 1) * high, 1};
    const Vector3 direction = Transform().Rotation() * inCamera;
    return {Transform().Position() + direction * nearPlane, direction.Normalised()};
}

Vector3 Camera::WorldToScreenPoint(Vector3 point) const {
    const Vector3 seen = WorldToCamera().TransformPoint(point);
    const Matrix projection = Projection();
    const Rectangle area = PixelRectangle();
    const float distance = std::abs(seen.z) < 1e-6f ? 1e-6f : seen.z;
    return {area.x + (seen.x * projection.m[0] / distance * 0.5f + 0.5f) * area.width,
            area.y + (seen.y * projection.m[5] / distance * 0.5f + 0.5f) * area.height, seen.z};
}

void Camera::Render() { CameraFrame::Run(*this); }

void Camera::RenderToCube(const Asset<CubeTexture>& cube) {
    if (cube) CameraFrame::DrawCubeFaces(*this, *cube);
}

}  // namespace engine
